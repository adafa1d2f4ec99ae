/*
 * Plays a whole move in two browser windows at one relay, finding each control by what is on the
 * screen. The old window starts wide and the new one narrow. The new one's code reaches the old
 * one as a picture, and the twelve words are read off one screen and typed on the other. The order
 * matters: the button that removes the account may appear on the old device only after chats and
 * words have both arrived. A friend then writes to the device that is left, and gets an answer.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { friendOf } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { Newcomer } from "#test/newcomer.ts";
import { ownerQuestion } from "#test/prove-owner.ts";
import { openWindow, openWindowAt } from "#test/window.ts";

const sizes = { wide: { width: 1280, height: 800 }, narrow: { width: 400, height: 800 } };

/** What somebody sees who has either size of window. */
async function pictures(who: Newcomer, step: string): Promise<void> {
  // Playwright gives null when a page has no fixed viewport, and the wide size stands in then. The
  // size from before is put back at the end, so that the next steps meet the layout they began
  // with.
  const before = who.page.viewportSize() ?? sizes.wide;
  for (const [name, size] of Object.entries(sizes)) {
    await who.page.setViewportSize(size);
    await who.picture(`${step}-${name}`);
  }
  await who.page.setViewportSize(before);
}

/**
 * Whatever isn't a small letter from a to z is dropped, so a text such as "3 river" would give
 * "river". The test ids count from 0 to 11.
 */
async function readWords(page: Page): Promise<string[]> {
  await page.getByRole("button", { name: "Tap to reveal" }).last().click();
  const texts = Array.from({ length: 12 }, (_, n) => page.getByTestId(`recovery-word-${n}`).innerText());
  return (await Promise.all(texts)).map((text) => text.replace(/[^a-z]/g, ""));
}

test("somebody who reads only the screens moves to a new computer, and gives the old one away", {
  timeout: 400_000,
}, async () => {
  const first = await openWindow();
  const old = new Newcomer(first.page, "move-old");
  await old.page.setViewportSize(sizes.wide);
  await old.join();
  const friend = await friendOf(first, "Bea");
  friend.say("long ago");
  await old.page.getByText("long ago").first().waitFor();

  const fresh = new Newcomer((await openWindowAt(first.relay)).page, "move-new");
  await fresh.page.setViewportSize(sizes.narrow);
  await fresh.tap("I already use Velmura");
  await fresh.page.getByText("Link to my other device").click();
  await fresh.page.getByTestId("link-qr").waitFor();
  await pictures(fresh, "1-code");
  await goToSettings(old.page, "Account", "Linked devices");
  await old.page.getByTestId("move-device").click();
  // The wait for the file chooser has to begin before the click, or the event could pass with
  // nobody listening.
  const [chooser] = await Promise.all([
    old.page.waitForEvent("filechooser"),
    old.page.getByRole("button", { name: "Choose a picture" }).click(),
  ]);
  // The screenshot holds the code that the new window is showing, and is handed over from memory
  // without a file on disk.
  const code = await fresh.page.screenshot();
  await chooser.setFiles({ name: "code.png", mimeType: "image/png", buffer: code });
  await old.page.getByText("It is also sent all your chats").waitFor();
  await pictures(old, "1-confirm");
  await old.tap("The digits match — continue");
  await old.sees("Move to your new device");
  await fresh.tap("Skip");
  await fresh.typePin();
  await old.tap("It was me");

  await old.page.getByText("They are on your new device.").waitFor();
  await pictures(old, "2-words");
  await fresh.page.getByText("They are here.").waitFor();
  await pictures(fresh, "2-words");
  // count() doesn't wait, so this says something only because both windows have already shown that
  // the chats are there. The words are still missing.
  expect(await old.page.getByRole("button", { name: /^Remove from this/ }).count()).toBe(0);
  for (const { page } of [old, fresh]) expect(await accessibilityFaults(page)).toEqual([]);

  // Whoever has left the page finds the way back.
  for (const one of [old, fresh]) {
    // Both devices get the same title in the list of chats, since both sets of news share it while
    // a part is missing.
    await one.tap("Home");
    await one.page.getByText("Your move isn’t finished").waitFor();
    await pictures(one, "3-home");
    await one.tap("Go on");
  }
  await old.tap("Show my 12 words");
  await ownerQuestion(old.page).getByRole("button", { name: "Velmura PIN" }).click();
  await old.typePin();
  const words = await readWords(old.page);
  await fresh.tap("Type my 12 words");
  await pictures(fresh, "4-type");
  // The fields count from 1, whereas the entries count from 0. Without the exact match, "Word 1"
  // would also find "Word 10" to "Word 12".
  for (const [index, word] of words.entries())
    await fresh.page.getByRole("textbox", { name: `Word ${index + 1}`, exact: true }).fill(word);
  await fresh.page.getByTestId("restore").click();
  await fresh.typePin();

  await fresh.page.getByText("Your chats and words are here.").waitFor();
  await fresh.page.getByRole("button", { name: "Back up this computer" }).waitFor();
  await pictures(fresh, "5-done");
  await fresh.tap("Done");
  await old.tap("Back");
  await pictures(old, "5-done");
  await old.page.getByRole("button", { name: /^Remove from this/ }).click();
  await pictures(old, "6-sure");
  // The search stays inside the dialog, because the button that opened it has a name of the same
  // beginning.
  await old.page
    .getByRole("dialog")
    .getByRole("button", { name: /^Remove from this/ })
    .click();
  await old.tap("Accept & Continue");
  await fresh.page.getByTestId("chats-list").getByText("Bea").click();
  friend.say("to the new one");
  // The first text was there before the move and had to travel. The second was sent after the old
  // device had gone.
  for (const text of ["long ago", "to the new one"])
    await fresh.page.getByTestId("message-list").getByText(text).waitFor();
  await fresh.write("from the new one");
  await expect.poll(() => friend.chat.messages.at(-1)?.text, { timeout: 60_000 }).toBe("from the new one");
});
