/*
 * Follows envelopes from the relay until they lie in their chat, while something gets in the way:
 * a closed history, a full disk, a lost receipt, a repeat, or an end of the program halfway.
 * Phones share a test relay and a clock that the tests move by hand, and methods of the app are
 * replaced to make it fail or wait at a chosen moment. What counts at the end is that each message
 * lies in its chat once and in order, that the sender sees the right status, and that the relay is
 * told to forget an envelope only when that is due.
 */
import { expect, test } from "vitest";
import type { Json } from "#records/message.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf, post, write } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { bodyBytes } from "../sending/wire-body.ts";
import { writeLetter } from "./letter.ts";
import { Letters } from "./letters.ts";

// Nothing is acknowledged while the history is closed, so the relay still has all three at the
// next start.
test("what comes while the history is closed waits at the relay, and lies in its chat once", async () => {
  const { a, b, atA, atB } = await friends();
  await b.app.storeBoot.closeStore();
  for (const text of ["1", "2", "3"]) a.app.outgoing.sendMessage(atA, text);
  await a.clock.settle();
  expect(b.log.join("\n")).toContain('inbound_deferred  {"n":3}');
  expect(atB.messages).toEqual([]);

  const texts = () => b.app.conversations.byId(atB.contact.id)?.messages.map(({ text }) => text);
  // The first start brings the messages in. The second shows that they are neither added again nor
  // lost once they are stored.
  for (let start = 0; start < 2; start++) {
    await b.restart();
    await a.clock.skip(10_000);
    expect(texts()).toEqual(["1", "2", "3"]);
  }
  // Opening an envelope a second time would be logged as a failure, so this shows that each was
  // opened just once.
  expect(b.log.join("\n")).not.toContain("decrypt_fail");
  expect(atA.messages.map(({ status }) => status)).toEqual(["delivered", "delivered", "delivered"]);
});

test("what comes finds its place before the chats are loaded, and so does what changes in them", async () => {
  const { a, b, atA, atB } = await friends();
  for (const text of ["1", "2", "3"]) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.settle();
  await b.app.storeBoot.closeStore();
  const [, second] = atA.messages;
  // Taken back while the other side can't store anything, so the control has to find its message
  // on the disk before the chats are loaded.
  if (second) await a.app.messages.unsend(atA, second);
  await a.app.outgoing.sendMessage(atA, "4");
  await a.clock.settle();

  const { chatHistory, conversations, readMarks, storeBoot } = b.app;
  // Their turn never comes.
  chatHistory.storeOpened = () => {};
  await storeBoot.initStore();
  await a.clock.settle();
  const chat = conversations.byId(atB.contact.id);
  // Three of the four are unread: the one taken back has left the list and the count.
  expect(chat).toMatchObject({ unread: 3, messages: [{ text: "1" }, { text: "3" }, { text: "4" }] });
  if (chat) readMarks.markRead(chat);
  await a.clock.skip(10_000);
  expect(atA.messages.map(({ status }) => status)).toEqual(["read", "read", "read"]);
});

test("a repeat is told from a new message", async () => {
  const { a, b, atB } = await friends();
  const peer = b.app.relayAccountId ?? "";
  const send = async () => {
    // Each call seals the body anew, so the second sending can be told for a repeat only by its
    // wire id w1. The doubling relay adds repeats of the envelopes themselves.
    await a.app.outgoing.sealFanOut(peer, { mid: "w1", text: "once" });
    await a.clock.settle();
  };
  a.relay.test.double(peer);
  await send();
  await send();
  expect(atB.messages).toMatchObject([{ text: "once" }]);

  // A sender whose connection broke may have given the relay an envelope twice.
  const ciphertext = await write(a, b, "also once");
  const copies = ["1", "2"].map((id) => ({ id, from: idOf(a), ciphertext }));
  // Both are begun before either is finished, with the same ciphertext under two relay ids.
  // Neither the id nor a look at what is already placed is enough to tell them apart in time.
  await Promise.all(copies.map((copy) => b.app.incoming.handleIncoming(copy)));
  expect(atB.messages).toMatchObject([{ text: "once" }, { text: "also once" }]);
  expect(b.log.join("\n")).not.toContain("decrypt_fail");
});

test("a message that was deleted here stays away when it is sent again, and counts as delivered", async () => {
  const { a, b, atA, atB } = await friends();
  // Its receipt gets lost.
  a.relay.test.drop(a.app.relayAccountId ?? "");
  a.app.outgoing.sendMessage(atA, "once");
  await a.clock.skip(seconds(10));
  expect([atA.messages[0]?.status, atB.messages.length]).toEqual(["sent", 1]);
  // Taken out of the loaded chat here and deleted from the store below. If it were left in either,
  // the repeat could be recognised as a message that is present, and the deletion wouldn't be
  // tested.
  const [message] = b.app.conversations.takeOut(atB, () => true);
  await b.app.messageStore.deleteMessage(atB.contact.id, message?.id ?? "", a.clock.now());
  await a.clock.skip(minutes(2));
  // The sender tries again within the two minutes, and this time the receipt arrives. Without one
  // for a deleted message it would stay at "sent".
  expect([atA.messages[0]?.status, atB.messages.length]).toEqual(["delivered", 0]);
});

test("an edit waits for its message, however long that takes to be placed", async () => {
  const { a, b, atA, atB } = await friends();
  const { incoming } = b.app;
  const { alreadyHaveWire } = incoming;
  // Placing the text now takes a second longer, so the edit arrives while its message is still on
  // the way into the chat.
  incoming.alreadyHaveWire = async (...known) => {
    await b.clock.sleep(1000);
    // The method was taken off its object above, so it has to be given `incoming` as its `this`
    // again.
    return alreadyHaveWire.apply(incoming, known);
  };
  await a.app.outgoing.sendMessage(atA, "one");
  const [message] = atA.messages;
  if (message) await a.app.messages.editMessage(atA, message, "two");
  await a.clock.skip(1000);
  expect(atB.messages).toMatchObject([{ text: "two", edited: true }]);
});

test("nobody can have somebody else's message taken for one that was deleted", async () => {
  const { a, b, atA, atB } = await friends();
  const eve = await a.beside();
  await eve.register();
  const peer = b.app.relayAccountId ?? "";
  await b.app.contacts.addContact("", "", eve.app.relayAccountId ?? "");
  await a.app.outgoing.sendMessage(atA, "1");
  // The id is drawn before the message is sent, so that the other account can use it first, for a
  // text and for taking that text back.
  const next = a.app.outgoing.newWireId();
  for (const body of [{ mid: next, text: "hi" }, { ctl: { op: "unsend", target: next } }]) {
    await eve.app.outgoing.sealFanOut(peer, body);
    await a.clock.settle();
  }
  await a.app.outgoing.sendMessage(atA, "2", { wireId: next });
  await a.clock.settle();
  // What is known of a deleted wire id must be tied to its sender. Otherwise the second message
  // would be taken for a repeat of the one that was taken back, and dropped.
  expect(atB.messages).toMatchObject([{ text: "1" }, { text: "2" }]);
});

test("a friend whose message is being placed when the lock falls stays a friend, and it comes", async () => {
  const { a, b, atA, atB } = await friends();
  const { incoming, requests, storeBoot } = b.app;
  const { alreadyHaveWire } = incoming;
  // The store closes after the question whether the message is known has been answered and before
  // the message is placed, the moment at which the loaded chats disappear.
  incoming.alreadyHaveWire = async (...known) => {
    const answer = await alreadyHaveWire.apply(incoming, known);
    // Put back first, so that the try after the history is open again runs undisturbed and doesn't
    // close the store once more.
    incoming.alreadyHaveWire = alreadyHaveWire;
    await storeBoot.closeStore();
    return answer;
  };
  await a.app.outgoing.sendMessage(atA, "hi");
  await a.clock.settle();
  // With the chats gone the friend can't be found among them, and that must not turn them into a
  // stranger with a request.
  expect(requests.requestIds.size).toBe(0);
  await storeBoot.initStore();
  await a.clock.settle();
  expect(b.app.conversations.byId(atB.contact.id)?.messages).toMatchObject([{ text: "hi" }]);
});

test("whoever can't be told from others yet is heard later, without a new connection", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { conversations, relay } = b.app;
  const { fetchBundle } = relay;
  // Without the bundle the sender can't be checked, so each try has to end without a result until
  // the real method is put back.
  Object.assign(relay, { fetchBundle: () => Promise.reject(new Error("no answer")) });
  await a.app.contacts.addContact("", "", idOf(b));
  const chat = a.app.conversations.byAccount(idOf(b));
  // The first envelope begins the session, and what it holds isn't a message.
  if (chat) await a.app.outgoing.sendMessage(chat, "hello");
  // What couldn't be dealt with is looked at again every five minutes, so the tries at about 5 and
  // 10 minutes fail in this time. The next, at about 15, falls within the five minutes that are
  // skipped after the real method is back.
  await a.clock.skip(minutes(11));
  expect(conversations.byAccount(idOf(a))).toBeUndefined();
  Object.assign(relay, { fetchBundle });
  await a.clock.skip(minutes(5));
  expect(conversations.byAccount(idOf(a))?.messages).toMatchObject([{ text: "hello" }]);
});

test("what can't be opened yet is tried again at once when a new connection has brought it meanwhile", async () => {
  const { a, b, atB } = await friends();
  const { incoming, sessions } = b.app;
  const payload = { id: "1", from: idOf(a), ciphertext: await write(a, b, "hello") };
  const { ratchetDecrypt } = sessions;
  // Works once: it restores the real method before handing the same payload in again, since that
  // call could otherwise end up here too and never finish. The outer call then hears that it is
  // too early, although the means to open the envelope are there by now.
  sessions.ratchetDecrypt = async () => {
    sessions.ratchetDecrypt = ratchetDecrypt;
    await incoming.handleIncoming(payload);
    return { why: "later" };
  };
  await incoming.handleIncoming(payload);
  expect(atB.messages).toMatchObject([{ text: "hello" }]);
});

test("what was opened without a connection isn't opened again when the relay brings it again", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  const [opened, done]: [string[], string[]] = [[], []];
  // Notes what it is asked to open. Since the ciphertext of each payload is its own id, the list
  // can be compared with `ids` directly.
  app.sessions.ratchetDecrypt = async (_, envelope) => {
    opened.push(envelope);
    return { body: bodyBytes({}) };
  };
  if (app.relayChannel) app.relayChannel.ack = (id) => done.push(id);
  const ids = Array.from({ length: 1000 }, (_, index) => String(index));
  const bring = async () => {
    for (const id of ids) await app.incoming.handleIncoming({ id, from: "peer", ciphertext: id });
  };
  relay.test.close(app.relayAccountId ?? "");
  await clock.settle();
  await bring();
  // Everything has been opened, but without a connection the relay can't be told.
  expect(done).toEqual([]);
  await clock.skip(minutes(1));
  await bring();
  // In the end each id is in both lists exactly once: the second round opened nothing again, and
  // the relay was told of all 1000.
  expect([opened, done]).toEqual([ids, ids]);
});

test("what the relay wasn't told of before the end is known after the next start", async () => {
  const { a, b, atA, atB } = await friends();
  // The relay never hears that anything is settled, so it brings both envelopes again after the
  // start.
  if (b.app.relayChannel) b.app.relayChannel.ack = () => {};
  for (const text of ["1", "2"]) {
    await a.app.outgoing.sendMessage(atA, text);
    await a.clock.settle();
    // The second one can't be placed any more.
    b.app.conversations.add = () => Promise.reject(new Error("not now"));
  }
  await b.restart();
  expect(b.app.conversations.byId(atB.contact.id)?.messages).toMatchObject([{ text: "1" }, { text: "2" }]);
  expect(b.log.join("\n")).not.toContain("decrypt_fail");
});

test("what was opened and not placed is placed at the next start, or given up after three tries", async () => {
  const { a, b, atB } = await friends();
  const from = a.app.relayAccountId ?? "";
  const letter = (text: string) => ({ from, text: JSON.stringify({ mid: text, text }) });
  // Written to the store directly, as if the program had ended between opening these letters and
  // placing them.
  for (const relayId of ["w1", "w2"])
    await b.app.messageStore.keepLetter({ relayId, letter: writeLetter(letter(relayId)) });
  await b.restart();
  const { conversations, messageStore } = b.app;
  expect(conversations.byId(atB.contact.id)?.messages).toMatchObject([{ text: "w1" }, { text: "w2" }]);

  conversations.add = () => Promise.reject(new Error("never"));
  const letters = new Letters(b.app);
  const left: number[] = [];
  // The number says how many tries came before. With 0 and 1 the failed letter stays in the store;
  // with 2 the third try has failed and it is removed, which gives 1, 1, 0.
  for (const tries of [0, 1, 2]) {
    await letters.place("3", letter("w3"), tries);
    letters.settlePlaced();
    await b.clock.settle();
    left.push((await messageStore.loadLetters()).length);
  }
  expect(left).toEqual([1, 1, 0]);
});

test("the relay may forget an envelope that is settled, and one that can't be opened once it came twice", async () => {
  const [{ app }] = await phones(1, { registered: true });
  await app.blocks.setBlocked("blocked", true);
  const done: string[] = [];
  if (app.relayChannel) app.relayChannel.ack = (id) => done.push(id);
  const garbage = btoa('{"t":"msg","sdev":"d1"}');
  // The flag says whether the relay may forget the envelope after its first coming. Where it is
  // false, the envelope has to come a second time, in case it could be opened by then.
  const cases: [payload: Json, first: boolean][] = [
    [{ from: "blocked", ciphertext: garbage }, true],
    [{ from: "victim|d1", ciphertext: garbage }, true],
    [{ from: "gk:o:group", ciphertext: garbage }, true],
    [{ from: "peer", ciphertext: btoa('{"t":"msg","sdev":"../x"}') }, true],
    [{ from: "peer", ciphertext: "?" }, false],
    [{ ciphertext: "ss3.AAAA" }, false],
  ];
  for (const [index, [payload, first]] of cases.entries()) {
    const id = String(index);
    await app.incoming.handleIncoming({ ...payload, id });
    // The id is compared along with the answer, so that a failure names its case.
    expect([id, done.includes(id)]).toEqual([id, first]);
    await app.incoming.handleIncoming({ ...payload, id });
    expect(done).toContain(id);
  }

  // Their first envelope may still be on its way. Anybody can send many of them.
  const early = Array.from({ length: 300 }, (_, index) => `early ${index}`);
  // The check comes before each round, so the envelopes are still unsettled after two comings, and
  // the third settles them. With 300 of them, the count of tries must not be lost because many
  // wait at once.
  for (let time = 0; time < 3; time++) {
    expect(done).not.toContain("early 0");
    for (const id of early) await app.incoming.handleIncoming({ id, from: "peer", ciphertext: garbage });
  }
  expect(done).toEqual(expect.arrayContaining(early));
});

test("what never opens doesn't come again after the next start", async () => {
  const [a, eve] = await phones(2, { registered: true });
  // Sealed envelopes can name anybody as their sender.
  eve.app.relayAccountId = "nobody";
  post(eve, a, btoa('{"t":"msg"}'));
  eve.app.relayChannel?.sendGroup(
    { to: [idOf(a)], ciphertext: "ss3.AAAA", type: "seal", wake: "none" },
    { until: 0 },
  );
  await a.clock.settle();
  // Asks the relay itself what it still holds for this device, since that is what would come
  // again.
  const waiting = () => a.relay.envelopes.waiting(idOf(a), a.app.devices.deviceId ?? "", 0, 10).length;
  expect(waiting()).toBe(2);
  // A stranger's repair comes first.
  await a.clock.skip(minutes(40));
  expect(waiting()).toBe(0);
});

test("what came before the first envelope of its session isn't given up while that waits for room on the disk", async () => {
  const { a, b } = await friends();
  const first = await write(b, a, "one");
  const second = await write(b, a, "two");
  // The second letter is sent first. It depends on a session that only the other one begins, so it
  // has to wait through these minutes.
  const send = async (envelope: string) => {
    post(b, a, envelope);
    await a.clock.skip(minutes(4));
  };
  await send(second);
  // Their repair has brought certified sessions.
  a.app.rows.certifiedOnly.delete(idOf(b));
  // The change has to be on the disk before that is filled, or the start after the kill would not
  // know of it.
  await a.app.rows.saved();
  a.disk.fill();
  await send(first);
  await a.kill();
  a.disk.free();
  await a.start();
  // Both are there and in the order of writing, although they were sent the other way round and
  // the program ended while the first had no room.
  expect(await storedAt(a, b)).toMatchObject([{ text: "one" }, { text: "two" }]);
});

test("what arrives while the disk is full waits, the user is told, and nothing of its sender overtakes it", async () => {
  const { a, b, atA } = await friends();
  // Sent while there is still room, so that the session has begun and the full disk meets only the
  // second message.
  await say(a, b, "hello");
  b.disk.fill();
  const message = await say(a, b, "helo again");
  await b.clock.skip(minutes(1));
  expect(b.app.diskRoom.isFull).toBe(true);
  b.disk.free();
  // There is room again, but the text may still be waiting for its next try. A reaction that was
  // heard before it would find no message to belong to.
  await a.app.messages.react(atA, message, "👍");
  await a.clock.skip(seconds(15));
  expect(b.app.diskRoom.isFull).toBe(false);
  expect(await storedAt(b, a)).toMatchObject([{ text: "hello" }, { text: "helo again", reaction: "👍" }]);
});

test("an edit doesn't overtake its text when the program ends while that waits for room on the disk", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "hello");
  b.disk.fill();
  await a.app.messages.editMessage(atA, await say(a, b, "at five"), "at six");
  await a.clock.settle();
  // Room is made just before the restart, with no time for another try in between, so text and
  // edit both have to be brought in by the new start.
  b.disk.free();
  await b.restart();
  await a.clock.skip(minutes(1));
  // The new text shows that the edit was applied after its message: had it been lost or overtaken
  // by the text, "at five" would stand here.
  expect(await storedAt(b, a)).toMatchObject([{ text: "hello" }, { text: "at six" }]);
});
