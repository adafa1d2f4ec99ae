import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { type Sample, samplePath } from "#test/samples.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// The whole course is a single test, so it gets three minutes in place of the short default.
vi.setConfig({ testTimeout: 180_000 });

test("an Exclusive community is founded, posted to with a picture and a clip, answered in and furnished, by clicks and keys", async () => {
  const { page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const tap = (id: string) => page.getByTestId(id).click();
  const choose = async (opener: string, file: Sample) => {
    await tap(opener);
    // The wait begins before the tap, since a chooser that opens while nobody listens would be
    // missed.
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), tap("pick-from-device")]);
    await chooser.setFiles(samplePath(file));
  };
  await tap("v4-communities");
  await page.getByRole("button", { name: "Start a community" }).click();
  await tap("v4-create-topic-nature");
  await tap("v4-create-next");
  await tap("v4-create-isolated");
  await tap("v4-create-next");
  // The name @bea is taken, also for communities.
  await page.getByTestId("v4-create-handle").fill("Bea!");
  await page.getByTestId("v4-create-title").fill("Sea people");
  await page.getByText("That name is taken.").waitFor();
  // The title is filled in already, so it can't be what holds the button back.
  expect(await page.getByTestId("v4-create-save").isDisabled()).toBe(true);
  // Each Escape goes back one step, from 3/3 to 1/3. The topic and the type stay chosen, or the
  // two taps on "Next" below would find the button disabled.
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-create-step").getByText("1/3").waitFor();
  await tap("v4-create-next");
  await tap("v4-create-next");
  await page.getByTestId("v4-create-handle").fill(":::sea people");
  await page.getByText(":::seapeople is available").waitFor();
  // Enter in the title moves the focus to the description, so the keys typed next land there.
  await page.getByTestId("v4-create-title").press("Enter");
  await page.keyboard.type("Salt and wind");
  expect(await page.getByTestId("v4-create-blurb").inputValue()).toBe("Salt and wind");
  await tap("v4-create-save");
  await page.getByText("Your community is ready.").waitFor();

  await tap("v4-c-compose");
  await page.getByTestId("v4-ctitle").fill("The coast");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Only for the sea people");
  await choose("v4-c-pictures", "from-camera.jpg");
  await page.getByTestId("v4-post-pictures").locator("img").waitFor();
  await choose("v4-c-clip", "clip.mp4");
  await page.getByTestId("v4-post-clip").getByText("4 s").waitFor();
  await tap("v4-as-handle");
  // The community is still Exclusive here, so the composer has to name the members as its only
  // readers.
  await page.getByTestId("v4-c-readers").getByText("Sealed for members").waitFor();
  await tap("v4-cpost");
  await page.getByRole("button", { name: "Post as @ana" }).click();
  await page.locator("[data-testid^=v4-ccomment-]").click();
  await tap("v4-thread-reply");
  await page.getByTestId("v4-cbody").fill("See you there");
  // Escape leaves the reply unsent and keeps it as a draft. The next fill replaces whatever the
  // field holds, so the test doesn't depend on the draft coming back.
  await page.keyboard.press("Escape");
  await page.getByText("Kept in Drafts").waitFor();
  await tap("v4-thread-reply");
  await page.getByTestId("v4-cbody").fill("See you there");
  await tap("v4-cpost");
  await page.getByTestId("v4-thread-page").getByText("See you there").waitFor();
  await tap("v4-thread-back");

  await page.getByRole("button", { name: "Conductor Tools" }).click();
  const open = (name: string) => page.getByTestId(`v4-tools-${name}`).getByRole("button").press("Enter");
  const saved = async () => {
    await tap("v4-tools-save");
    // The button goes away together with its page, so this waits until the save has closed it.
    await page.getByTestId("v4-tools-save").waitFor({ state: "detached" });
  };
  await open("rules");
  await tap("v4-rule-presets");
  await tap("v4-preset-2");
  await page.keyboard.press("Escape");
  await tap("v4-rule-add");
  // Matches only once the name of the added rule has the focus, without a click on it.
  await page.getByTestId("v4-rule-name-1").and(page.locator(":focus")).waitFor();
  await saved();
  await open("appearance");
  await choose("v4-appearance-banner", "photo.jpg");
  await tap("banner-crop-save");
  await choose("v4-appearance-icon", "photo.jpg");
  await page.getByRole("button", { name: "Use photo" }).click();
  await saved();
  await open("community-type");
  await tap("v4-type-open");
  await tap("v4-tools-save");
  // Opening an Exclusive community has to be confirmed in a dialog, so the helper for saving isn't
  // enough here.
  await page.getByRole("dialog").getByRole("button", { name: "Save" }).click();
  await page.getByTestId("v4-tools-save").waitFor({ state: "detached" });

  // What is posted from now on isn't sealed for members alone, and nobody may be told that it is.
  await page.keyboard.press("Escape");
  await tap("v4-c-compose");
  await page.getByTestId("v4-c-readers").getByText("Anyone can read this").waitFor();

  // Runs in the window on the app's own state. Each post is cut down to its text, handle and kinds
  // of media, so that one comparison covers them.
  const made = await inWindow(page, ({ zidure: { communities } }) => {
    const [mine] = communities.memberships.mine.values();
    const shown = mine?.posts.map(({ asHandle, media, text }) => [
      text,
      asHandle,
      media.map(({ kind }) => kind),
    ]);
    return { ...mine?.info, shown };
  });
  // For the pictures it is enough that they are strings with something in them. Other posts may be
  // in the list too, such as the reply.
  expect(made).toMatchObject({
    listing: "open",
    keyEpoch: 1,
    avatar: expect.stringMatching(/./),
    banner: expect.stringMatching(/./),
    rules: expect.stringContaining("No spam"),
    shown: expect.arrayContaining([["Only for the sea people", "ana", ["image", "video"]]]),
  });
});
