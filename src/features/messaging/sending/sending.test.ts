/*
 * Runs whole app instances against a test relay and a test clock, and follows a text from
 * `sendMessage` on: its entry in the sender's chat, its row in the message store and what the
 * receiver has stored. Delivery goes on after the call, so `settle` or `skip` has to let it run
 * before anything is expected on the other side. The cases turn on options armed for the next
 * message, chats without an account, blocked accounts and a restart.
 */
import { expect, test } from "vitest";
import { type Contact, newConversation } from "#records/conversation.ts";
import { type Message, newMessage, noCopy, noForward } from "#records/message.ts";
import { hours, minutes } from "#test/clock.ts";
import { friends, storedAt } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";

test("a text is kept, arrives, and carries what was chosen for it alone", async () => {
  const { a, atA, atB } = await friends();
  const { outgoing } = a.app;
  // Spent by the first send that asks for "armed": "hello" gets 7, which has the bits of all three
  // prohibitions, and "again" gets 0 for the same request.
  outgoing.armNoSave = true;
  outgoing.sendMessage(atA, " hello ", { perms: "armed", msgTtlSec: 60 });
  // The first send isn't awaited, yet its message has to be in the chat with a wire id by now, or
  // the reply would point to nothing.
  const reply = { replyToText: "hello", replyToWire: atA.messages[0]?.wireId };
  outgoing.sendMessage(atA, "again", { perms: "armed", ...reply });
  // A text of spaces alone adds no message, so the chat keeps two. Around a text they are cut off,
  // as with " hello ".
  outgoing.sendMessage(atA, "  ");
  expect(atA.messages).toMatchObject([
    { text: "hello", status: "sending", perms: 7 },
    { text: "again", status: "sending", perms: 0, expiresAt: 0 },
  ]);
  await a.clock.settle();
  // 60 s times 1000. An `expiresAt` of 0 means that the text has no lifetime.
  const over = a.clock.now() + 60_000;
  expect(atA.messages.map(({ expiresAt, status }) => [status, expiresAt])).toEqual([
    ["sent", over],
    ["sent", 0],
  ]);
  expect(atB.messages.map(({ text }) => text)).toEqual(["hello", "again"]);
  const [, stored] = await a.app.messageStore.loadAllMessages(atA.contact.id);
  expect(stored).toMatchObject({ text: "again", status: "sent", replyToText: "hello" });
});

test("what is armed for the next message waits for the composer, and what goes again keeps what it had", async () => {
  const { a, b, atA } = await friends();
  const carl = await a.beside();
  await carl.register();
  const { contacts, conversations, outgoing, redrive, scheduled } = a.app;
  await outgoing.sendMessage(atA, "again", { perms: noCopy });
  // There is no account behind this name yet, so the text waits in the chat until `addContact`
  // supplies one.
  const nameOnly = conversations.create({ id: "c1", nickname: "Carl", handle: "", online: false });
  await outgoing.sendMessage(nameOnly, "waited", { perms: noForward, viewOnce: true });
  await a.clock.settle();

  // Nothing below asks for "armed", so the resend, the scheduled text and the one that a new
  // contact sets free must neither take this over nor use it up.
  outgoing.armNoSave = true;
  const [again] = atA.messages as [Message];
  // 720 hours are 30 days. Even when such an old message goes again, the other side must end up
  // with it only once.
  again.ts -= hours(720);
  await redrive.resendUndelivered(atA, again);
  await scheduled.scheduleSend(atA, "later", a.clock.now());
  await contacts.addContact("Carl", "", idOf(carl));
  await a.clock.skip(minutes(1));
  const arrived = [...(await storedAt(b, a)), ...(await storedAt(carl, a))];
  expect(arrived.map(({ perms, text, viewOnce }) => [text, perms, viewOnce])).toEqual([
    ["again", noCopy, false],
    ["later", 0, false],
    ["waited", noForward, true],
  ]);
  expect(outgoing.armNoSave).toBe(true);
});

test("what goes nowhere stays here", async () => {
  const { a, atA } = await friends();
  const { blocks, conversations, outgoing } = a.app;
  const open = (contact: Partial<Contact>) =>
    newConversation({ id: "", nickname: "", handle: "", online: false, ...contact }, 0, []);
  const notebook = open({ id: "f:1" });
  const label = open({ id: "c1" });
  conversations.replaceAll([...conversations.all, notebook, label]);
  await blocks.setBlocked(atA.contact.accountId ?? "", true);
  // Counted after the block, so that what the relay got by then isn't taken for one of the notes.
  const received = a.relay.test.received.length;
  for (const chat of [notebook, label, atA]) await outgoing.sendMessage(chat, "note");
  await a.clock.settle();
  // The chat `f:1` has its note as read, the one without an account keeps it as sending, and the
  // blocked one doesn't take it in at all.
  expect(notebook.messages).toMatchObject([{ text: "note", status: "read" }]);
  expect(label.messages).toMatchObject([{ text: "note", status: "sending" }]);
  expect(atA.messages).toEqual([]);
  expect(a.relay.test.received).toHaveLength(received);
});

test("a text to somebody who was only a name stays when they turn out to be blocked", async () => {
  const { a, b, atA } = await friends();
  const { blocks, contacts, conversations, messageStore, outgoing } = a.app;
  // Blocked first, with the old chat deleted, so that only `addContact` below ties the waiting
  // text to the blocked account.
  await blocks.setBlocked(idOf(b), true);
  await conversations.deleteConversation(atA);
  const nameOnly = conversations.create({ id: "c1", nickname: "Bea", handle: "", online: false });
  await outgoing.sendMessage(nameOnly, "waited");
  await contacts.addContact("Bea", "", idOf(b));
  await a.clock.settle();
  expect(await messageStore.loadAllMessages("c1")).toMatchObject([{ text: "waited" }]);
});

test("after a start, a new text takes the place of no other", async () => {
  const { a, atA } = await friends();
  const { id } = atA.contact;
  const now = a.clock.now();
  // The first one of the last run, when the clock was ahead.
  const mine = newMessage("m1000", true, "old", now, { wireId: "w999999999999-x", status: "read" });
  const heards = Array.from({ length: 80 }, (_, index) => heard(`in${index}`, now - 80 + index));
  for (const message of [mine, ...heards]) await a.app.messageStore.insertMessage(id, message);
  await a.restart();
  const chat = a.app.conversations.byId(id);
  if (!chat) throw new Error("no chat");
  await a.app.outgoing.sendMessage(chat, "new");
  const stored = await a.app.messageStore.loadAllMessages(id);
  // 1 old, 80 heard and 1 new make 82, so no row was replaced.
  expect(stored).toHaveLength(82);
  expect(stored.filter((message) => message.mine).map(({ text }) => text)).toEqual(["old", "new"]);
  // One more than the 999999999999 in the stored id. The number grows from 12 to 13 digits here,
  // and compared as text the new one would sort before the old.
  expect(chat.messages.at(-1)?.wireId).toMatch(/^w1000000000000[a-z]+-/);
});
