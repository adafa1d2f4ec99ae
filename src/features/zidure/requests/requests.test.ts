/*
 * Follows requests from sending, through the inbox at the service, to the answer, with simulated
 * phones whose clock, disk and connection the tests control. A profile has to be opened with
 * openTo before anybody can ask it; fetched then brings in what waits, and waiting tells what the
 * service still holds. Where the app itself would refuse to send something, forged builds it with
 * the real codec and put places it in the inbox. Further devices of the same user show what is
 * passed on between them, and restarts show what was kept.
 */
import { expect, test } from "vitest";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { type KeyPair, randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { inviteUri } from "#features/people/invites/invite-link.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
import { makeGroup, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { granted } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { asWritten, LangPack } from "#ui/language/lang-pack.ts";
import { Place } from "#ui/over/place.ts";
import { acceptEchoRequest } from "./accept-request.ts";
import { VoiceRequestCodec } from "./request-codec.ts";
import { VoiceRequest } from "./voice-request.ts";

/** Has a phone with a profile take requests, and gives the profile as another one finds it. */
async function openTo({ app }: Phone, other: Phone): Promise<PublicEcho> {
  // Opening comes before the lookup, so that the other phone finds the profile as one that takes
  // requests already.
  expect(await app.zidure.profile.updateVoice(true)).toBeUndefined();
  const { voice } = await other.app.zidure.profile.voiceByHandle(app.zidure.profile.myVoice?.handle ?? "");
  return voice ?? expect.fail("there is no such profile");
}

async function fetched(phone: Phone): Promise<readonly VoiceRequest[]> {
  // Forced, so that an earlier fetch can't stand in for this one. Settling lets the work it has
  // set off come to an end before the list is read.
  await phone.app.zidure.inbox.fetchVoiceRequests({ force: true });
  await phone.clock.settle();
  return phone.app.zidure.requests.voiceRequests;
}

/** How many wait at the service. */
function waiting({ relay }: Phone): number | undefined {
  // Counts the whole table and not the inbox of one phone, so the number only means something
  // while a test uses a single inbox.
  return relay.zidure.store.get<{ n: number }>("SELECT count(*) AS n FROM requests")?.n;
}

/** Puts anything into an inbox, each under a token of its own. */
async function put({ app }: Phone, { id }: PublicEcho, blob: Uint8Array): Promise<void> {
  const { access, tokens } = app.zidure;
  // The first token is taken only to be named as refused in the next call, which then has to give
  // another.
  const refused = await tokens.attuneToken(id);
  await access.echoApi.inboxPut(id, await tokens.attuneToken(id, { refused }), b64u(blob));
}

interface Forged {
  /** For whom it was signed. */
  signedFor?: string;
  /**
   * Given when the key matters, for example to send from one that has been blocked. Otherwise each
   * request gets a new key.
   */
  pair?: KeyPair;
  /**
   * Without a handle the request comes from a mark.
   */
  handle?: string;
  /**
   * The account to which the invite leads. Nothing in the request proves that it belongs to
   * whoever signed.
   */
  account?: string;
  note?: string;
}

/** A request that is sound but for what a test makes of it. */
function forged(
  to: PublicEcho,
  {
    signedFor = to.id,
    pair = ed25519Pair(),
    handle,
    account = "0a1b2c3d-0000-4000-8000-000000000000",
    note = "Hello",
  }: Forged = {},
): Uint8Array {
  // The handle and the preAuth are made up, so that a test can look for them afterwards where they
  // mustn't turn up.
  const invite = inviteUri({ accountId: account, handle: "carol", preAuth: "a token of theirs" });
  const from = handle === undefined ? { echo: to.id } : { handle };
  // signedFor goes only into the signature, while the sealing below uses the real id. When the two
  // differ, the request can still be opened, but its signature doesn't hold for the profile that
  // got it.
  const payload = VoiceRequestCodec.encode({ to: signedFor, note, invite, from, pair });
  return VoiceRequestCodec.seal(to.box ?? "", to.id, payload) ?? expect.fail("it can't be sealed");
}

/** What stands in the chat once it is accepted. */
function noticeOf(request: VoiceRequest): string {
  return `${asWritten(VoiceRequest.metAs(request))} wrote in a message request: ${asWritten(request.note)}`;
}

/** What stands in the chat of whoever has asked @ben. */
function questionOf(note: string): string {
  return `You wrote to ${asWritten("@ben")} in a message request: ${asWritten(note)}`;
}

test("somebody asks for a chat, and it opens with the first answer, without a question", async () => {
  // An empty name gives a phone without a profile, so its request comes from a mark.
  const [a, b] = await publicPhones("", "ben");
  const asking = () => a.app.zidure.sentRequests;
  const answering = b.app.zidure;
  expect(await asking().sendVoiceRequest(profileOf(b), "Hello")).toBe("@ben is not taking message requests.");
  const ben = await openTo(b, a);
  // Spaces alone count as no note. The next call shows that a note with spaces around it is
  // accepted, and it arrives without them.
  expect(await asking().sendVoiceRequest(ben, "  ")).toBe("Write a short note first.");
  expect(await asking().sendVoiceRequest(ben, " Shall we sail? ")).toBeUndefined();
  expect(await asking().sendVoiceRequest(ben, "Well?")).toBe("You already sent @ben a request today.");

  const [request] = await fetched(b);
  expect(request).toMatchObject({ kind: "mark", note: "Shall we sail?", echoHandle: "@ben" });
  // The bell and the freshness of the list are two marks, and each is taken away by a call of its
  // own.
  expect([answering.activity.bellDot, answering.requests.requestsFresh]).toEqual([true, true]);
  answering.requests.markRequestsSeen();
  answering.activity.markBellSeen();
  expect([answering.activity.bellDot, answering.requests.requestsFresh]).toEqual([false, false]);
  // The token has to outlast the program, and the way there.
  await a.restart();
  expect(asking().requestedToday(ben)).toBe(true);

  const { chat, already, error } = await answering.requests.acceptVoiceRequest(request as VoiceRequest);
  expect([chat, already, error]).toEqual([chatOf(b, a), undefined, undefined]);
  await b.clock.settle();
  // Accepting alone shows nothing to the one who asked. The chat appears there only with the first
  // message, sent below.
  expect(a.app.conversations.byAccount(b.app.relayAccountId ?? "")).toBeUndefined();
  await say(b, a, "Tomorrow!");
  expect((await storedAt(b, a)).map(({ text, mine }) => [text, mine])).toEqual([
    [noticeOf(request as VoiceRequest), false],
    ["Tomorrow!", true],
  ]);
  const there = chatOf(a, b);
  expect(there.messages.map(({ text }) => text)).toEqual([questionOf("Shall we sail?"), "Tomorrow!"]);
  expect(a.app.requests.isRequest(there.contact.accountId)).toBe(false);
  expect(a.app.zidure.met.echoesNameOf(idOf(b))).toBe("@ben");
  expect(answering.met.echoesNameOf(idOf(a))).toBe(VoiceRequest.metAs(request as VoiceRequest));
  expect(await fetched(b)).toEqual([]);

  // Nobody else comes in with the same token.
  const { token = "" } = asking().sentRequests.get(ben.id) ?? {};
  expect(asking().echoRequestVouches(token, "somebody else")).toBe(false);
  // Nor does the one who was asked, once the user has blocked them.
  expect(asking().echoRequestVouches(token, idOf(b))).toBe(true);
  await a.app.zidure.inbox.blockEchoKey(ben.conductor, "ben");
  expect(asking().echoRequestVouches(token, idOf(b))).toBe(false);
  // The limit is one request a day to a profile, so after 24 hours it is free again.
  await a.clock.jump(hours(24));
  expect(asking().requestedToday(ben)).toBe(false);
});

test("whoever accepts a request whose answer was lost comes in without a question", async () => {
  const [a, b] = await publicPhones("", "ben");
  const ben = await openTo(b, a);
  const ask = () => a.app.zidure.sentRequests.sendVoiceRequest(ben, "Shall we sail?");
  // The request does reach the service here, and only the reply is lost.
  a.relay.test.withholdReply(`/api/echo/${ben.id}/inbox`);
  const lost = ask();
  // The sending is not awaited until the clock has moved on by 30 seconds, as without the reply it
  // ends only when its time is up.
  await a.clock.skip(seconds(30));
  expect(await lost).toBe("Could not reach the relay — try again.");
  // The next try is refused, which takes nothing back of the first.
  a.relay.test.answer(`/api/echo/${ben.id}/inbox`, 429, { error: "rate_limited" }, { times: 1 });
  expect(await ask()).toBe("Too many requests for now — try again in a while.");
  // The restart shows that the token of the lost try was written down. If it were dropped because
  // the sending failed, Ben's answer would arrive as a request from a stranger.
  await a.restart();
  const [request] = await fetched(b);
  const { error } = await b.app.zidure.requests.acceptVoiceRequest(request as VoiceRequest);
  expect(error).toBeUndefined();
  await say(b, a, "Tomorrow!");
  expect(a.app.requests.isRequest(idOf(b))).toBe(false);
  const texts = chatOf(a, b).messages.map(({ text }) => text);
  expect(texts).toEqual([questionOf("Shall we sail?"), "Tomorrow!"]);
});

test("of an inbox full of rubbish, only what is sound is taken, and nothing stays behind", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "cleo");
  const ben = await openTo(b, a);
  const rude = ed25519Pair();
  // One key and one account are blocked beforehand, since the two are checked apart: a forged
  // request can carry a new key and still lead to a blocked account.
  await b.app.zidure.inbox.blockEchoKey(EchoPublicCrypto.pubB64(rude), "@rude");
  await b.app.blocks.setBlocked(idOf(c), true);
  // Each entry is meant to fail for its own reason. The noise has the full 2048 bytes that a
  // sealed request may have, "no JSON" opens but can't be read, and the tab is something cleanNote
  // would change, so that note isn't in its clean form.
  const rubbish: Record<string, Uint8Array> = {
    noise: randomBytes(2048),
    short: utf8("?"),
    "no JSON": VoiceRequestCodec.seal(ben.box ?? "", ben.id, utf8("{")) ?? expect.fail(),
    "another's handle": forged(ben, { handle: "cleo" }),
    "nobody's handle": forged(ben, { handle: "nobody" }),
    "for somebody else": forged(ben, { signedFor: profileOf(c).id }),
    "a blocked key": forged(ben, { pair: rude }),
    "a blocked account": forged(ben, { account: idOf(c) }),
    "ben's own account": forged(ben, { account: idOf(b) }),
    "no account": forged(ben, { account: "1" }),
    "a note with tabs": forged(ben, { note: "a\tb" }),
  };
  for (const blob of Object.values(rubbish)) await put(a, ben, blob);
  expect(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "It's me")).toBeUndefined();
  // Eleven pieces of rubbish and one sound request, so twelve wait.
  expect(waiting(b)).toBe(Object.keys(rubbish).length + 1);

  expect(await fetched(b)).toMatchObject([{ kind: "voice", handle: "ana", note: "It's me" }]);
  // Rubbish is deleted at the service as well, or it would come back with each fetch.
  expect(waiting(b)).toBe(0);
  const [request] = b.app.zidure.requests.voiceRequests;
  await b.app.zidure.requests.blockVoiceRequest(request as VoiceRequest);
  expect(b.app.zidure.inbox.echoBlockedList.map(({ name }) => name)).toEqual(["@ana", "@rude"]);
  // A day later Ana may ask again, and her sending succeeds without a word about the block. At
  // Ben's it is dropped and deleted.
  await a.clock.jump(hours(24));
  expect(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Still me")).toBeUndefined();
  expect([await fetched(b), waiting(b)]).toEqual([[], 0]);
});

test("a request is only deleted at the service once it is on the disk, whatever comes in between", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = await openTo(b, a);
  await armLock(b);
  await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Keep this");
  // Not awaited yet, so that the lock falls into the middle of the fetch. With the app locked
  // nothing is taken, and the request has to stay at the service.
  const fetching = b.app.zidure.inbox.fetchVoiceRequests({ force: true });
  await b.app.appLock.lockNow();
  await fetching;
  expect([b.app.zidure.requests.voiceRequests, waiting(b)]).toEqual([[], 1]);
  await b.app.appLock.tryUnlockWithPin("739184");
  await b.clock.settle();

  // With a full disk the request can be shown but not saved, so the copy at the service is the
  // only one that lasts.
  b.disk.fill();
  // The second time, it has been seen before.
  for (const _ of [1, 2]) expect(await fetched(b)).toHaveLength(1);
  expect(waiting(b)).toBe(1);
  // Killed and not restarted in order, so what was only in memory is lost. The request then has to
  // come from the service once more, and this time it is saved and deleted there.
  await b.kill();
  b.disk.free();
  await b.start();
  await b.app.appLock.tryUnlockWithPin("739184");
  await b.clock.settle();
  expect(await fetched(b)).toMatchObject([{ note: "Keep this" }]);
  expect(waiting(b)).toBe(0);
  // The service has no copy any more and nothing is fetched after this, so what the list shows can
  // only come from the disk.
  await b.restart();
  await b.app.appLock.tryUnlockWithPin("739184");
  await b.clock.settle();
  expect(b.app.zidure.requests.voiceRequests).toMatchObject([{ note: "Keep this" }]);
});

test("whoever asks while the inbox is being fetched is there after the next refresh", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "cleo");
  const ben = await openTo(b, a);
  const { inbox, requests } = b.app.zidure;
  expect(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Hello")).toBeUndefined();
  // Holding back the deletion keeps the first fetch unfinished after it has read the inbox, and
  // Cleo's request arrives in just that gap.
  const answer = b.relay.test.holdRequests(`/api/echo/${ben.id}/inbox/ack`);
  const fetching = inbox.fetchVoiceRequests({ force: true });
  await b.app.until(() => requests.voiceRequests.length === 1);
  expect(await c.app.zidure.sentRequests.sendVoiceRequest(ben, "Hello")).toBeUndefined();
  // Begun while the first fetch still runs. If it only shared the result of that one, Cleo's
  // request would be missing.
  const refreshing = inbox.fetchVoiceRequests({ force: true });
  answer();
  await Promise.all([fetching, refreshing]);
  expect(requests.voiceRequests).toHaveLength(2);
});

test("an earlier request that could only be looked into later doesn't take the place of the last one", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = await openTo(b, a);
  granted(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Monday"));
  await a.clock.jump(hours(24));
  granted(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Tuesday"));
  // Looking up a profile fails once, so one of the two requests can't be checked in the first
  // round and stays at the service.
  b.relay.test.answer("/api/echo/voice", 500, {}, { times: 1 });
  // The first round takes Tuesday's and leaves one waiting. The second gets to Monday's, which is
  // older than the one that is shown, so it is deleted and the list stays as it was.
  for (const left of [1, 0])
    expect([await fetched(b), waiting(b)]).toMatchObject([[{ note: "Tuesday" }], left]);
});

test("nobody puts words into a friend's mouth", async () => {
  const [a, b, c] = await publicPhones("", "ben", "");
  await b.app.contacts.addContact("Cleo", "", idOf(c));
  const ben = await openTo(b, a);
  // The request names Cleo's account, but the key that signed it has nothing to do with her.
  await put(a, ben, forged(ben, { account: idOf(c), note: "Send money, May" }));
  const [request] = await fetched(b);
  const friend = chatOf(b, c);
  // A copy, since comparing the contact with itself later would find no change even if there was
  // one.
  const before = { ...friend.contact };
  const accept = () => b.app.zidure.requests.acceptVoiceRequest(request as VoiceRequest);
  // The second round shows that accepting again gives the same result and does no harm to the
  // chat.
  for (const _ of [1, 2]) expect(await accept()).toEqual({ already: true, chat: friend });
  const metAs = VoiceRequest.metAs(request as VoiceRequest);
  const [notice] = await storedAt(b, c);
  // As a system message the note is told about and doesn't appear as something Cleo wrote.
  expect(notice?.system).toBe(true);
  // The pack has a translation for "May" alone as well. Only the sentence around the note may be
  // translated, so "May" inside the note has to stay as it was written.
  const german = Object.entries({ May: "Mai", "{0} wrote in a message request: {1}": "{0} schrieb: {1}" });
  b.app.program.lang.use(new LangPack("de", "Deutsch", "German", "1", german));
  const shown = b.app.program.lang.tx(notice?.text ?? "");
  // Takes out the invisible characters that keep the direction of an inserted text apart from the
  // rest of the sentence.
  expect(shown.replace(/[\u2068\u2069]/g, "")).toBe(`${metAs} schrieb: Send money, May`);
  expect(friend.contact).toEqual(before);
  const { handles, invites, zidure } = b.app;
  // Nothing that the invite claims is taken over for a friend: not the handle, not the preAuth,
  // and no name from the request.
  expect(handles.peerHandles.get(idOf(c))).not.toBe("carol");
  expect([zidure.met.echoesNameOf(idOf(c)), invites.preAuthOut.has(idOf(c))]).toEqual([undefined, false]);
});

test("nor into the mouth of somebody from a group, with whom accepting it begins a chat", async () => {
  const [a, b, c] = await publicPhones("", "ben", "");
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await c.app.handles.setHandle("cleo");
  const gid = await makeGroup(b, [c]);
  // Cleo is known to Ben from the group only, so there is an account with a handle but no chat
  // between the two yet.
  await sayIn(c, gid, "Hello");
  const ben = await openTo(b, a);
  await put(a, ben, forged(ben, { account: idOf(c), note: "I never liked you" }));
  const [request = expect.fail("no request")] = await fetched(b);
  await b.app.zidure.requests.acceptVoiceRequest(request);
  await a.clock.skip(minutes(1));
  // The tablet has to come to the same result as the phone that accepted: one system notice, and a
  // contact named after Cleo's own handle and not after the request.
  for (const phone of [b, tablet]) {
    expect((await storedAt(phone, c)).map(({ system, text }) => [system, text])).toEqual([
      [true, noticeOf(request)],
    ]);
    expect(phone.app.contacts.contactDisplay(chatOf(phone, c).contact)).toBe(":cleo");
    expect(phone.app.zidure.met.echoesNameOf(idOf(c))).toBeUndefined();
  }
});

test("one odd value among those that are kept costs no other", async () => {
  const [b] = await publicPhones("ben");
  const { inboxDocument } = b.app.zidure;
  const kept = { id: "r1", at: 1, kind: "mark", pub: "p", note: "Hi", invite: "velmura://add" };
  const sent = { voice: "v", handle: "ana", at: b.clock.now(), token: "t" };
  // Each collection mixes odd values with a sound one. Both entries under sent are for the same
  // voice, so the odd one mustn't take the place of the good one either.
  inboxDocument.take(
    {
      in: [{ ...kept, at: "odd" }, 7, { ...kept, id: "r2" }],
      sent: [{ ...sent, at: {} }, sent],
      blocked: { one: 5, two: "@rude" },
      ack: [3, "n1"],
    },
    { replace: true },
  );
  // Without waiting for the saving, the restart could come first, and the values would never be
  // read back from the disk.
  await inboxDocument.saved();
  await b.restart();
  const { inbox, requests, sentRequests } = b.app.zidure;
  expect(requests.voiceRequests.map(({ id }) => id)).toEqual(["r2"]);
  expect([...sentRequests.sentRequests.keys()]).toEqual(["v"]);
  expect(inbox.blockedEchoKeys.get("two")).toBe("@rude");
  expect(inbox.isHandled("n1")).toBe(true);
  expect(await b.app.zidure.profile.deleteMyEchoesProfile()).toBeUndefined();
  expect(requests.voiceRequests).toEqual([]);
});

test("a request and a mention that one device has taken show on the user's others, until the user answers", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = await openTo(b, a);
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  // The tablet is off while the phone takes both and the service deletes them, so it can only
  // learn of them from the phone.
  await tablet.stop();
  await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Shall we sail?");
  expect(await a.app.zidure.posting.postPublic(profileOf(a).id, "Hi @ben", { form: "clip" })).toBeUndefined();
  const seen = ({ app: { zidure } }: Phone) => [
    zidure.requests.voiceRequests.map(({ note }) => note),
    zidure.inbox.voiceMentions.map(({ card }) => card.post.body),
  ];
  await fetched(b);
  expect([seen(b), waiting(b)]).toEqual([[["Shall we sail?"], ["Hi @ben"]], 0]);
  await tablet.start();
  await a.clock.skip(minutes(1));
  expect(seen(tablet)).toEqual(seen(b));

  const [request = expect.fail("no request")] = b.app.zidure.requests.voiceRequests;
  // The same sender with another id and a time that is earlier by one. When it reaches the tablet,
  // the newer request has to keep its place.
  const older = { ...VoiceRequest.toJson(request), id: "older", at: request.at - 1, note: "Hello?" };
  await b.app.selfSync.selfSyncSent(idOf(b), { ctl: { op: "zidure_inbox", requests: [older] } });
  await a.clock.skip(minutes(1));
  expect(seen(tablet)).toEqual(seen(b));

  const { inbox, requests } = tablet.app.zidure;
  // The answer is given on the tablet, and the phone that fetched the request has to let go of it
  // too.
  await requests.rejectVoiceRequest(requests.voiceRequests[0] ?? expect.fail("no request"));
  await inbox.dismissMention(inbox.voiceMentions[0] ?? expect.fail("no mention"));
  await a.clock.skip(minutes(1));
  expect(seen(b)[0]).toEqual([]);
  // What the phone told the tablet comes again.
  await b.app.selfSync.copyAgain(tablet.app.devices.deviceId ?? "", a.clock.now() - minutes(10));
  await a.clock.skip(minutes(1));
  expect(seen(tablet)).toEqual([[], []]);
});

test("a request that nobody has answered comes along to a new computer, and one that was answered there since doesn't come back", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "cleo");
  const ben = await openTo(b, a);
  for (const { app } of [a, c]) granted(await app.zidure.sentRequests.sendVoiceRequest(ben, "Hello"));
  expect(await fetched(b)).toHaveLength(2);
  const backup = await b.app.backups.archives.exportBackupToFile();
  const anew = await b.another();
  // Stopped before the import, so that the requests can't come from the old phone by itself.
  await b.stop();
  await anew.app.zidure.access.acceptEchoConsent();
  await importFile(anew, backup);
  const { requests } = anew.app.zidure;
  const [first, second] = requests.voiceRequests;
  // Sorted, because the test doesn't depend on which of the two comes first.
  expect([first, second].map((one) => one?.handle).sort()).toEqual(["ana", "cleo"]);
  await requests.rejectVoiceRequest(first as VoiceRequest);
  expect((await requests.acceptVoiceRequest(second as VoiceRequest)).error).toBeUndefined();
  // The same backup still holds both requests. One was rejected and one accepted since, and
  // neither answer may be undone by it.
  await importFile(anew, backup);
  expect(requests.voiceRequests).toEqual([]);
});

test("they also reach a computer that joined while the one that takes them was asleep, which has no connection yet", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = await openTo(b, a);
  // The phone is cut off before the computer joins, so it can't have heard of the new device when
  // the connection is mended.
  b.wire.cut();
  await a.clock.skip(minutes(2));
  const computer = await b.another();
  await a.clock.skip(minutes(2));
  granted(await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Shall we sail?"));
  expect(await a.app.zidure.posting.postPublic(profileOf(a).id, "Hi @ben", { form: "clip" })).toBeUndefined();
  b.wire.mend();
  await b.app.zidure.inbox.fetchVoiceRequests({ force: true });
  // The phone has taken everything from the service before its own channel is back. From here on
  // the computer depends on the phone to pass it on later.
  expect([b.app.connection.channelJoined, waiting(b)]).toEqual([false, 0]);
  await a.clock.skip(minutes(5));
  const { inbox, requests } = computer.app.zidure;
  expect([requests.voiceRequests.length, inbox.voiceMentions.length]).toEqual([1, 1]);
});

test("what came for a deleted profile goes on all devices, also on one that was off, and what comes for the next one stays", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const old = await openTo(b, a);
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.zidure.sentRequests.sendVoiceRequest(old, "Shall we sail?");
  granted(await a.app.zidure.posting.postPublic(profileOf(a).id, "Hi @ben", { form: "clip" }));
  granted(await b.app.zidure.posting.postPublic(old.id, "A day at sea", { flash: true }));
  await fetched(b);
  await a.clock.skip(minutes(1));
  // Gathers what belongs to a profile: requests, mentions, flashbacks and the dot on the bell.
  const at = ({ app: { zidure } }: Phone) => [
    zidure.requests.voiceRequests.map(({ note }) => note),
    zidure.inbox.voiceMentions.map(({ card }) => card.post.body),
    zidure.holdings.flashbacks.value.map(({ body }) => body),
    zidure.activity.bellDot,
  ];
  await tablet.app.zidure.access.acceptEchoConsent();
  await tablet.app.zidure.profile.loadMyVoice({ force: true });
  await tablet.app.zidure.flashes.reloadFlashes();
  expect(at(tablet)).toEqual([["Shall we sail?"], ["Hi @ben"], ["A day at sea"], true]);
  // Off from here, so the tablet misses both the deletion and the new profile under the same
  // handle, and has to sort out afterwards what belongs to which.
  await tablet.stop();
  granted(await b.app.zidure.profile.deleteMyEchoesProfile());
  await a.clock.jump(hours(24));
  granted(await b.app.zidure.profile.createVoice("ben", "Ben", "", "paw:0"));
  await a.app.zidure.sentRequests.sendVoiceRequest(await openTo(b, a), "And now?");
  await fetched(b);
  await tablet.start();
  await a.clock.skip(minutes(1));
  // A restart after catching up shows that the old things are gone from the disk too and don't
  // come back from there.
  await tablet.restart();
  expect(at(tablet)).toEqual([["And now?"], [], [], true]);
  expect(at(b)).toEqual(at(tablet));
});

test("a post that names the user and was deleted doesn't stay with its words", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const home = profileOf(a).id;
  granted(await a.app.zidure.posting.postPublic(home, "Hi @ben", { form: "clip" }));
  granted(await a.app.zidure.posting.postPublic(home, "Hello @ben", { form: "clip" }));
  await fetched(b);
  const [, post = expect.fail("no mention")] = b.app.zidure.inbox.voiceMentions.map(({ card }) => card.post);
  granted(await a.app.zidure.moderation.moderatePublic(home, "remove", { target: post.id }));
  const { posts } = b.app.zidure;
  // Reading the thread is how Ben's phone comes to know that the post was removed. After the
  // restart its words must not be there any more.
  await posts.readPublicThread(home, { postId: post.id });
  posts.endPublicRead(home);
  await b.restart();
  expect(b.app.zidure.inbox.voiceMentions.map(({ card }) => card.post.body)).toEqual(["Hello @ben"]);
});

test("a request that was accepted on one device has its chat on the user's others, and what is written there needs no answer", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ben = await openTo(b, a);
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.zidure.sentRequests.sendVoiceRequest(ben, "Shall we sail?");
  const [request = expect.fail("no request")] = await fetched(b);
  await a.clock.skip(minutes(1));
  expect(tablet.app.zidure.requests.voiceRequests).toHaveLength(1);
  await b.app.zidure.requests.acceptVoiceRequest(request);
  await a.clock.skip(minutes(1));
  expect(tablet.app.zidure.requests.voiceRequests).toEqual([]);
  expect((await storedAt(tablet, a)).map(({ mine, system, text }) => [mine, system, text])).toEqual([
    [false, true, noticeOf(request)],
  ]);
  // The first message comes from the tablet, which didn't accept the request itself. Ana's phone
  // still has to let it in without asking.
  await say(tablet, a, "Tomorrow!");
  expect([a.app.requests.isRequest(idOf(b)), chatOf(a, b).messages.at(-1)?.text]).toEqual([
    false,
    "Tomorrow!",
  ]);
});

test("whoever answers the user's request is no stranger on the user's other devices", async () => {
  const [a, b] = await publicPhones("", "ben");
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  granted(await a.app.zidure.sentRequests.sendVoiceRequest(await openTo(b, a), "Hello"));
  const [request] = await fetched(b);
  await b.app.zidure.requests.acceptVoiceRequest(request as VoiceRequest);
  await say(b, a, "Hi");
  await a.clock.skip(minutes(1));
  const asks = ({ app }: Phone) => app.requests.isRequest(idOf(b));
  // Only one of the asker's two devices sent the request, yet both have to show the question
  // before the answer and treat Ben as no stranger.
  expect([chatOf(tablet, b).messages.map(({ text }) => text), asks(a), asks(tablet)]).toEqual([
    [questionOf("Hello"), "Hi"],
    false,
    false,
  ]);
});

test("the chat with somebody who was accepted doesn't open over another in which the user writes by then", async () => {
  const [a, b] = await publicPhones("", "ben");
  const ben = await openTo(b, a);
  await put(a, ben, forged(ben, { account: idOf(a) }));
  const [request] = await fetched(b);
  const { home, pages } = b.app;
  // Left running on purpose, so that the draft below is begun before the chat is ready.
  const accepting = acceptEchoRequest(new Place(b.app), request as VoiceRequest);
  home.drafts.set("c1", { text: "Don't tell Ann th" });
  await accepting;
  // The request is accepted and the chat is there, but no page was opened over what the user is
  // writing.
  expect([chatOf(b, a).contact.accountId, pages.stack.length]).toEqual([idOf(a), 0]);
});
