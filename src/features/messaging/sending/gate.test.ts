/*
 * Runs whole phones against a test relay and checks who gets to hear anything from the user:
 * somebody blocked, a stranger with an open request, somebody whose chat was deleted. Silence is
 * proved by counting, at the relay, envelopes or one-time prekeys before and after a deed, with
 * the clock moved on in between so that anything delayed would have left. Most tests then do the
 * one thing that is let through, which shows that the silence wasn't just a dead connection.
 */
import { expect, test } from "vitest";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { menuRowsFor } from "#features/chat/bubble/actions/menu/menu-rows.ts";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf, write } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/** `a` has a request of `stranger`, and `tablet` has it too. */
async function request() {
  const [a, stranger] = await phones(2, { registered: true });
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  // Only the stranger adds a contact. If `a` had added them too, the text would open an ordinary
  // chat and no request.
  await stranger.app.contacts.addContact("", "", idOf(a));
  await say(stranger, a, "hello");
  await a.clock.skip(minutes(1));
  return { a, tablet, stranger };
}

function envelopesFor(phone: Phone): number {
  // Counts at the relay, so an envelope shows even when its reader could do nothing with it.
  return phone.relay.test.received.filter(({ to }) => to[0] === idOf(phone)).length;
}

test("somebody who is blocked gets no reaction, no edit and no typing, but can have a text taken back", async () => {
  const { a, b, atA } = await friends();
  const message = await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  const { blocks, messages, typing } = a.app;
  // The first edit is made without a connection and is still waiting when the block comes. After
  // the mend it must be held back like the later ones, so `before` is taken before any time
  // passes.
  a.wire.cut();
  await messages.editMessage(atA, message, "edited before the block");
  await blocks.setBlocked(idOf(b), true);
  a.wire.mend();
  const before = envelopesFor(b);
  await a.clock.skip(minutes(1));
  await messages.react(atA, message, "👍");
  await messages.editMessage(atA, message, "edited after it");
  typing.sendTyping(atA, true);
  await a.clock.skip(minutes(1));
  expect(envelopesFor(b)).toBe(before);
  const offered = menuRowsFor(a.app, { conversation: atA, message, onReply() {} });
  expect(offered.map(({ key }) => key)).not.toContain("edit");

  // `unsend` is an exception that holds despite a block, so this one still reaches `b` and empties
  // their chat.
  await messages.unsend(atA, message);
  await a.clock.settle();
  expect(await storedAt(b, a)).toEqual([]);
});

test("a stranger learns nothing of what the user chooses until a reaction has let them in", async () => {
  const { a, stranger } = await request();
  const chat = chatOf(a, stranger);
  const before = envelopesFor(stranger);
  await a.app.protection.setProtectByHand(chat, true);
  await a.clock.skip(minutes(1));
  expect(envelopesFor(stranger)).toBe(before);

  // Reacting answers the request. From then on the stranger is admitted, and the protection chosen
  // earlier reaches them as well.
  await a.app.messages.react(chat, chat.messages[0] as Message, "👍");
  await a.clock.settle();
  expect(a.app.requests.isRequest(idOf(stranger))).toBe(false);
  expect(stranger.app.protection.isProtectedByPeer(idOf(a))).toBe(true);
  expect(await storedAt(stranger, a)).toMatchObject([{ reaction: "👍" }]);
});

test("somebody whose chat the user has deleted learns nothing by writing from a new device", async () => {
  const { a, b, atA } = await friends();
  await say(b, a, "hello");
  await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  await a.app.conversations.deleteConversation(atA);
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await say(tablet, a, "are you there?");
  await a.clock.skip(minutes(1));
  expect(a.app.requests.isRequest(idOf(b))).toBe(true);
  // What this device can do, it says of itself to each one.
  expect(tablet.app.rows.sb2Devs.has(idOf(a))).toBe(false);
});

test("a stranger can't count their own prekeys to see when the user is there, and who is just added gets one", async () => {
  const [a, stranger] = await phones(2, { registered: true });
  const left = () =>
    a.relay.store.all("SELECT 1 FROM one_time_prekeys WHERE account = ?", idOf(stranger)).length;
  const before = left();
  await stranger.app.contacts.addContact("", "", idOf(a));
  for (const text of ["hello", "are you there?", "hello?"]) {
    await say(stranger, a, text);
    // A restart in each round would also show a prekey that is taken only when the app starts.
    await a.restart();
    await a.clock.skip(minutes(1));
  }
  expect(left()).toBe(before);
  await a.app.contacts.addContact("", "", idOf(stranger));
  // `otk` is in the envelope only because a prekey was fetched, and the count falls by exactly
  // one.
  expect(Envelope.read(await write(a, stranger, "hi")).fields.fields.otk).toEqual(expect.any(Number));
  expect(left()).toBe(before - 1);
});

test("a request that is answered on one device is none on the other", async () => {
  const { a, tablet, stranger } = await request();
  // Checked first, since the last line would also hold if the tablet had never seen the request.
  expect(tablet.app.requests.isRequest(idOf(stranger))).toBe(true);
  await say(a, stranger, "who is this?");
  expect(tablet.app.requests.isRequest(idOf(stranger))).toBe(false);
});
