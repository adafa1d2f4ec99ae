/*
 * Plays one long story through two users: the page is driven by clicks and keys, while the
 * friend's app is called directly. First the page writes a chapter with media and the friend finds
 * it; then the friend posts one for the page to find, file, read, like and answer. The steps build
 * on each other, so their order matters: the chapter must be filed before it is removed, or it
 * couldn't be opened from the profile at the end.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { pastePicture } from "#test/paste-picture.ts";
import { samplePath } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("a Chapter is written with sections and a photo; another is found by a word, filed, read by its sections, liked and answered, and can be read once it is gone", async () => {
  const { friend, page } = await atZidure({ handle: "ana" });
  await page.getByTestId("v4-tab-1").click();
  await page.getByTestId("v4-desk-tab-1").getByTestId("v4-fab").click();
  const body = page.getByTestId("v4-post-body");
  // Of what is typed, nobody is told that it doesn't fit.
  await body.fill("a".repeat(20_000));
  // Playwright's keyboard can't compose as an input method does, so this goes through the DevTools
  // protocol. The composed letters come on top of 20,000 characters, which are already the most
  // that fit.
  const method = await page.context().newCDPSession(page);
  await method.send("Input.imeSetComposition", { text: "er", selectionStart: 2, selectionEnd: 2 });
  await method.send("Input.insertText", { text: "二" });
  expect(await inWindow(page, ({ snacks }) => snacks.shown?.message)).toBeUndefined();
  // Emptied first, so that Undo has an empty field to go back to.
  await body.fill("");
  await body.fill("a".repeat(20_010));
  await page.getByText("Only the first 20000 characters fit").waitFor();
  await page.getByRole("button", { name: "Undo" }).click();
  await expect.poll(() => body.inputValue()).toBe("");
  await page.keyboard.type("How the lighthouse was built");
  await page.getByTestId("v4-post-section").click();
  await page.keyboard.type("The ground");
  await page.getByTestId("v4-post-section").click();
  await page.keyboard.type("The lamp");
  expect(await body.inputValue()).toBe("How the lighthouse was built\n\n## The ground\n\n## The lamp");
  await page.getByTestId("v4-post-gallery").click();
  // The wait for the chooser has to begin before the click, or its event could be missed.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("pick-from-device").click(),
  ]);
  await chooser.setFiles(samplePath("from-camera.jpg"));
  const pictures = page.getByTestId("v4-post-pictures").locator("img");
  await pictures.waitFor();
  await gone(page.getByTestId("pick-from-device"));
  // The files come from outside the page, so the browser itself has to be told of the drag; the
  // events follow in the order of a real one.
  const data = { items: [], files: [samplePath("photo.jpg")], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await method.send("Input.dispatchDragEvent", { type, x: 200, y: 400, data });
  await expect.poll(() => pictures.count()).toBe(2);
  await pastePicture(body);
  await expect.poll(() => pictures.count()).toBe(3);
  await page.getByTestId("v4-post-voice").click();
  const recorded = page.getByTestId("v4-post-voice-time");
  // Waits until the clock has left 0:00, so that there is something recorded to keep.
  await recorded.filter({ hasNotText: /^0:00/ }).waitFor();
  // Their chats aren't heard.
  await inWindow(page, ({ home }) => home.show(0));
  // Turning to another tab ends the recording by itself. The note stays with the draft.
  await gone(recorded);
  await inWindow(page, ({ home }) => home.show(2));
  await page.getByTestId("v4-post-send").click();
  await page.getByText("Posted").waitFor();

  const { search } = friend.app.zidure;
  await search.searchAs("lighthouse", undefined);
  // Three pictures, chosen, dropped and pasted, and the voice note make four.
  expect(search.cards.map(({ post }) => [post.form, post.media.length])).toEqual([["chapter", 4]]);

  // The other way round, with what a stranger may write to freeze or mislead whoever reads it.
  const { moderation, posting, posts, profile } = friend.app.zidure;
  const bea = profile.myVoiceId ?? "";
  const hostile = [
    `# ${"a".repeat(200)}${" ".repeat(2000)}b`,
    `${">".repeat(3000)} deep`,
    "<script>document.title = 'taken'</script>",
    "[a link](javascript:alert)",
    "![a picture](https://pictures.example/one.png)",
  ].join("\n\n");
  // About 17,400 characters, which is within the 20,000. The 12,000 of "They float." push the last
  // section far down, so it comes into sight only by a jump. Sails is the third heading, after
  // Boats and the one that opens the hostile lines, hence index 2 below.
  const text = `# Boats\n${hostile}\n${"They float. ".repeat(1000)}\n# Sails\nThey pull.`;
  expect(await posting.postPublic(bea, text, { form: "chapter" })).toBeUndefined();
  const outside: string[] = [];
  // Listens before the chapter is opened, so that a request for the linked picture would be
  // caught.
  page.on("request", (request) => {
    if (request.url().includes("example")) outside.push(request.url());
  });
  await page.getByTestId("v4-tab-2").click();
  await page.getByTestId("v4-search").fill("boats");
  const chapter = posts.of(bea)[0]?.id ?? "";
  const found = page.getByTestId(`v4-search-card-${bea}-${chapter}`);
  await found.getByTestId(`v4-focus-${bea}/${chapter}`).click();
  await page.getByTestId("v4-focus-new").click();
  await page.getByTestId("v4-focus-name").fill("The sea");
  await page.keyboard.press("Enter");
  await page.getByRole("switch", { name: "The sea" }).waitFor();
  await page.keyboard.press("Escape");
  await found.getByTestId("chapter-read").click();
  await page.getByTestId("chapter-section-2").click();
  const sails = page.getByRole("heading", { name: "Sails" });
  // Runs inside the page, so it may use only its argument and the browser's globals.
  const isInSight = (heading: Element) => {
    const { left, top } = heading.getBoundingClientRect();
    return left > 0 && top < innerHeight;
  };
  await expect.poll(() => sails.evaluate(isInSight)).toBe(true);
  // Asked once the chapter is drawn: its script must not have changed the title, nor its picture
  // been fetched.
  expect([await page.title(), outside]).toEqual([expect.not.stringContaining("taken"), []]);

  await page.getByTestId(`thread-like-${chapter}`).click();
  await page.getByTestId("thread-field").fill("Which one is faster?");
  await page.getByTestId("thread-send").click();
  await expect
    .poll(async () => {
      // Loaded anew at each try, as the like and the reply arrive in their own time. Replies give
      // their words and other posts their likes, so 1 stands for the chapter's single like.
      await posts.loadPublicPosts(bea);
      return posts.of(bea).map(({ amp, body, parent }) => (parent ? body : amp));
    })
    .toEqual(expect.arrayContaining([1, "Which one is faster?"]));

  expect(await moderation.moderatePublic(bea, "remove", { target: chapter })).toBeUndefined();
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-tab-4").click();
  const profileTab = page.getByTestId("v4-desk-tab-4");
  await profileTab.getByTestId("v4-profile-focus").click();
  await profileTab.getByText("The sea").click();
  await profileTab.getByTestId("chapter-read").click();
  await profileTab.getByText("They pull.").waitFor();
});
