/*
 * Runs several phones against a test relay and moves their clock by hand, to follow receipts from
 * the reader's phone to the status of the author's message. The author's side is read both from
 * the loaded messages and from the history. Faults are set before the step that they should hit:
 * lost envelopes, a cut link, a phone that stops. Where the number of envelopes matters, the
 * relay's count is taken before and compared after the clock has moved, since receipts wait a
 * while before they leave.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";

test("a receipt raises a message, loaded or not, when it comes from the one who got it", async () => {
  const { a, atA } = await friends();
  const { conversations, messageStore, outgoing, receipts } = a.app;
  const { id, accountId: bea = "" } = atA.contact;
  for (const text of ["loaded", "stored"]) await outgoing.sendMessage(atA, text);
  await a.clock.settle();
  const [loaded, stored] = atA.messages;
  // From here on only the history has the second message, so a receipt has to find it there.
  conversations.takeOut(atA, (message) => message === stored);
  const wires = [loaded?.wireId ?? "", stored?.wireId ?? ""];
  const states = async () =>
    (await messageStore.loadAllMessages(id)).map(({ status, deliveredAt, readAt }) => [
      status,
      deliveredAt,
      readAt,
    ]);

  await receipts.handleReceipts("somebody-else", wires, "read");
  expect(loaded?.status).toBe("sent");
  expect(await states()).toEqual(Array(2).fill(["sent", undefined, undefined]));
  // Had the stranger's receipt been kept for later under Bea's account, this would say "read".
  expect(receipts.takeEarlyReceipt(bea, wires[1]).status).toBe("sent");

  await receipts.handleReceipts(bea, wires, "read");
  // No "delivered" came before, so the one receipt for reading sets both times.
  const read = ["read", a.clock.now(), a.clock.now()];
  await a.clock.skip(seconds(1));
  // Comes a second later and must neither lower the status nor move the times, which is why `read`
  // was taken before the skip.
  await receipts.handleReceipts(bea, wires, "delivered");
  expect([loaded?.status, loaded?.deliveredAt, loaded?.readAt]).toEqual(read);
  expect(await states()).toEqual([read, read]);
  expect(receipts.takeEarlyReceipt(bea, wires[1]).status).toBe("read");
});

test("a text was read when its reader says so, on all devices of its author, however late they hear of it", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  // Stopped before the text is written, so the tablet gets the text and its receipts only after
  // the jump.
  await tablet.stop();
  await say(a, b, "good night");
  await a.clock.skip(minutes(1));
  const atB = chatOf(b, a);
  await a.stop();
  await a.clock.skip(minutes(10));
  const readAt = b.clock.now();
  b.app.readMarks.markRead(atB);
  await b.clock.skip(minutes(1));
  // Both phones start ten hours after the reading. A time taken from the receipt's arrival would
  // be far off what is expected below.
  await a.clock.jump(hours(10));
  for (const phone of [a, tablet]) {
    await phone.start();
    await a.clock.skip(seconds(30));
    // Delivery was one minute before the stop and ten more before the reading, hence the eleven. A
    // precision of -5 allows a difference below 100,000 / 2 = 50,000 ms.
    const times = {
      deliveredAt: expect.closeTo(readAt - minutes(11), -5),
      readAt: expect.closeTo(readAt, -5),
    };
    expect(await storedAt(phone, b)).toMatchObject([{ text: "good night", status: "read", ...times }]);
  }
});

test("a receipt that comes before its message counts as sent isn't undone", async () => {
  const { a, atA } = await friends();
  const { messageStore, outgoing } = a.app;
  const { id } = atA.contact;
  // The text reaches its reader while its author's phone still waits to hear that it was sent, so
  // the receipt comes first.
  a.relay.test.withholdReply("sealed:send");
  await outgoing.sendMessage(atA, "quick");
  await a.clock.skip(seconds(7));
  expect(atA.messages).toMatchObject([{ status: "delivered" }]);
  // Gives the outbox time to finish with the message, which must not set the status back to
  // "sent".
  await a.clock.skip(minutes(2));
  expect(a.app.outbox.outboxBusy).toBe(false);
  for (const messages of [atA.messages, await messageStore.loadAllMessages(id)])
    expect(messages).toMatchObject([{ text: "quick", status: "delivered" }]);
});

test("what was read offline counts as read in the end, however much it was, and no text waits for that", async () => {
  const { a, b, atA, atB } = await friends();
  // More than the 50 of each kind that `owedReceipts` returns at once: by that alone, the ten
  // oldest would be left out.
  for (let count = 0; count < 60; count++) await a.app.outgoing.sendMessage(atA, `${count}`);
  await a.clock.skip(seconds(10));
  b.wire.cut();
  b.app.readMarks.markRead(atB);
  // What was marked without a link has to outlast the restart, not just the outage.
  await b.restart();
  b.wire.mend();
  await b.clock.skip(minutes(1));
  // As a set, sixty equal states shrink to one, and a single message left at "delivered" would
  // show.
  expect(new Set((await storedAt(a, b)).map(({ status }) => status))).toEqual(new Set(["read"]));

  const last = await say(a, b, "one more");
  b.app.readMarks.markRead(chatOf(b, a));
  await say(b, a, "read it");
  expect((await storedAt(a, b)).map(({ text }) => text)).toContain("read it");
  // The answer is there while the receipt for `last` still isn't: the text has overtaken it.
  expect(last.status).toBe("sent");
  const sent = a.relay.test.received.length;
  const latest = await say(a, b, "and that?");
  b.app.readMarks.markRead(chatOf(b, a));
  await b.clock.skip(seconds(3));
  expect([last.status, latest.status]).toEqual(["read", "read"]);
  // The text, that each was delivered, and one receipt for both.
  expect(a.relay.test.received.length - sent).toBeLessThanOrEqual(4);
  expect(await b.app.messageStore.loadOutbox()).toEqual([]);
});

test.for(["deleteConversation", "setBlocked"] as const)(
  "nobody hears of what was read before %s",
  async (how) => {
    const { a, b, atB } = await friends();
    const message = await say(a, b, "hello");
    // Lets the receipt for the delivery leave first, so that the count below is only about the
    // reading.
    await b.clock.skip(seconds(10));
    const sent = a.relay.test.received.length;
    b.app.readMarks.markRead(atB);
    // Time stands still here, so the receipt for the reading is still waiting when the chat is
    // deleted or blocked.
    await b.clock.settle();
    if (how === "setBlocked") await b.app.blocks.setBlocked(idOf(a), true);
    else await b.app.conversations.deleteConversation(atB);
    await b.clock.skip(minutes(1));
    expect([message.status, a.relay.test.received.length - sent]).toEqual(["delivered", 0]);
    expect(await b.app.messageStore.loadOutbox()).toEqual([]);
  },
);

test("a member who ends right after a message says with the next start that it arrived, however many wrote before", async () => {
  const { a, b, c, gid } = await trio();
  for (let count = 0; count < 10; count++) {
    // Gives each writer an id in the form of an account, such as
    // 33333333-3333-3333-3333-333333333333 for 3.
    const senderId = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx".replaceAll("x", `${count}`);
    await b.app.contacts.addContact("", "", senderId);
    const chats = [groupChat(b, gid), b.app.conversations.byAccount(senderId)];
    const earlier = { wireId: `w${count}`, senderId };
    for (const chat of chats)
      if (chat)
        await b.app.conversations.add(chat, newMessage(`in${count}`, false, "", b.clock.now(), earlier));
  }
  const message = await sayIn(a, gid, "hello");
  await b.kill();
  await b.start();
  await b.clock.skip(seconds(10));
  expect([message.deliveredBy, message.status]).toEqual([new Set([idOf(b), idOf(c)]), "delivered"]);
});

test("what has arrived is told again once its writer has a new device, since nobody may have heard of it", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  await a.clock.skip(minutes(1));
  // Loses the receipts for the two messages below, one from the chat and one from the group. Both
  // stay at "sent" although they have arrived.
  a.relay.test.drop(idOf(a), 2);
  const sent = [await say(a, b, "hello"), await sayIn(a, gid, "hello all")];
  const states = () => sent.map(({ status }) => status);
  await a.clock.skip(seconds(10));
  expect(states()).toEqual(["sent", "sent"]);
  await linkedTo(a);
  await say(a, b, "from now on on two");
  await a.clock.skip(seconds(10));
  expect(states()).toEqual(["delivered", "delivered"]);
});

test("receipts go together, and wait for a link", async () => {
  const { a, b, atB } = await friends();
  const sent = () => a.relay.test.received.length;
  const { receipts } = b.app;
  const ada = atB.contact.accountId;
  const before = sent();
  receipts.receiptOut(ada ?? "", "w1");
  receipts.receiptOutBatch(ada, ["w2", "w3"], "read");
  await b.clock.skip(seconds(7));
  // Three messages in two calls, one of each kind, may cost no more than two envelopes.
  expect(sent()).toBe(before + 2);

  for (const fault of ["cut", "swallow"] as const) {
    const told = sent();
    b.wire[fault]();
    // The name of the fault serves as the wire id, so each round has a message of its own.
    receipts.receiptOutBatch(ada, [fault], "read");
    await b.clock.skip(minutes(2));
    b.wire.mend();
    await b.clock.skip(minutes(2));
    // Exactly one more: the receipt is neither lost with the link nor sent twice after it is back.
    expect(sent(), fault).toBe(told + 1);
  }
});
