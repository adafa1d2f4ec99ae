/*
 * Runs the composer in a real browser to check that an unfinished post outlives its window. One
 * test cancels a post, reloads the page, reopens the draft from the list and posts it; the other
 * leaves the composer open and goes on in a second window. Both write the same words and picture
 * through `writeWithPicture`, and both need `backAtZidure` before they can use the tabs of a newly
 * started page.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { samplePath } from "#test/samples.ts";
import { comes, gone, launched } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

async function openChapter(page: Page): Promise<void> {
  await page.getByTestId("v4-tab-1").click();
  await page.getByTestId("v4-desk-tab-1").getByTestId("v4-fab").click();
}

/** Gives the picture as it is attached. */
async function writeWithPicture(page: Page): Promise<Locator> {
  await openChapter(page);
  await page.getByTestId("v4-post-body").fill("How the lighthouse was built");
  await page.getByTestId("v4-post-gallery").click();
  // The wait begins before the click, or the event could pass unseen.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("pick-from-device").click(),
  ]);
  await chooser.setFiles(samplePath("from-camera.jpg"));
  const picture = page.getByTestId("v4-post-pictures").locator("img");
  await picture.waitFor();
  return picture;
}

/** After a new start of the application. */
async function backAtZidure(page: Page): Promise<void> {
  await comes(page, () => window.velmura?.app.storeBoot.storeSettled);
  await launched(page);
  await inWindow(page, ({ accountPin, home, zidure }) => {
    accountPin.deferPinSetup();
    zidure.front.loaderEnded();
    home.show(2);
  });
}

test("a cancelled Chapter with a photo and a voice note is whole after a restart, and leaves the drafts once it is posted", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const picture = await writeWithPicture(page);
  await page.getByTestId("v4-post-voice").click();
  const recorded = page.getByTestId("v4-post-voice-time");
  // Holds until a full second is recorded: "0:00" is filtered out, "0:01" passes.
  await recorded.filter({ hasNotText: /^0:00/ }).waitFor();
  await page.getByTestId("v4-post-voice").click();
  await gone(recorded);
  await page.getByTestId("v4-post-cancel").click();
  // This notice comes only once the draft and its files are saved, so the reload can't outrun the
  // disk.
  await page.getByText("Kept in Drafts").waitFor();
  await gone(page.getByTestId("v4-post-body"));

  await page.reload();
  await backAtZidure(page);
  await page.getByTestId("v4-tab-4").click();
  await page.getByTestId("v4-profile-menu").click();
  await page.getByTestId("v4-menu-drafts").click();
  const row = page.getByRole("button", { name: "How the lighthouse was built" });
  const removeNote = page.getByRole("button", { name: "Remove voice note" });
  // Opened by key and closed again first, to see that the focus returns to the row and that
  // looking at a draft doesn't use it up.
  await row.press("Enter");
  await removeNote.waitFor();
  await page.keyboard.press("Escape");
  await gone(removeNote);
  await row.and(page.locator(":focus")).waitFor();
  await row.click();
  // A locator searches anew at each use, so the one from before the reload still serves.
  await picture.waitFor();
  await removeNote.waitFor();
  await page.getByTestId("v4-post-send").click();
  await page.getByText("Posted").waitFor();
  await page.getByText("No drafts").waitFor();
  const { search } = friend.app.zidure;
  await search.searchAs("lighthouse", undefined);
  // One post is found, with two media: the picture and the voice note.
  expect(search.cards.map(({ post }) => [post.form, post.media.length])).toEqual([["chapter", 2]]);
});

test("what is being written goes on in a second window that takes over", async () => {
  const { page: first, velmura } = await atZidure({ handle: "ana" });
  await writeWithPicture(first);
  const second = await velmura.open(await velmura.startAgain());
  await second.setViewportSize({ width: 400, height: 800 });
  await second.getByRole("button", { name: "Use it here" }).click();
  await backAtZidure(second);
  await openChapter(second);
  // Nothing was cancelled or picked from the list here: a new composer at the same place finds the
  // draft by itself.
  expect(await second.getByTestId("v4-post-body").inputValue()).toBe("How the lighthouse was built");
  await second.getByTestId("v4-post-pictures").locator("img").waitFor();
});
