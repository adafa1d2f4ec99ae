/*
 * Runs registered phones against one another and checks when somebody who writes has to ask first,
 * and how answers, blocks, invites and further devices of the user change that. The roles differ:
 * `a` is often the one who writes to `b`, but in some tests `b` is the stranger or the guest.
 * Between the steps the tests skip time on the phones' clocks, so that messages and timers get
 * their turn before anything is checked.
 */
import { expect, test } from "vitest";
import { fromBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { sessionAddress } from "#features/messaging/sessions/session-address.ts";
import type { Conversation } from "#records/conversation.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { parseInvite } from "../invites/invite-link.ts";

/**
 * Throws where there is no chat, so that a test fails here and not at some later use of it. It
 * looks the chat up anew each time, since a deleted chat may have been followed by another with
 * the same account.
 */
function chatOf({ app }: Phone, other: Phone): Conversation {
  const chat = app.conversations.byAccount(other.app.relayAccountId ?? "");
  if (!chat) throw new Error("no chat");
  return chat;
}

/**
 * The sender must have a chat with the receiver already, from `addContact`, an invite or an
 * earlier message. The ten seconds leave time for the delivery.
 */
async function write(from: Phone, to: Phone, text: string): Promise<void> {
  await from.app.outgoing.sendMessage(chatOf(from, to), text);
  await from.clock.skip(seconds(10));
}

test("a stranger whose request is deleted may ask again, and one who is turned away isn't heard any more", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { blocks, conversations, requests } = b.app;
  const { relayAccountId: stranger = "" } = a.app;
  await a.app.contacts.addContact("", "", b.app.relayAccountId);
  // Both ways end in `deleteConversation`, and the request goes with the chat through
  // `chatDeleted`; `deleteRequest` itself only adds a log line. The second way shows that no mark
  // stays behind when a chat is deleted without going through the requests.
  for (const remove of [
    (chat: Conversation) => requests.deleteRequest(chat),
    (chat: Conversation) => conversations.deleteConversation(chat),
  ]) {
    await write(a, b, "hello?");
    // Their session went with the chat, and a stranger waits for another one.
    await a.clock.skip(minutes(31));
    expect(requests.isRequest(stranger)).toBe(true);
    await remove(chatOf(b, a));
    expect([conversations.byAccount(stranger), requests.isRequest(stranger)]).toEqual([undefined, false]);
  }
  await a.clock.jump(hours(24));
  await write(a, b, "please");
  await a.clock.skip(minutes(31));
  await requests.blockRequest(chatOf(b, a));
  await write(a, b, "why?");
  // Blocking keeps the chat, so it can still be looked up. It holds "please" alone: both chats
  // with "hello?" were deleted, and "why?" came after the block.
  expect(chatOf(b, a).messages.map(({ text }) => text)).toEqual(["please"]);
  expect([blocks.isBlocked(stranger), requests.isRequest(stranger)]).toEqual([true, false]);
});

test("a stranger who is blocked on one device and unblocked on another needn't ask again on either", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.contacts.addContact("", "", b.app.relayAccountId);
  await write(a, b, "hello?");
  await b.app.requests.blockRequest(chatOf(b, a));
  await a.clock.skip(minutes(1));
  const { relayAccountId: stranger = "" } = a.app;
  expect(tablet.app.blocks.isBlocked(stranger)).toBe(true);
  // Nothing is called on the tablet's requests, so its request can only have gone by what `b`
  // passed on. `blockRequest` noted the account as answered, and without that, lifting the block
  // could bring the request back.
  await tablet.app.blocks.setBlocked(stranger, false);
  await a.clock.skip(minutes(1));
  for (const { app } of [b, tablet])
    expect([app.blocks.isBlocked(stranger), app.requests.isRequest(stranger)]).toEqual([false, false]);
});

test("a stranger whose envelopes don't open is answered, and doesn't learn who the user is", async () => {
  const [a, b] = await phones(2, { registered: true });
  const account = a.app.relayAccountId ?? "";
  const from = b.app.relayAccountId ?? "";
  // Here `b` is the stranger and `a` the user, whose status must not reach `b` in any of the
  // answers.
  await a.app.handles.setMyStatus("at sea");
  const { peerDevices, peerKeys, sessions } = b.app;
  await peerDevices.ensurePeerDeviceBundles(account);
  const [[device = "", spk = ""] = []] = peerDevices.peerDeviceSpk.get(account) ?? [];
  const keys = [fromBase64(peerKeys.peerIdKeys.get(account) ?? ""), fromBase64(spk)] as const;
  const body = utf8("{}");
  // The same body is encrypted once for the account, and once for a single device with its keys
  // handed over.
  const ways = [
    () => sessions.ratchetEncrypt(account, body),
    () => sessions.ratchetEncryptToDevice(account, device, ...keys, body),
  ];
  for (const [day, encrypt] of ways.entries()) {
    // Without its session, `b` has to begin a new one in each round.
    await sessions.forget(sessionAddress(account, device));
    for (let count = 0; count < 3; count++) {
      // The envelope that begins the session never arrives.
      await encrypt();
      // The ids run from "0 0" to "1 2", so none of the six envelopes passes for a repeat of
      // another.
      await a.app.incoming.handleIncoming({
        id: `${day} ${count}`,
        from,
        ciphertext: (await encrypt()) ?? "",
      });
      await a.clock.skip(seconds(30));
    }
    await a.clock.skip(minutes(31));
    await a.clock.jump(hours(24));
  }
  // The log is searched after both rounds, so this doesn't tell which way of encrypting brought
  // which answer.
  for (const answer of ["legacy_reinit", "rekey_sent", "sealed_out"]) expect(a.log.join()).toContain(answer);
  const { handles } = b.app;
  expect([handles.peerHandles.get(account), handles.statusOf(account)]).toEqual([undefined, undefined]);
  expect(a.app.contacts.hasContact(from)).toBe(false);
});

test("the code of an invite is shown until its giver has answered, and holds for a week", async () => {
  const [a, b] = await phones(2, { registered: true });
  const invite = b.app.invites.myInvite();
  if (!invite) throw new Error("no invite");
  await a.app.contacts.addContactFromInvite(invite);
  await a.restart();
  // Taken only after the restart, so the code has to come from what was stored.
  const { invites } = a.app;
  expect(invites.preAuthWire(invite.accountId)).toEqual({ pa: invite.preAuth });
  await write(a, b, "hello");
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(false);
  await write(b, a, "welcome");
  // The answer from `b` ends it: from here on, no code is given for that account.
  expect(invites.preAuthWire(invite.accountId)).toEqual({});

  expect(b.app.invites.myInvite()).toEqual(invite);
  await b.clock.jump(hours(7 * 24));
  expect(b.app.invites.vouches(invite.preAuth ?? "")).toBe(false);
  expect(b.app.invites.myInvite()?.preAuth).not.toBe(invite.preAuth);
});

test("an invited friend is none who has to ask on any device, nor on one that was off when their code ended", async () => {
  const [a, b] = await phones(2, { registered: true });
  const other = await a.another();
  await a.clock.skip(minutes(1));
  const invite = parseInvite(a.app.invites.myInviteUri() ?? "");
  if (!invite) throw new Error("no invite");
  await a.clock.skip(minutes(1));
  await b.app.contacts.addContactFromInvite(invite);
  const toA = chatOf(b, a);
  // Only `other` is there to receive the message while the code still holds.
  await a.stop();
  await b.app.outgoing.sendMessage(toA, "here I am");
  const asks = ({ app }: Phone) => app.requests.isRequest(b.app.relayAccountId);
  await b.clock.skip(minutes(1));
  expect([chatOf(other, b).messages.at(-1)?.text, asks(other)]).toEqual(["here I am", false]);
  // Eight days are one more than the code lasts, so `a` first meets the message when its own code
  // has ended.
  await b.clock.jump(hours(24 * 8));
  await a.start();
  await a.clock.skip(minutes(1));
  expect([chatOf(a, b).messages.at(-1)?.text, asks(a)]).toEqual(["here I am", false]);
});

test.each([-30, 400])("an invite counts for a week also where the clock is %i days off", async (days) => {
  const [a, b] = await phones(2, { registered: true });
  // The lead is given in hours: -30 days make -720, and 400 days make 9600.
  b.clockLead = hours(days * 24);
  await b.app.relay.health();
  const invite = b.app.invites.myInvite();
  if (!invite) throw new Error("no invite");
  await a.app.contacts.addContactFromInvite(invite);
  await write(a, b, "hello");
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(false);
  await a.clock.jump(hours(8 * 24));
  // Judged by what the relay told the connection, since the clock of `b` is wrong by far more than
  // a week.
  expect(b.app.invites.vouches(invite.preAuth ?? "", b.app.connection.toldByRelay)).toBe(false);
});

test("a stranger's words don't wait until another device of the user has got what it missed", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await b.app.avatars.setMyAvatar(png(2, 2));
  await a.clock.skip(minutes(1));
  await tablet.stop();
  await a.clock.jump(hours(24 * 35));
  b.relay.test.holdRequests("/api/blobs");
  await tablet.start();
  await a.clock.skip(seconds(15));
  // Makes sure that the held requests really keep `b` behind; otherwise the message would prove
  // nothing by arriving.
  expect(b.app.incoming.isBehind).toBe(true);
  await a.app.contacts.addContact("", "", b.app.relayAccountId);
  await write(a, b, "hello?");
  expect(chatOf(b, a).messages.map(({ text }) => text)).toEqual(["hello?"]);
});

test("a timer for a stranger's chat lets them in on no device of the user, also where that chat isn't", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.contacts.addContact("", "", b.app.relayAccountId);
  await write(a, b, "hello?");
  await tablet.app.requests.deleteRequest(chatOf(tablet, a));
  // No time is skipped after the tablet's deletion, so `b` still has its chat and sets the timer
  // there.
  await b.app.disappearing.setDisappearing(chatOf(b, a), 3600);
  await a.clock.skip(minutes(1));
  const { relayAccountId: stranger = "" } = a.app;
  // On the tablet the request is gone with its chat, and yet the stranger isn't admitted: having
  // no request isn't the same as being let in.
  for (const { app } of [b, tablet]) expect(app.gate.admits(stranger)).toBe(false);
  await write(a, b, "still there?");
  const { conversations, disappearing, requests } = tablet.app;
  const { contact } = chatOf(tablet, a);
  // The timer came while the tablet had no such chat, and it holds for the one that the new
  // message begins, which is a request again.
  expect([requests.isRequest(stranger), disappearing.disappearForId(contact.id)]).toEqual([true, 3600]);
  expect(conversations.byAccount(stranger)?.messages.map(({ text }) => text)).toEqual(["still there?"]);
});
