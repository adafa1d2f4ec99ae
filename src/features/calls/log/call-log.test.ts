/*
 * Runs the call log on simulated phones and checks what a call leaves behind: the row in the log,
 * the card in the chat, the notice and the mark on the tab. Time passes only as far as a phone's
 * clock is skipped. Many tests restart a phone before they look, so that they see what reached its
 * disk and not what was still in memory. Clocks that are off, full disks, locks and deleted chats
 * are the cases that make up most of it.
 */
import { expect, test } from "vitest";
import { callCardOf } from "#records/calls/call-card.ts";
import { newMessage } from "#records/message.ts";
import { forge, inCall, ring } from "#test/calls/calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import type { Phone } from "#test/phone.ts";

/**
 * Reads the stored messages, not those on show, and passes over the ones that aren't cards.
 */
async function cardsAt(phone: Phone, other: Phone) {
  return (await storedAt(phone, other)).flatMap((message) => callCardOf(message) ?? []);
}

/** `a` calls and gives up. Gives the call's id. */
async function miss(a: Phone, b: Phone, video = false): Promise<string | undefined> {
  await ring(a, b, video);
  const callId = a.app.calls.engine.current?.callId;
  await a.app.calls.engine.hangUp();
  await a.clock.settle();
  await a.clock.skip(seconds(3));
  return callId;
}

const missedNotices = ({ screen }: Phone) => screen.texts.filter((text) => text.includes("Missed"));

test("a call leaves one row and one card on each side, dated at its offer, with what was sent during it", async () => {
  const { a, b } = await inCall();
  const offered = (b.app.calls.engine.current?.offerTs ?? 0) * 1000;
  // Of two pictures dated 6 and 4 seconds before the offer, one is to count as sent during the
  // call. They exist at `a` only, so the card at `b` counts none.
  for (const before of [6000, 4000]) {
    const picture = newMessage(`p${before}`, true, "", offered - before, { mediaKind: "image" });
    await a.app.conversations.add(chatOf(a, b), picture);
  }
  await a.clock.skip(seconds(75));
  await a.app.calls.engine.hangUp();
  await a.clock.settle();
  await a.restart();
  await b.restart();

  // A precision of -0.5 allows a difference of up to 10^0.5 / 2, about 1.6 seconds, around the 75
  // that were skipped.
  const row = { ts: offered, connected: true, duration: expect.closeTo(75, -0.5) };
  expect(a.app.calls.log.entries).toMatchObject([{ ...row, incoming: false, peer: b.app.relayAccountId }]);
  expect(b.app.calls.log.entries).toMatchObject([{ ...row, incoming: true, peer: a.app.relayAccountId }]);
  expect(await cardsAt(a, b)).toMatchObject([{ startedMs: offered, incoming: false, attachments: 1 }]);
  expect(await cardsAt(b, a)).toMatchObject([{ startedMs: offered, incoming: true, attachments: 0 }]);
  expect(b.app.calls.log.hasUnseenMissedCall).toBe(false);
});

test("a missed call is told by name only where both sides allow that, and marks the tab until it is seen", async () => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  await miss(a, b, true);
  expect(missedNotices(b)).toEqual([
    `${b.app.contacts.contactDisplay(chatOf(b, a).contact)}: Missed video call`,
  ]);
  // Either side's setting is enough to hide the name, so each is switched on alone and off again.
  for (const [who, setting] of [
    [a, "callHideMyIdentity"],
    [b, "callHidePeerIdentity"],
  ] as const) {
    await who.app.settings.set(setting, true);
    await miss(a, b);
    // There is one text although `b` has missed several calls by now: a newer notice takes the
    // place of the same caller's last one.
    expect(missedNotices(b)).toEqual(["Velmura call: Missed call"]);
    await who.app.settings.set(setting, false);
  }
  b.screen.tap();
  await b.clock.settle();
  expect(b.app.navigation.takeNavToCallPeer()).toBe(a.app.relayAccountId);

  // The first restart shows that an unseen call stays unseen, the second that the time up to which
  // calls were seen is stored.
  await b.restart();
  expect(b.app.calls.log.hasUnseenMissedCall).toBe(true);
  b.app.calls.log.markCallsSeen();
  await b.clock.settle();
  await b.restart();
  expect(b.app.calls.log.hasUnseenMissedCall).toBe(false);
});

test("a missed call is told of and dated rightly when its caller's clock is behind", async () => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  a.clockLead = -hours(3);
  await a.restart();
  const called = b.clock.now();
  await miss(a, b);
  expect(missedNotices(b)).toHaveLength(1);
  // The row goes by the clock of `b`. Taken as it stands, the caller's time would put it three
  // hours back, and the call would be too old for a notice.
  expect(Math.abs((b.app.calls.log.entries[0]?.ts ?? 0) - called)).toBeLessThan(minutes(1));
});

// The columns are how far the clock of `b` is ahead while it marks its calls as seen, and how far
// when it misses the next ones.
test.each([
  ["two minutes ahead", minutes(2), minutes(2)],
  ["two minutes behind", -minutes(2), -minutes(2)],
  ["hours ahead for a while", hours(5), 0],
])("missed calls of people and groups mark the tab with a clock %s", async (_, before, lead) => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  b.clockLead = before;
  await b.restart();
  // `b` is the caller here, so it gets a row by its own clock. Marking that as seen in the last
  // case stores a time five hours ahead, which must not hide the calls missed after the clock is
  // right again.
  await miss(b, a);
  b.app.calls.log.markCallsSeen();
  b.clockLead = lead;
  const missGroup = async () => {
    await a.app.calls.group.start(gid);
    await a.clock.settle();
    await a.app.calls.group.leave();
    await a.clock.skip(seconds(3));
  };
  for (const missOne of [missGroup, () => miss(a, b), missGroup]) {
    await missOne();
    expect(b.app.calls.log.hasUnseenMissedCall).toBe(true);
    b.app.calls.log.markCallsSeen();
  }
});

// The columns are the end reason, how long ago the call claims to have been offered, how long ago
// it is to be dated, and whether a notice appears. Two minutes is past the one minute for which a
// miss is news. A time in the future, or 720 hours back, isn't believed: the call is dated now and
// told of as a fresh one.
test.each([
  ["was declined", "declined", 0, 0, false],
  ["was offered minutes ago", "noAnswer", minutes(2), minutes(2), false],
  ["claims to come from the future", "noAnswer", -hours(1), 0, true],
  ["claims to be older than any envelope", "noAnswer", hours(720), 0, true],
] as const)("the date and the notice of a call that %s", async (_, reason, offeredAgo, loggedAgo, told) => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  const now = b.clock.now();
  const call = { callId: "c", peer: a.app.relayAccountId ?? "", incoming: true, show: true, video: false };
  b.app.calls.log.recordCall({ ...call, offerTs: (now - offeredAgo) / 1000 }, reason, 0);
  await b.clock.settle();
  expect([b.app.calls.log.entries[0]?.ts, missedNotices(b).length > 0]).toEqual([now - loggedAgo, told]);
});

// A correction counts for ten minutes after the miss and only from the caller, hence 9 and 11
// minutes, and a third person who tries it after one.
test.each([
  ["its caller says so in time", "caller", 9, "answeredElsewhere"],
  ["its caller says so too late", "caller", 11, "noAnswer"],
  ["somebody else says so", "other", 1, "noAnswer"],
])("a missed call was answered on another device: %s", async (_, sender, after, reason) => {
  const { a, b } = await friends();
  const c = await a.beside();
  await c.register();
  // `b` and `c` have each other as contacts, so `c` is no stranger whose message is turned down,
  // but merely not the caller.
  await c.app.contacts.addContact("", "", b.app.relayAccountId ?? "");
  await b.app.contacts.addContact("", "", c.app.relayAccountId ?? "");
  b.screen.allowed = true;
  const callId = await miss(a, b);
  await b.clock.skip(minutes(after));
  await forge(sender === "caller" ? a : c, b, { kind: "answered", callId });
  expect(missedNotices(b)).toHaveLength(reason === "noAnswer" ? 1 : 0);
  await b.restart();
  // The row and the card are stored apart, so both are checked for the reason after the restart.
  expect([b.app.calls.log.entries, await cardsAt(b, a)]).toMatchObject([[{ reason }], [{ reason }]]);
});

test("what is removed stays away, also a row that was still being written; what the disk keeps stays in sight", async () => {
  const { a, b } = await friends();
  const record = (peer: string) =>
    a.app.calls.log.recordCall({ callId: peer, peer, incoming: false, show: true, video: false }, "busy", 0);
  const peersAfterRestart = async () => {
    await a.restart();
    return a.app.calls.log.entries.map(({ peer }) => peer);
  };
  for (const peer of ["kept", b.app.relayAccountId ?? "", "removed"]) record(peer);
  // The newest row comes first, so this is "removed". Nothing has settled since it was recorded:
  // the deletion has to wait for the insert to give the row its id, or the row would be back after
  // the restart.
  for (const entry of a.app.calls.log.entries.slice(0, 1)) await a.app.calls.log.deleteCallLogEntry(entry);
  await a.app.conversations.deleteConversation(chatOf(a, b));
  expect(a.app.calls.log.entries).toMatchObject([{ peer: "kept" }]);
  expect(await peersAfterRestart()).toEqual(["kept"]);

  a.disk.fill();
  // The history is cleared before the rows leave the screen. When that fails, the row has to stay,
  // as it would return at the next start anyway.
  await expect(a.app.calls.log.clearCallLog()).rejects.toThrow();
  expect(a.app.calls.log.entries).toHaveLength(1);
  a.disk.free();
  await a.app.calls.log.clearCallLog();
  expect(await peersAfterRestart()).toEqual([]);
});

test("the lock ends a call into the log, and leaves nothing of the log in memory", async () => {
  const { a } = await inCall();
  await a.app.appLock.setAppPin("135790");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  // Locking empties the list in memory. The row of the call that the lock ended comes back once
  // the store is open again.
  expect(a.app.calls.log.entries).toEqual([]);
  await a.app.appLock.unlock();
  await a.clock.settle();
  expect(a.app.calls.log.entries).toMatchObject([{ connected: true }]);
});

test("a group call that is joined twice is logged once, in its group", async () => {
  const { a, b } = await friends();
  const chat = groupChat(a, await makeGroup(a, [b]));
  const call = {
    video: false,
    incoming: false,
    connected: true,
    reason: "hangup",
    ts: a.clock.now(),
    duration: 5,
  };
  // The call id is the same both times. The first was connected already, so the second, with 9
  // seconds, is dropped and the row keeps its 5.
  for (const duration of [5, 9]) a.app.calls.log.recordGroupCall(chat.group.id, "c", { ...call, duration });
  expect(a.app.calls.log.entries).toMatchObject([{ peer: chat.contact.id, duration: 5 }]);
  expect(chat.messages.flatMap((message) => callCardOf(message) ?? [])).toHaveLength(1);
});

// Refused writes wait in memory, and each case is another occasion on which they have to reach the
// disk: when the program ends, by the timer, or when the store opens after a lock.
test.each([
  ["the next start", ({ disk }: Phone) => disk.free()],
  [
    "half a minute and a crash",
    async (phone: Phone) => {
      phone.disk.free();
      // The next try comes 30 seconds after the refusal. The kill then leaves no chance to write
      // anything at the end.
      await phone.clock.skip(seconds(31));
      await phone.kill();
      await phone.start();
    },
  ],
  [
    "a lock",
    async ({ app, clock, disk }: Phone) => {
      // The disk is still full while the lock closes, so the row and the card have to outlast it
      // in memory.
      await app.appLock.close();
      disk.free();
      await app.appLock.unlock();
      await clock.settle();
    },
  ],
])(
  "a call that ends on a full disk has its row and card once there is room, with %s between",
  async (_, makeRoom) => {
    const { a, b } = await inCall();
    a.disk.fill();
    await a.app.calls.engine.hangUp();
    await a.clock.settle();
    await makeRoom(a);
    await a.restart();
    const kept = [a.app.calls.log.entries, await cardsAt(a, b)];
    expect(kept).toMatchObject([[{ connected: true }], [{ answered: true }]]);
  },
);

test("what a full disk has refused is listed after a lock, and doesn't outlast its chat", async () => {
  const { a, b } = await inCall();
  a.disk.fill();
  await a.app.calls.engine.hangUp();
  await a.clock.settle();
  await a.app.appLock.close();
  await a.app.appLock.unlock();
  await a.clock.settle();
  // The disk is full even now, so this row can only come from the writes that still wait. A
  // failure here doesn't keep the rest from being checked.
  expect.soft(a.app.calls.log.entries).toMatchObject([{ connected: true }]);
  a.disk.free();
  await a.app.conversations.deleteConversation(chatOf(a, b));
  // This gives `a` a chat with `b` again. A card that was still waiting would find its way into it
  // at the next try, which the 31 seconds leave time for.
  await say(b, a, "Hello");
  await a.clock.skip(seconds(31));
  await a.restart();
  expect([a.app.calls.log.entries, await cardsAt(a, b)]).toEqual([[], []]);
});
