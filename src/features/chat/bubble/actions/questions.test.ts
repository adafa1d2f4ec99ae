/*
 * Drives the message menu and the delete flow of a chat without drawing anything, then checks what
 * is still stored and which snack is shown. `userWith` stages the chat and hands each test the
 * app, its clock and `answer`, which plays the user by closing the page on top with a value.
 * Deletions take effect after a delay, so the tests move the clock before they look at the store.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Message } from "#records/message.ts";
import { seconds } from "#test/clock.ts";
import { heard } from "#test/history.ts";
import { phoneWith } from "#test/one-chat.ts";
import { Place } from "#ui/over/place.ts";
import { deleteFlowFor, runDelete } from "./delete.tsx";
import { showActions } from "./menu/action-sheet.tsx";
import { menuRowsFor } from "./menu/menu-rows.ts";

/** A user without a window, whose answers go straight to the page on top. */
async function userWith(messages: Message[]) {
  vi.stubGlobal("document", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const [{ app, clock }, conversation] = await phoneWith(messages);
  const target = (index: number) => ({
    conversation,
    message: conversation.messages[index] as Message,
    onReply: vi.fn(),
  });
  // Answers are given in order, one to a page. Settling first lets the flow open its question, and
  // settling after each answer lets the next one open. With no page open, an answer is dropped
  // silently.
  async function answer(...answers: unknown[]): Promise<void> {
    await clock.settle();
    for (const given of answers) {
      app.pages.stack.at(-1)?.close(given);
      await clock.settle();
    }
  }
  const stored = async () =>
    (await app.messageStore.loadAllMessages(conversation.contact.id)).map(({ text }) => text);
  return { answer, app, clock, here: new Place(app), stored, target };
}

test("nothing is done with a message that went while its menu was open", async () => {
  const { answer, app, here, target } = await userWith([heard("fleeting", 1, { expiresAt: 2 })]);
  const fleeting = target(0);
  // The row is taken while the message still exists, as it would be in a menu that is already
  // open.
  const [reply] = menuRowsFor(app, fleeting);
  showActions(here, fleeting);
  await app.disappearing.sweepExpiredMessages();
  await answer(reply);
  expect(fleeting.onReply).not.toHaveBeenCalled();
  expect(app.snacks.shown?.message).toBe("That message is no longer in this chat.");
});

test("an item that is looked at by itself goes alone, and never without a question", async () => {
  const album = ["1", "2", "3"].map((text, albumIdx) =>
    heard(text, 1 + albumIdx, { mine: true, mediaKind: "image", albumId: "x", albumIdx, albumN: 3 }),
  );
  const { answer, app, clock, here, stored, target } = await userWith([...album, heard("theirs", 9)]);
  await app.settings.set("confirmDeletes", false);
  // The flow waits for its answers, so both must run together; awaiting the flow first would never
  // end. `[0]` keeps the flow's own result.
  const deletes = async (index: number, ...answers: unknown[]) =>
    (await Promise.all([deleteFlowFor(here, target(index)), answer(...answers)]))[0];
  // Index 1 is "2", the middle of the album. First the choice is dismissed, then "both" is chosen
  // but the question after it is refused.
  expect([await deletes(1, undefined), await deletes(1, "both", false)]).toEqual([false, false]);
  // "theirs" can only be deleted for the user, so a single yes is enough. It lies behind index 1,
  // which therefore still means "2".
  expect([await deletes(3, true), await deletes(1, "both", true)]).toEqual([true, true]);
  await clock.skip(seconds(6));
  expect(await stored()).toEqual(["1", "3"]);
});

test("'Undo' is offered for as long as it works, and a window that goes makes the deletion final", async () => {
  const { app, clock, here, stored, target } = await userWith([heard("one", 1), heard("two", 2)]);
  await app.settings.set("confirmDeletes", false);
  await runDelete(here, target(0), "me");
  // One step before the six seconds are up, 'Undo' must still work. The full wait after it shows
  // that the deletion doesn't come later after all.
  await clock.skip(seconds(6) - 1);
  await app.snacks.shown?.action?.run();
  await clock.skip(seconds(6));
  expect(await stored()).toEqual(["one", "two"]);

  await runDelete(here, target(0), "me");
  // No time is skipped here: the pause alone must finish the deletion, and 'Undo' then comes too
  // late.
  app.lifecycle.onAppPaused();
  expect(await stored()).toEqual(["two"]);
  await app.snacks.shown?.action?.run();
  expect(app.snacks.shown?.message).toBe("That message is no longer in this chat.");
});
