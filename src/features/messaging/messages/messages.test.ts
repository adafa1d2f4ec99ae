/*
 * Edits, reacts to, takes back and deletes messages, mostly between two phones, and compares what
 * each chat and the stored history hold afterwards. `atA` is a's chat with b, and `atB` is b's
 * chat with a. Many tests put a failure between two steps: a cut wire, receipts that go nowhere, a
 * full disk, a kill. Time is skipped to let repeats happen or to let the moment for undoing a
 * deletion pass. Where a's chat matters after a restart, it is looked up by its id again.
 */
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";

/**
 * A chat that isn't there counts as one without texts, so the result of a lookup can be passed in
 * unchecked.
 */
const textsOf = ({ messages }: Conversation | undefined = { messages: [] } as never) =>
  messages.map(({ text }) => text);

function latest({ messages }: Conversation): Message {
  const message = messages.at(-1);
  if (!message) throw new Error("no message");
  return message;
}

test("what the author changes and takes back, and how people react, shows on both sides", async () => {
  const { a, atA, atB } = await friends();
  const { messages, messageStore, outgoing } = a.app;
  await outgoing.sendMessage(atA, "helo");
  await a.clock.settle();
  const own = latest(atA);
  await messages.editMessage(atA, own, " hello ");
  await messages.react(atA, own, "👍");
  await a.clock.settle();
  // The spaces around the new text are cut off. `own` was taken from the chat before the edit, so
  // this also shows that the message is changed in place.
  expect([own, latest(atB)]).toMatchObject(Array(2).fill({ text: "hello", edited: true, reaction: "👍" }));
  // The same emoji a second time takes the reaction off, on both sides.
  await messages.react(atA, own, "👍");
  await a.clock.settle();
  const sent = a.relay.test.received.length;
  // Neither of these is a change: the first is blank, and the second is the present text once it
  // is trimmed. So the relay must not receive anything more.
  for (const text of [" ", "hello "]) await messages.editMessage(atA, own, text);
  await a.clock.settle();
  expect([own.text, own.reaction, latest(atB).reaction]).toEqual(["hello", undefined, undefined]);
  expect(a.relay.test.received).toHaveLength(sent);

  await messages.unsend(atA, own);
  await a.clock.settle();
  expect([textsOf(atA), textsOf(atB)]).toEqual([[], []]);
  expect(await messageStore.loadAllMessages(atA.contact.id)).toEqual([]);
});

test("what is decided while there is no way to the other side reaches it with the next connection", async () => {
  const { a, b, atA, atB } = await friends();
  const { disappearing, messages, outgoing, protection } = a.app;
  for (const text of ["helo", "oops"]) await outgoing.sendMessage(atA, text);
  await a.clock.settle();
  const [first, second] = atA.messages as [Message, Message];
  // The five decisions below are made without a wire, and the test doesn't repeat any of them.
  // They have to survive the restart to reach b.
  a.wire.cut();
  await messages.react(atA, first, "👍");
  await messages.editMessage(atA, first, "hello");
  await messages.unsend(atA, second);
  await disappearing.setDisappearing(atA, 60);
  await protection.setProtectByHand(atA, true);
  await a.clock.settle();
  a.wire.mend();
  await a.restart();
  // "oops" is gone, and the second entry is the notice about the timer of 60 seconds.
  expect(textsOf(atB)).toEqual(["hello", expect.stringContaining("1 minute")]);
  expect(atB.messages[0]?.reaction).toBe("👍");
  expect(b.app.protection.isProtectedByPeer(a.app.relayAccountId)).toBe(true);
});

test("nobody changes or takes back what somebody else wrote", async () => {
  const { a, atA, atB, b } = await friends();
  await a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.settle();
  const heard = latest(atB);
  const { messages } = b.app;
  // All three are tried by b on a text that a wrote. They must have no effect even in b's own
  // chat.
  await messages.editMessage(atB, heard, "bye");
  await messages.unsend(atB, heard);
  await messages.deleteForThem(atB, heard);
  await a.clock.settle();
  expect([textsOf(atA), textsOf(atB)]).toEqual([["hello"], ["hello"]]);
});

test("what was taken away at the other side, here or there, doesn't come again", async () => {
  const { a, b, atA, atB } = await friends();
  const { receipts } = b.app;
  const lost = () => {};
  // As long as b's receipts get lost, a doesn't learn that its texts have arrived and has a reason
  // to send them again.
  receipts.receiptOut = lost;
  for (const text of ["deleted there", "taken back"]) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.settle();
  // Removing the replacement lets the real method answer again.
  Reflect.deleteProperty(receipts, "receiptOut");
  const deleted = atB.messages[0];
  const takenBack = atA.messages[1];
  if (!deleted || !takenBack) throw new Error("no message");
  await b.app.messages.deleteForMe(atB, deleted);
  await a.app.messages.deleteForThem(atA, takenBack);
  const statuses = () => a.app.conversations.byId(atA.contact.id)?.messages.map(({ status }) => status);
  await a.clock.skip(minutes(2));
  // b confirms the repeat of the text it deleted without showing it again, so a gets to
  // "delivered". The one that was taken back stays at "sent".
  expect([textsOf(atB), statuses()]).toEqual([[], ["delivered", "sent"]]);

  // The same must hold from what is stored, not only from what the running program remembers.
  await a.restart();
  await a.clock.skip(minutes(2));
  expect([textsOf(atB), statuses()]).toEqual([[], ["delivered", "sent"]]);
});

test("a repeat changes nothing in a chat that was archived, emptied or deleted meanwhile", async () => {
  const { a, b, atA, atB } = await friends();
  const { chatSettings, conversations, receipts } = b.app;
  const { accountId = "" } = atB.contact;
  const wait = () => a.clock.skip(minutes(1));
  // This stays in place to the end, so a repeats its text throughout the test.
  receipts.receiptOut = () => {};
  await a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.settle();
  await chatSettings.setArchived(accountId, true);
  await wait();
  expect(chatSettings.isArchived(accountId)).toBe(true);
  await conversations.clearChat(atB);
  await wait();
  expect(textsOf(atB)).toEqual([]);
  await conversations.deleteConversation(atB);
  await wait();
  expect(conversations.byAccount(accountId)).toBeUndefined();
  // One repeat for each of the three waits. Without this count the test would also pass if nothing
  // had been sent again.
  expect(a.log.filter((line) => line.includes("[msg] redrive "))).toHaveLength(3);
});

test("what was taken back before it left never leaves, unless the user wants it to", async () => {
  const { a, atA, atB } = await friends();
  a.wire.cut();
  await a.clock.settle();
  await a.app.outgoing.sendMessage(atA, "secret");
  await a.app.messagePins.togglePin(atA, latest(atA));
  // This takes the text away from b only. It stays in a's chat, from where it can still be sent by
  // hand.
  await a.app.messages.deleteForThem(atA, latest(atA));
  a.wire.mend();
  await a.restart();
  await a.clock.skip(minutes(2));
  expect(textsOf(atB)).toEqual([]);
  const chat = a.app.conversations.byId(atA.contact.id);
  if (!chat) throw new Error("no chat");
  // Asking for this one message again is the user's wish that overrides the withdrawal.
  await a.app.outbox.retryStuck(chat, latest(chat));
  await a.clock.settle();
  expect(textsOf(atB)).toEqual(["secret"]);
  // The pin was set before the withdrawal and must still find the message after it has been sent
  // at last.
  expect(a.app.messagePins.pinnedIn(chat)).toEqual([latest(chat)]);
});

test("a deletion can be undone for a moment, and brings back what became of the message", async () => {
  const { a, atA } = await friends();
  const { messages, messageStore, outgoing, receipts, storeBoot } = a.app;
  for (const text of ["one", "two", "three"]) await outgoing.sendMessage(atA, text);
  await a.clock.settle();
  const [one, two, three] = atA.messages as [Message, Message, Message];
  const stored = async () => (await messageStore.loadAllMessages(atA.contact.id)).map(({ text }) => text);

  await messages.deleteForMe(atA, one);
  await messages.deleteForMe(atA, two);
  // Only the latest deletion can be undone. Deleting "two" makes that of "one" final, so the store
  // has lost "one" but still holds "two", although the chat shows neither.
  expect([textsOf(atA), await stored()]).toEqual([["three"], ["two", "three"]]);
  // The receipt arrives while the message is hidden, and the undo has to bring it back as read.
  await receipts.handleReceipts(atA.contact.accountId ?? "", [two.wireId ?? ""], "read");
  // An older notice offers to bring back the other one.
  expect(await messages.undoDeleteForMe(one)).toBe(false);
  // The first call brings back "two", and the second finds nothing left to undo.
  expect([await messages.undoDeleteForMe(), await messages.undoDeleteForMe()]).toEqual([true, false]);
  expect(atA.messages).toMatchObject([{ text: "two", status: "read" }, { text: "three" }]);

  await messages.deleteForMe(atA, three);
  // Six seconds are longer than the undo lasts, so "three" is now gone from the store as well.
  await a.clock.skip(seconds(6));
  expect([await messages.undoDeleteForMe(), await stored()]).toEqual([false, ["two"]]);
  await messages.deleteForMe(atA, latest(atA));
  // Here the store is closed while the deletion could still be undone. After that it must count as
  // final, and the message must not return at the next opening.
  await storeBoot.closeStore();
  await storeBoot.initStore();
  expect(textsOf(a.app.conversations.byId(atA.contact.id))).toEqual([]);
});

test.each([true, false])(
  "what was brought back is there after a kill at that moment, with the disk full meanwhile: %s",
  async (isFull) => {
    const { a, atA } = await friends();
    await a.app.outgoing.sendMessage(atA, "keep this");
    await a.clock.skip(seconds(20));
    await a.app.messages.deleteForMe(atA, latest(atA));
    // With a full disk, bringing the message back can't depend on a fresh write.
    if (isFull) a.disk.fill();
    // This isn't awaited, because the kill has to strike as soon as the message shows in the chat
    // again, whether or not the undo has finished.
    void a.app.messages.undoDeleteForMe();
    await a.app.until(() => atA.messages.length > 0);
    await a.kill();
    a.disk.free();
    await a.start();
    expect(textsOf(a.app.conversations.byId(atA.contact.id))).toEqual(["keep this"]);
  },
);

test("an album is deleted and brought back as a whole, unless a single item is meant", async () => {
  const { a, atA, atB } = await friends();
  const { messages, messageStore, outgoing } = a.app;
  for (const text of ["1", "2", "3", "after"]) await outgoing.sendMessage(atA, text);
  await a.clock.settle();
  /** Gives its last item. */
  const album = () =>
    atA.messages
      .slice(0, -1)
      .map((item, albumIdx) => Object.assign(item, { mediaKind: "image", albumId: "x", albumIdx, albumN: 3 }))
      .at(-1) as Message;

  // Only the last item is passed, yet its whole album goes.
  await messages.deleteForMe(atA, album());
  expect(textsOf(atA)).toEqual(["after"]);
  await messages.undoDeleteForMe();
  expect(textsOf(atA)).toEqual(["1", "2", "3", "after"]);
  // With `single`, "3" goes alone. The next call of `album` then marks the two that remain.
  await messages.unsend(atA, album(), { single: true });
  await a.clock.settle();
  expect([textsOf(atA), textsOf(atB)]).toEqual(Array(2).fill(["1", "2", "after"]));
  // The album marks were set on a's messages only. b knows of no album, so each item has to be
  // taken back there by itself, while a keeps them.
  await messages.deleteForThem(atA, album());
  await a.clock.settle();
  expect([textsOf(atA), textsOf(atB)]).toEqual([["1", "2", "after"], ["after"]]);
  await messages.deleteForMe(atA, album());
  // Once the undo has run out, every item must have left the store, not just the one that was
  // passed.
  await a.clock.skip(seconds(6));
  expect(await messageStore.loadAllMessages(atA.contact.id)).toMatchObject([{ text: "after" }]);
});

test("a message that may be looked at once leaves nothing behind", async () => {
  const { a, atA } = await friends();
  const { conversations, messages, messageStore, storage } = a.app;
  const { key, path } = await storage.sealAndWrite("media", "picture", new Uint8Array(9));
  const once = heard("look", a.clock.now(), { viewOnce: true, mediaPath: path, mediaKey: key });
  await conversations.add(atA, once);
  await messages.burnViewOnce(atA, once);
  // The message in the chat and its stored copy have to lose the same things, or a restart would
  // bring the picture's key back.
  for (const message of [once, ...(await messageStore.loadAllMessages(atA.contact.id))])
    expect(message).toMatchObject({ viewed: true, text: "", mediaPath: undefined, mediaKey: undefined });
  expect(await storage.hasSealed(path)).toBe(false);
});

test("it stays unopened for as long as the history can't keep that it was seen", async () => {
  const { a, atA } = await friends();
  const { conversations, messages, messageStore } = a.app;
  const once = heard("look", a.clock.now(), { viewOnce: true });
  // `place` puts the message into the chat but not into the history, so there is no stored copy
  // yet that could be marked as seen.
  conversations.place(atA, once);
  await expect(messages.burnViewOnce(atA, once)).rejects.toThrow();
  await messageStore.insertMessage(atA.contact.id, once);
  // Now the stored copy exists but can't be changed.
  a.disk.fill();
  await expect(messages.burnViewOnce(atA, once)).rejects.toThrow();
  a.disk.free();
  // After two failures the message is untouched: it may count as viewed in memory only once the
  // history has kept that.
  expect(once).toMatchObject({ viewed: false, text: "look" });
});
