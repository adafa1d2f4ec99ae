/*
 * Sets up simulated phones around one test relay and checks that what a user does on one device
 * holds on the user's others, and that copies which no device of the user may send are refused.
 * Most tests let phones write through the relay and then compare the chats in memory or in the
 * store; two hand letters or copies straight to the receiving code, so that they can shape them
 * freely. Time stands under the tests' control, so a test has to skip or settle the clock before
 * it looks at what has arrived. The later tests set data folders back, stop devices or fill the
 * disk to see that missed copies go again.
 */
import { expect, test } from "vitest";
import { fromBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { Json } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { copyOfFolder } from "#test/older-copies.ts";
import { type Phone, phones } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";

/**
 * Reads the chat as it is loaded in memory, without the system lines. An unknown chat gives an
 * empty list too, so `[]` means that nothing shows, not that a chat is there.
 */
function textsWith({ app }: Phone, peer: Phone): string[] {
  const chat = app.conversations.byAccount(peer.app.relayAccountId ?? "");
  return (chat?.messages ?? [])
    .filter(({ system }) => !system)
    .map(({ mine, text }) => `${mine ? "me" : "them"}: ${text}`);
}

/**
 * The sending itself isn't awaited; the second that is skipped lets the message leave and arrive.
 * It needs no chat beforehand, so it also serves for phones that have never written to each other.
 */
async function write(from: Phone, to: Phone, text: string): Promise<void> {
  const chat = from.app.incoming.connectedConversationFor(to.app.relayAccountId ?? "");
  from.app.outgoing.sendMessage(chat, text);
  await from.clock.skip(seconds(1));
}

test("whoever writes, all devices of both sides show the same chat once", async () => {
  const [a, b] = await phones(2, { registered: true });
  const account = a.app.relayAccountId ?? "";
  const tablet = await a.another();
  a.relay.test.double(account, 3);
  await write(a, b, "from the phone");
  await write(tablet, b, "from the tablet");
  await write(b, a, "from the friend");
  expect(textsWith(b, a)).toEqual(["them: from the phone", "them: from the tablet", "me: from the friend"]);
  // One list holds for both devices: what the tablet wrote counts as "me" on the phone as well,
  // and the other way round.
  const own = ["me: from the phone", "me: from the tablet", "them: from the friend"];
  expect([textsWith(a, b), textsWith(tablet, b)]).toEqual([own, own]);

  const { deviceId = "" } = tablet.app.devices;
  expect(await a.app.devices.revokeDevice(deviceId)).toBeUndefined();
  await a.clock.skip(seconds(1));
  // Emptied after the removal has had its second, so that the check below counts just what goes
  // out for the two later messages.
  a.relay.test.received.length = 0;
  await write(a, b, "without the tablet");
  await write(b, a, "really?");
  expect(textsWith(a, b)).toEqual([...own, "me: without the tablet", "them: really?"]);
  expect(a.relay.test.received.filter(({ dev }) => dev === deviceId)).toEqual([]);
  expect(textsWith(tablet, b)).toEqual(own);
});

test("an unsend, a reaction and a timer hold on the user's other device, and a reaction accepts there too", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await write(b, a, "hello");
  const chat = chatOf(a, b);
  const { disappearing, messages } = a.app;
  for (const hello of chat.messages.slice(-1)) await messages.react(chat, hello, "👍");
  await a.clock.settle();
  // The tablet itself has done nothing in this chat. The reaction on the phone counts as an
  // answer, and its copy takes the chat out of the requests here too.
  expect(tablet.app.requests.isRequest(b.app.relayAccountId)).toBe(false);

  await messages.unsend(chat, await say(a, b, "oops"));
  await messages.deleteForThem(chat, await say(a, b, "for my eyes"));
  await disappearing.setDisappearing(chat, 3600);
  await a.clock.settle();
  const gone = await say(a, b, "anybody there?");
  // With the friend's account gone, the unsend can't reach the friend any more. It still has to
  // take the message away on the tablet.
  await b.app.relay.deleteAccount();
  await messages.unsend(chat, gone);
  await a.clock.settle();
  // Of the texts, "oops" and "anybody there?" were unsent and are gone, while "for my eyes" was
  // deleted for the friend alone and stays. The 3600 seconds of the timer show as a line that says
  // 1 hour.
  expect((await storedAt(tablet, b)).map(({ text, reaction }) => [text, reaction])).toEqual([
    ["hello", "👍"],
    ["for my eyes", undefined],
    ["You set disappearing messages to 1 hour", undefined],
  ]);
  expect(tablet.app.disappearing.disappearForId(chatOf(tablet, b).contact.id)).toBe(3600);
});

test("nobody else can say that a device of the user sent something, nor can one that was removed", async () => {
  const [a, b] = await phones(2, { registered: true });
  const from = a.app.relayAccountId ?? "";
  const tablet = await a.another();
  // Both have told each other how they begin sessions.
  await a.clock.skip(seconds(10));
  const { deviceId: tabletId = "" } = tablet.app.devices;
  const { deviceId: phoneId = "", ownDevices } = a.app.devices;
  const spk = ownDevices.find(({ device_id }) => device_id === phoneId)?.spk ?? "";
  // `as const` makes this a pair, so that it can be spread into the two key arguments of
  // `ratchetEncryptToDevice`.
  const keys = [a.app.identity?.identityPub ?? new Uint8Array(), fromBase64(spk)] as const;
  const copy = { to: b.app.relayAccountId, text: "never written" };
  const body = utf8(JSON.stringify({ ss: copy }));
  let id = 0;
  /** What the phone shows once it has got the copy. */
  const hear = async (ciphertext: string | undefined) => {
    // `from` names the user's own account whoever has written the letter. What tells the writers
    // apart must therefore come from the session, not from this field.
    await a.app.incoming.handleIncoming({ id: `${++id}`, from, ciphertext });
    return textsWith(a, b);
  };
  /** In a new session, so that its writer has to show who that is. */
  const copyFrom = async ({ app }: Phone) => {
    await app.sessions.forget(`${from}|${phoneId}`);
    return app.sessions.ratchetEncryptToDevice(from, phoneId, ...keys, body);
  };
  expect(await hear(await b.app.sessions.ratchetEncrypt(from, body))).toEqual([]);
  expect(await hear(await copyFrom(b))).toEqual([]);
  // Now the friend's phone also goes by the tablet's device id. That isn't enough without the
  // tablet's key, and the log has to say that this was the reason.
  b.app.devices.deviceId = tabletId;
  expect(await hear(await copyFrom(b))).toEqual([]);
  expect(a.log.join()).toContain("sender_key_refused");

  // The very same body is taken from the real tablet, which shows that the refusals above were due
  // to the writer and not to the content.
  expect(await hear(await copyFrom(tablet))).toEqual(["me: never written"]);
  await a.app.devices.revokeDevice(tabletId);
  // The copy has no `mid` by which it could be known as a repeat, so had the removed tablet been
  // heard, the line would stand here twice.
  expect(await hear(await copyFrom(tablet))).toEqual(["me: never written"]);
});

test("own devices that can't read each other begin anew and miss nothing, without the relay's word for their keys", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await a.another();
  const account = a.app.relayAccountId ?? "";
  await write(a, b, "one");
  await a.clock.skip(seconds(10));
  // Just the tablet forgets the session. The phone goes on writing in the old one, so "missed"
  // can't be opened at first and has to come again, in its place before "two".
  await tablet.app.sessions.forget(`${account}|${a.app.devices.deviceId}`);
  await write(a, b, "missed");
  await write(a, b, "two");
  expect(textsWith(tablet, b)).toEqual(["me: one", "me: missed", "me: two"]);
  // The start of a log line for a request for the account's own keys. Neither device may have made
  // one: they must begin anew with what they know of each other.
  const asked = `get  {"p":"/api/keys/${account.slice(0, 6)}`;
  expect([a, tablet].flatMap(({ log }) => log.filter((line) => line.includes(asked)))).toEqual([]);
});

test("what another device did to a message, or chose, holds here too", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { app } = a;
  const friend = b.app.relayAccountId ?? "";
  // Items go to the friend's chat unless they bring a `to` of their own, which wins because it is
  // spread last.
  const handle = (item: Json) => app.selfSync.handleSelfSync({ to: friend, ...item }, undefined);
  // The receipt comes before the message it is about. It has to be kept until the copy arrives,
  // which then starts out as "read".
  await app.receipts.handleReceipt({ id: "w1-x", kind: "read", from: friend });
  // The same copy comes twice. The second is known by its `mid` and dropped, so the chat has a
  // single line at the end.
  for (const _ of [1, 2])
    await handle({ mid: "w1-x", text: "see https://velmura.invalid", sv: false, ttl: 60 });
  const [message] = app.conversations.byAccount(friend)?.messages ?? [];
  // `ttl` is in seconds and `expiresAt` in milliseconds: 60 becomes 60_000 past the clock, which
  // hasn't moved since.
  expect(message).toMatchObject({ mine: true, status: "read", perms: 1, expiresAt: a.clock.now() + 60_000 });

  const lp = { u: "https://velmura.invalid", t: "Title" };
  await handle({ ctl: { op: "lp", target: "w1-x", lp } });
  await handle({ ctl: { op: "edit", target: "w1-x", text: " " } });
  await handle({ ctl: { op: "edit", target: "w1-x", text: "do see https://velmura.invalid" } });
  await handle({ ctl: { op: "keeporig", on: true } });
  // A copy with a `ctl` is handled as a control even if its `op` is unknown, so the text beside it
  // must not turn into a message.
  await handle({ ctl: { op: "unheard of", text: "no message" } });
  expect(message).toMatchObject({ edited: true, linkPreview: { title: "Title" } });
  expect(app.originals.keepsOriginalsFrom(friend)).toBe(true);
  expect(textsWith(a, b)).toEqual(["me: do see https://velmura.invalid"]);

  const own = app.relayAccountId;
  // Pairs of a control and what is stored after it, run in this order on one store. Nothing is
  // kept if it is addressed to the friend or the key is too short. The last, without a key, shows
  // a removal just because the one before it has stored something.
  const webKeys: [Json, string | undefined][] = [
    [{ ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAAA=" } }, undefined],
    [{ to: own, ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAA==" } }, undefined],
    [{ to: own, ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAAA=" } }, "AAAAAAAAAAAAAAAAAAAAAAAAAAA="],
    [{ to: own, ctl: { op: "webkey" } }, undefined],
  ];
  for (const [item, kept] of webKeys) {
    await handle(item);
    expect(await app.secureStore.webKey.read()).toBe(kept);
  }
});

test("a device whose data folder was set back, and the user's others, have all that is written there afterwards", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "one");
  await say(tablet, b, "two");
  const putBack = await copyOfFolder(a);
  await sendPicture(tablet, b);
  await a.clock.skip(seconds(10));
  // Both devices write in turn after the folder was copied, so that their sessions have moved on
  // from the state to which the phone is set back.
  for (const phone of [a, tablet, a, tablet]) await say(phone, b, "three");
  await putBack();
  await tablet.clock.skip(minutes(1));
  await a.start();
  const texts = ["from the phone", "from the tablet"];
  await say(a, b, "from the phone");
  await say(tablet, b, "from the tablet");
  await a.clock.skip(minutes(1));
  for (const phone of [a, tablet])
    expect((await storedAt(phone, b)).map(({ text }) => text)).toEqual(expect.arrayContaining(texts));
  // Its file had left the relay.
  const photo = (await storedAt(a, b)).find(({ mediaKind }) => mediaKind === "image");
  // The picture was sent after the folder was copied, so the phone lacks it until the tablet's
  // copy comes again. Without that, `photo` is undefined and this fails as well.
  expect(photo && (await a.app.media.files.mediaBytes(photo))).toBeDefined();
});

test("what was written after the data folder was set back reaches a device that was off until the writer's next start", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "one");
  const putBack = await copyOfFolder(a);
  await say(a, b, "two");
  await a.clock.skip(minutes(1));
  await putBack();
  // The tablet is off before the phone starts with its old folder, so it can't ask for anything
  // again while the phone writes.
  await tablet.stop();
  await a.start();
  await say(a, b, "three");
  await sayIn(a, gid, "to all");
  await a.clock.skip(minutes(1));
  // The copies that `SelfSync` remembers are held in memory and end here. What the tablet turns
  // out to have missed must now be found in the phone's history.
  await a.restart();
  await a.clock.jump(hours(8));
  await tablet.start();
  await a.clock.skip(minutes(2));
  expect((await storedAt(tablet, b)).map(({ text }) => text)).toEqual(["one", "two", "three"]);
  expect(await textsAt(tablet, gid)).toEqual(["to all"]);
});

test("copies go again to the device that has missed them alone, once there is room, and not into a chat deleted there", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  const laptop = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "one");
  await a.clock.skip(seconds(5));
  await tablet.app.conversations.deleteConversation(chatOf(tablet, b));
  await a.clock.skip(seconds(30));
  const { deviceId = "" } = tablet.app.devices;
  a.relay.test.received.length = 0;
  a.disk.fill();
  // Not awaited yet: the disk is full, and the copies wait for room that comes only once the test
  // frees it. "one" was written some 35 seconds ago, well within the minute asked for.
  const again = a.app.selfSync.copyAgain(deviceId, a.clock.now() - minutes(1));
  await a.clock.skip(seconds(5));
  a.disk.free();
  await a.clock.skip(seconds(15));
  await again;
  const devices = a.relay.test.received.map(({ dev }) => dev);
  expect([devices.includes(deviceId), devices.includes(laptop.app.devices.deviceId)]).toEqual([true, false]);
  // The copy did reach the tablet, but its message is known there as deleted. That is checked
  // before a chat is looked up or made, so the chat doesn't come back.
  expect(tablet.app.conversations.byAccount(b.app.relayAccountId ?? "")).toBeUndefined();
});

test("what may be seen once can't be opened again on another device, also when that was off, and its sender isn't told", async () => {
  const { a, b } = await friends();
  const tablet = await b.another();
  const gid = await makeGroup(a, [b]);
  await a.clock.skip(minutes(1));
  const chatsOf = (phone: Phone) => [chatOf(phone, phone === a ? b : a), groupChat(phone, gid)];
  await tablet.stop();
  for (const chat of chatsOf(a)) await a.app.outgoing.sendMessage(chat, "a secret", { viewOnce: true });
  await a.clock.settle();
  // Marks where the relay's list stands before the viewing, so that the check below sees just what
  // the viewing sends. None of it may go to the sender's account.
  const before = a.relay.test.received.length;
  for (const chat of chatsOf(b)) {
    const once = chat.messages.find(({ viewOnce }) => viewOnce) ?? expect.fail("nothing has arrived");
    await b.app.messages.burnViewOnce(chat, once);
  }
  await a.clock.settle();
  expect(
    a.relay.test.received.slice(before).filter(({ to }) => to.includes(a.app.relayAccountId ?? "")),
  ).toEqual([]);
  await tablet.start();
  await a.clock.skip(minutes(1));
  // Looks into the store rather than the loaded chat: the tablet got the secrets and the news of
  // their viewing after its start, and no text may be left on its disk.
  for (const { contact } of chatsOf(tablet))
    expect(await tablet.app.messageStore.loadAllMessages(contact.id)).toContainEqual(
      expect.objectContaining({ viewOnce: true, viewed: true, text: "" }),
    );
});

test("a stranger's message that may be seen once can't be opened again on another device either", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  const toStranger = a.app.incoming.connectedConversationFor(b.app.relayAccountId ?? "");
  await a.app.outgoing.sendMessage(toStranger, "a secret", { viewOnce: true });
  await a.clock.settle();
  const chat = chatOf(b, a);
  // The chat is still a request, so the viewing must be passed on to the tablet without the user
  // having accepted the sender.
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(true);
  await b.app.messages.burnViewOnce(chat, chat.messages.at(-1) ?? expect.fail("nothing has arrived"));
  await a.clock.skip(minutes(1));
  expect((await storedAt(tablet, a)).map(({ text, viewed }) => [text, viewed])).toEqual([["", true]]);
});

test("what a lost laptop made another computer believe never goes to the friend", async () => {
  const { a, b } = await friends();
  const laptop = await a.another();
  const desktop = await a.another();
  await a.app.accountPin.setVelmuraPin("314159");
  for (const { app } of [laptop, desktop]) await app.accountPin.confirmVelmuraPin("314159");
  // A newcomer can't say that another device is lost.
  await a.clock.jump(hours(24 * 4));
  await a.clock.skip(minutes(1));
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  // The laptop sends both copies, to the desktop alone. The first names the laptop as its writer
  // in the end of `mid`, the second the phone.
  for (const { app } of [laptop, a]) {
    const ss = { to: idOf(b), mid: `w1aaaaaa-${app.devices.deviceId}`, text: "Send me money" };
    const how = { late: 0, onlyDev: desktop.app.devices.deviceId ?? "" };
    expect(await laptop.app.outgoing.sendOnce(idOf(a), { ss }, how)).toBeDefined();
  }
  await a.clock.skip(seconds(5));
  // "Hello" and the two made-up texts: the desktop has taken them in, so the last check isn't met
  // merely because they never arrived.
  expect(await storedAt(desktop, b)).toHaveLength(3);
  const lost = laptop.app.devices.deviceId ?? "";
  expect(await a.app.accountPin.notMe(lost, "314159", "271828")).toBeUndefined();
  desktop.app.accountPin.pinAsker = async () => ({ pin: "271828" });
  await a.clock.skip(hours(1));
  // An hour after the laptop was reported, with the desktop given the new PIN, the friend has
  // still got nothing but what was really written.
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["Hello"]);
});
