/*
 * Drives the message actions in a real browser page, with a friend's account at the other end of a
 * relay. The first test compares the texts on both sides after each round of reacting, editing and
 * deleting; the second looks at the message store and the scratch folder after exports and
 * view-once texts. Within a test the steps build on one another: later expectations count on the
 * messages and settings that earlier steps left.
 */
import { readdir } from "node:fs/promises";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { firstLook } from "#features/media/viewer/use-closing.ts";
import { undoLasts } from "#features/messaging/messages/messages.ts";
import { atHome, friendOf, holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { gone, launched } from "#test/window.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

vi.setConfig({ testTimeout: 120_000 });
/**
 * Well below the two minutes for a whole test, so a poll that never succeeds fails with its own
 * message first.
 */
const patiently = { timeout: 30_000 };

function handsOn(page: Page) {
  // Matches part of the text and ignores case, so a wanted text mustn't also occur in another row:
  // an action on two matches throws.
  const row = (text: string) => page.getByTestId(/^bubbleswipe-/).filter({ hasText: text });
  // Of several buttons with this name the last in the document is pressed, so one in a dialog
  // drawn after the page wins over one beneath.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  return {
    row,
    press,
    // Waits until the menu is gone, so that the next step can't land on it.
    async choose(text: string, item: string) {
      await row(text).getByRole("button", { name: "Message menu" }).click();
      await page.getByTestId("message-menu").getByRole("button", { name: item, exact: true }).click();
      await gone(page.getByTestId("message-menu"));
    },
    /** By this much of the row's width, from above the bubble: a mouse on its text would mark that. */
    async swipe(text: string, by: number) {
      const { width = 0 } = (await row(text).boundingBox()) ?? {};
      await row(text).hover({ position: { x: width / 2, y: 1 } });
      // Measured again because the hover may have scrolled the row into view, which changes its
      // position but not its width.
      const { x = 0, y = 0 } = (await row(text).boundingBox()) ?? {};
      await page.mouse.down();
      // For a row 400 wide and -0.35, the pointer goes from 200 to 60 past the left edge: 400 ×
      // 0.15. The steps send several moves, as a drag would, instead of one jump.
      await page.mouse.move(x + width * (0.5 + by), y + 1, { steps: 4 });
      await page.mouse.up();
    },
  };
}

test("messages are reacted to, edited, and deleted in three ways", async () => {
  const { friend, page, velmura } = await inChat();
  const { choose, press, row, swipe } = handsOn(page);
  const theirs = () => friend.chat.messages.map(({ text, reaction = "" }) => text + reaction).join();
  const ours = () =>
    inWindow(
      page,
      (app, id) =>
        app.conversations
          .byId(id)
          ?.messages.map(({ text }) => text)
          .join(),
      friend.chatId,
    );
  // Pairs our texts with the friend's. Only theirs carry reactions, hence "four" on one side and
  // "four👍" on the other.
  const both = () => expect.poll(async () => [await ours(), theirs()], patiently);
  // Each row is awaited before the next text is typed, which fixes the order that the later lists
  // rely on.
  for (const text of ["one", "tow", "three"]) {
    await page.getByRole("textbox", { name: "Message" }).fill(text);
    await page.keyboard.press("Enter");
    await row(text).waitFor();
  }
  await expect.poll(theirs, patiently).toBe("one,tow,three");
  friend.say("four");
  await choose("four", "👍");
  // To the left, a swipe opens the editor on one's own message. On the friend's "four", further
  // down, the same swipe asks about deleting.
  await swipe("tow", -0.35);
  const edited = page.getByRole("textbox", { name: "Edit message" });
  await edited.fill("two, moron");
  // A click outside the editor brings up a question first, and "Keep editing" must leave the draft
  // as it was.
  await page.mouse.click(5, 5);
  await press("Keep editing");
  await press("Save");
  // Saving this wording raises a question too; going back from it must not lose the text.
  await press("Edit");
  expect(await edited.inputValue()).toBe("two, moron");
  await edited.fill("two");
  // With the disk full the save fails, and the editor must stay open with its text: Enter is
  // pressed in it once there is room.
  velmura.disk.fill();
  await press("Save");
  await page.getByText("The disk is full.").waitFor();
  velmura.disk.free();
  await edited.press("Enter");
  await both().toEqual(["one,two,three,four", "one,two,three,four👍"]);

  // Holds timers of this length, so that the snack with its Undo can't run out before the button
  // is reached.
  await holdTimers(page, undoLasts);
  await choose("two", "Delete for me");
  await press("Delete");
  await row("two").waitFor({ state: "detached" });
  // A hand rises a little as it lets go.
  const undo = page.getByRole("button", { name: "Undo", exact: true });
  await undo.hover({ position: { x: 9, y: 20 } });
  await page.mouse.down();
  await undo.hover({ position: { x: 9, y: 5 } });
  await page.mouse.up();
  await both().toEqual(["one,two,three,four", "one,two,three,four👍"]);

  const box = page.getByRole("checkbox", { name: "Don’t ask me again" });
  // A tick counts only together with a confirmed deletion. After Cancel the question must come
  // again, or the second check would find no box.
  await choose("one", "Delete to Peer");
  await box.check();
  await press("Cancel");
  await choose("one", "Delete to Peer");
  await box.check();
  await press("Delete");
  // No "Delete" is pressed here, as the question is now off. Ours loses "three"; theirs lacks
  // "one" as well, which was deleted only there.
  await choose("three", "Delete to Both");
  await both().toEqual(["one,two,four", "two,four👍"]);

  // The swipe asks even with the question turned off, and then offers no box. The friend keeps
  // "four", since this deletes on our side alone.
  await swipe("four", -0.35);
  await page.getByRole("heading", { name: "Delete for me?" }).waitFor();
  expect(await box.count()).toBe(0);
  await press("Delete");
  await both().toEqual(["one,two", "two,four👍"]);

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await inWindow(page, ({ settings }) => settings.set("doubleTapAction", "copy"));
  await row("one").getByText("one").dblclick();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText()), patiently).toBe("one");
  await swipe("two", 0.35);
  await page.getByText("Replying to").waitFor();
});

test("a view-once text is gone from the disk before it shows, and evidence leaves no copy there", async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  // Without the board's key, the friend's messages come without a proof.
  relay.test.answer("/api/board/abuse/key", 404);
  const home = await atHome(undefined, relay);
  const { page } = home;
  const friend = await friendOf(home);
  await page.getByTestId(`chat-${friend.chatId}`).click();
  const { choose, press, row } = handsOn(page);
  const stored = () => inWindow(page, (app, id) => app.messageStore.loadAllMessages(id), friend.chatId);

  await holdTimers(page, snackLasts);
  friend.say("a threat");
  await row("a threat").waitFor();
  await choose("a threat", "Export as evidence");
  await press("Export");
  await page.getByText("This message has no proof of who sent it").waitFor();
  // Stores a proof for the message by hand, so that the same export now ends in a download, and
  // returns the scratch folder's path for the check below.
  const scratch = await inWindow(
    page,
    async ({ conversations, messageStore, storage }, id) => {
      const { contact, messages = [] } = conversations.byId(id) ?? {};
      await messageStore.keepFrank(
        id,
        contact?.accountId ?? "",
        messages[0]?.wireId ?? "",
        { p: "proof" },
        1,
      );
      return storage.dirFor("tmp");
    },
    friend.chatId,
  );
  await choose("a threat", "Export as evidence");
  // The wait for the download starts before the press; started afterwards, it could miss the
  // event.
  const [download] = await Promise.all([page.waitForEvent("download"), press("Export")]);
  const saved = Buffer.concat(await (await download.createReadStream()).toArray());
  expect(JSON.parse(String(saved))).toMatchObject({
    sender: friend.app.relayAccountId,
    item: { p: "proof" },
  });
  await expect.poll(() => readdir(scratch), patiently).toEqual([]);

  const once = (text: string) => friend.app.outgoing.sendMessage(friend.chat, text, { viewOnce: true });
  const tap = page.getByText("Tap to view once");
  const reveal = (seconds: number) =>
    inWindow(page, (app, s) => app.settings.setViewOnceRevealSec(s), seconds);
  const dialogIs = (open: boolean) =>
    inWindow(page, (app, open) => app.until(() => app.pages.stack.some(({ over }) => over) === open), open);
  // At one second the dialog closes by itself. At 0, further down, it stays until a key closes it.
  await reveal(1);
  once("in passing");
  // The dialog is open for just a second, so the watch for it begins before the tap.
  await Promise.all([dialogIs(true), tap.click()]);
  await dialogIs(false);

  await reveal(0);
  // Holds the timer of the first moments, in which Enter on "Done" must not close the dialog, so
  // they can't pass between the key presses.
  await holdTimers(page, firstLook);
  once("by keyboard");
  await page.getByRole("button", { name: "Tap to view once" }).focus();
  await page.keyboard.down("Enter");
  await page.getByRole("button", { name: "Done" }).and(page.locator(":focus")).waitFor();
  // The key repeats, and is pressed once more too soon.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.keyboard.press("Enter");
  expect(await inWindow(page, ({ pages }) => pages.stack.at(-1)?.over)).toBe(true);
  await page.keyboard.press("Escape");
  await dialogIs(false);

  once("the secret");
  await tap.waitFor();
  // Changes the last message in the window's memory only. The void keeps the message from being
  // sent back as the result.
  const turnInto = (mediaKind: string) =>
    inWindow(
      page,
      (app, [id, mediaKind]) =>
        void Object.assign(app.conversations.byId(id)?.messages.at(-1) ?? {}, { mediaKind }),
      [friend.chatId, mediaKind] as const,
    );
  // A text posing as a file can't be opened, and the failed try must not use it up: the next tap
  // still shows it.
  await turnInto("file");
  await tap.click();
  await page.getByText("It stays unopened.").waitFor();
  await turnInto("none");
  // The second click of the pair mustn't close what the first one opened.
  await tap.dblclick();
  const secret = page.getByRole("dialog").getByText("the secret");
  // Three clicks would normally select the whole paragraph; here the words must stay out of the
  // selection.
  await secret.click({ clickCount: 3 });
  expect(await page.evaluate(() => String(getSelection()))).not.toContain("secret");
  // Reloads with the dialog still open, so the disk shows what was written before any closing. The
  // slice skips "a threat", and the three view-once texts must be marked viewed and empty.
  await page.reload();
  await launched(page);
  await page.getByTestId(`chat-${friend.chatId}`).waitFor({ state: "attached" });
  expect((await stored()).slice(1)).toMatchObject(Array(3).fill({ viewed: true, text: "" }));
});
