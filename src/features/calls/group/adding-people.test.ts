/*
 * Tests how a call between two people goes on as a group call when somebody is added, and what
 * must not ring, move or open a microphone meanwhile. Most tests begin with `talking`, then act on
 * one phone while another is offline, undecided, muted or busy. Time passes only as the tests'
 * clock is moved on, so the waits between the steps are part of each case. The results are read
 * from who hears whom, which devices are open and which notices are on the screen.
 */
import { expect, test } from "vitest";
import { blockAudio } from "#features/people/contacts/blocks.ts";
import { newGroup } from "#records/group.ts";
import { callOf, forge, pickUp, ring } from "#test/calls/calls.ts";
import { befriendAll, groupEngineOf, heardBy, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf } from "#test/friends.ts";
import { makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";

/** Between two tries to reach the relay again. */
const longestPause = seconds(12);

/** `a` and `b` talk, and `a` knows `c` as well. */
async function talking(video = false): Promise<[Phone, Phone, Phone]> {
  const [a, b, c] = await phones(3, { registered: true });
  await befriendAll(a, b, c);
  for (const { screen } of [b, c]) screen.allowed = true;
  await ring(a, b, video);
  await pickUp(b);
  return [a, b, c];
}

test("somebody who is added to a muted call is rung, and the peer moves without a ring and is still muted", async () => {
  const [a, b, c] = await talking();
  const tablet = await c.another();
  await tablet.app.contacts.addContact("", "", idOf(a));
  const { people } = a.app.calls;
  // The list holds only the peer and the user, who are both in the call already, so nobody is left
  // to add.
  expect(await people.addToOneToOneCall([idOf(b), idOf(a)])).toBe("Pick someone to add.");
  // Muted before the move, so that the group call below can be seen to take this over.
  b.app.calls.engine.live?.devices.toggleMute();
  // Counted before anybody is added. The same number afterwards proves that the move itself showed
  // `b` no notice.
  const notices = b.screen.all.length;
  expect(await people.addToOneToOneCall([idOf(c)])).toBeUndefined();
  await untilHeard(a);
  // Each string gives the places of the phones that one hears: `a` hears number 1, `b` hears
  // number 0. The dash is for `c`, who is still being rung.
  expect([heardBy(a, b, c), b.screen.all.length]).toEqual([["1", "0", "-"], notices]);
  expect(groupEngineOf(b).current).toMatchObject({ muted: true, cameraOn: false });
  expect(c.screen.texts.at(-1)).toContain("Incoming call");
  // No list has its chat, so whoever looks at the window sees the call there.
  expect(c.app.calls.groupRing.ringing?.gid).toBe(groupEngineOf(a).gid);

  // It is known by its call alone, and its members can send something there and bring more people in.
  const gid = groupEngineOf(a).gid ?? "";
  // The question for the microphone stays open until `allow` is called. The first message is thus
  // sent after `c` has tapped on answer, but before they can be heard.
  const allow = c.rtc.ask();
  c.screen.tap(c.screen.all.at(-1), { action: "answer" });
  await a.clock.settle();
  await sayIn(a, gid, "Take the train");
  allow();
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  expect(a.app.calls.live?.shown.title).toMatch(/^\S+, \S+$/);
  await sayIn(a, gid, "The one at nine");
  for (const phone of [b, c])
    expect(await textsAt(phone, gid)).toEqual(["Take the train", "The one at nine"]);
  // The tablet took no part in the call, yet it gets what is written in the group, being a device
  // of the same account.
  expect((await textsAt(tablet, gid)).at(-1)).toBe("The one at nine");
  await groupEngineOf(c).leave();
  await untilHeard(a);
  // `c` has left by now and can be rung again by `b`, who didn't start the group. `a` is still in
  // the call, so the same request for them fails further down.
  expect(await b.app.calls.people.addToCallOnlyCall(gid, [idOf(c)])).toBeUndefined();
  await a.clock.settle();
  expect(c.screen.texts.at(-1)).toContain("Incoming call");
  expect(await b.app.calls.people.addToCallOnlyCall(gid, [idOf(a)])).toBe("Could not add them.");
});

// 0 is the one who adds somebody, 1 is the peer who is moved along. The two get into the group by
// different ways, so both are tried.
test.each([0, 1])(
  "a screen that is shared by %i of the two goes on when somebody is added, until its call ends",
  async (at) => {
    const [a, b, c] = await talking();
    const sharing = [a, b][at] as Phone;
    const other = [b, a][at] as Phone;
    expect(await sharing.app.calls.live?.screen.startScreenShare()).toBeUndefined();
    await a.clock.skip(seconds(2));
    expect(await a.app.calls.people.addToOneToOneCall([idOf(c)])).toBeUndefined();
    await untilHeard(a);
    await a.clock.skip(seconds(2));
    expect(groupEngineOf(other).current?.screenPeers.has(idOf(sharing))).toBe(true);
    expect(sharing.rtc.open).toEqual(["screen", "microphone"]);
    // Leaving the group call must also close the capture that began in the call before it, or the
    // screen would stay open with no call to end it.
    await groupEngineOf(sharing).leave();
    expect(sharing.rtc.open).toEqual([]);
  },
);

test("a shared screen goes on in no other call than the one that the peer has named", async () => {
  const [a, b, c] = await talking();
  const family = await makeGroup(b, [c]);
  await b.app.calls.live?.screen.startScreenShare();
  // With a `gid`, an end for the reason "moved" counts as a move, so `b` has a screen waiting for
  // that group. The call that `b` starts next is in another group and must not pick it up.
  await forge(a, b, { kind: "end", reason: "moved", gid: "never made" });
  await groupEngineOf(b).start(family);
  await b.clock.skip(seconds(2));
  expect([groupEngineOf(b).current?.sharingScreen, b.rtc.open]).toEqual([false, ["microphone"]]);
});

test("no screen is captured on behind the lock when that falls while the call moves", async () => {
  const [a, b] = await talking();
  await armLock(b);
  await b.app.calls.live?.screen.startScreenShare();
  await forge(a, b, { kind: "end", reason: "moved", gid: "not made yet" });
  // This is the gap between two calls: the microphone is closed already, and the screen is still
  // captured for the group that is to come. Without this check, the empty list after the lock
  // would prove little.
  expect(b.rtc.open).toEqual(["screen"]);
  await b.app.appLock.lockNow();
  expect(b.rtc.open).toEqual([]);
});

test("a call to which the user is added stops ringing with the chat of somebody in it, and isn't missed", async () => {
  const [a, , c] = await talking();
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await untilHeard(a);
  // Makes sure that it does ring first, since the empty screen below would otherwise show nothing.
  expect(c.screen.texts).toEqual([expect.stringContaining("Incoming call")]);
  await c.app.conversations.deleteConversation(chatOf(c, a));
  // A ring that nobody answers would be over by now, so a missed call would be in the log.
  await a.clock.skip(minutes(1));
  expect([c.screen.texts, c.app.calls.groupRing.ringing, c.app.calls.log.entries]).toEqual([
    [],
    undefined,
    [],
  ]);
});

test("somebody who slept while they were added is rung once they are awake", async () => {
  const [a, , c] = await talking();
  // Cut off before anybody is added, so the ring can't reach `c` while it is sent.
  c.wire.cut();
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await untilHeard(a);
  await a.clock.skip(seconds(11));
  c.wire.mend();
  // The line works again at once, but the phone notices only at its next try, so the longest pause
  // has to pass.
  await a.clock.skip(longestPause);
  expect(c.screen.texts).toEqual([expect.stringContaining("Incoming call")]);
});

test("a device that slept while another one of its account answered has no missed call, and doesn't go on ringing", async () => {
  const [a, , c] = await talking();
  const tablet = await c.another();
  await tablet.app.contacts.addContact("", "", idOf(a));
  c.wire.cut();
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await untilHeard(a);
  // The tablet joins while `c` is still cut off, so `c` learns of the ring and of the answer only
  // after both have happened.
  expect(await groupEngineOf(tablet).join(groupEngineOf(a).gid ?? "")).toBe(true);
  await untilHeard(a);
  c.wire.mend();
  await a.clock.skip(longestPause);
  expect(c.screen.texts.join()).not.toContain("Incoming call");
  // One entry is right here: the call is known, but as answered on another device and not as
  // missed.
  expect(c.app.calls.log.entries).toMatchObject([{ reason: "answeredElsewhere" }]);
});

test("the peer of a voice call can't move the user into another call that they share", async () => {
  const [a, b, c] = await talking();
  const gid = await makeGroup(c, [a, b]);
  // The move succeeds on the side of `a`. Whether `b` follows is decided by `b`, and the group is
  // one that `c` made earlier, not one that came out of this call.
  expect(await a.app.calls.engine.moveToGroup(gid)).toBe(true);
  await groupEngineOf(a).start(gid, true);
  await untilHeard(a);
  // The empty string means that `a` is in the group call and hears nobody. `b` has not joined, and
  // has no device open since the old call ended.
  expect([heardBy(a, b), b.rtc.open]).toEqual([["", "-"], []]);
  // Instead of being moved, `b` is asked like any other member. The call was started with video,
  // and the notice says so, although the old one was a voice call.
  expect(b.screen.texts).toEqual(["::Sailors: Incoming video call"]);
  await b.clock.skip(minutes(1));
  expect(b.screen.texts).toEqual([]);
});

test("a call that moves to a group doesn't open the microphone of a peer who talks to somebody else by then", async () => {
  const [a, b, c] = await talking();
  await befriendAll(b, c);
  // `a` is kept waiting at the question for the microphone. That holds the move open long enough
  // for `b` to take another call.
  const allow = a.rtc.ask();
  const adding = a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await b.clock.skip(seconds(3));
  await ring(c, b);
  await pickUp(b);
  // Only now can the group call of `a` begin, while `b` is talking to `c`.
  allow();
  await adding;
  await untilHeard(b);
  await b.app.calls.engine.hangUp();
  await untilHeard(b);
  expect([heardBy(b), b.rtc.open]).toEqual([["-"], []]);
  // `b` was busy when the group call began, so there is a quiet notice of it and no ring.
  expect(b.screen.texts).toEqual([expect.stringContaining("Group call started")]);
});

test("a call that moves to a group doesn't open the microphone of a peer who has talked to somebody else since", async () => {
  const [a, b, c] = await talking();
  await befriendAll(b, c);
  const allow = a.rtc.ask();
  const adding = a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await b.clock.skip(seconds(3));
  await ring(c, b);
  await pickUp(b);
  // Unlike in the test before, the other call is over before `a` goes on. `b` is free again and is
  // rung, but the earlier talk with `a` no longer lets the microphone open unasked.
  await b.app.calls.engine.hangUp();
  await b.clock.skip(seconds(3));
  allow();
  await adding;
  await untilHeard(b);
  expect([heardBy(b), b.rtc.open]).toEqual([["-"], []]);
  expect(b.screen.texts).toEqual([expect.stringContaining("Incoming call")]);
});

test("a stranger can't ring through a group that is made for a call, and whoever the user knows can", async () => {
  const [stranger, friend, b] = await phones(3, { registered: true });
  await befriendAll(friend, b);
  b.screen.allowed = true;
  const chat = await stranger.app.calls.people.createCallOnly([idOf(friend), idOf(b)]);
  await b.clock.settle();
  const gid = chat?.group?.id ?? "";
  // Goes round twice, once for each character. The second try comes more than a minute later and
  // shows that the first refusal wasn't just a matter of time.
  for (const _ of "12") {
    await groupEngineOf(stranger).start(gid);
    await b.clock.settle();
    expect([b.screen.texts, b.app.calls.groupRing.ringing]).toEqual([[], undefined]);
    await groupEngineOf(stranger).leave();
    await b.clock.skip(minutes(1));
  }
  // Same group, same `gid`: what makes the difference is who calls, not who made the group.
  await groupEngineOf(friend).start(gid);
  await b.clock.settle();
  expect(b.screen.texts).toEqual([expect.stringContaining("Incoming call")]);

  // Blocks only the voice calls of `friend`. The two rounds below differ in `video` alone: the
  // voice call leaves the screen empty, the video call rings.
  await b.app.blocks.setBlockFlag(idOf(friend), blockAudio, true);
  for (const [video, texts] of [
    [false, []],
    [true, [expect.stringContaining("Incoming video call")]],
  ] as const) {
    await groupEngineOf(friend).leave();
    await b.clock.skip(minutes(1));
    await groupEngineOf(friend).start(gid, video);
    await b.clock.settle();
    expect(b.screen.texts).toEqual(texts);
  }
});

test("a stranger can't ring for somebody who is blocked", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  await befriendAll(a, b, c);
  const gid = (await a.app.calls.people.createCallOnly([idOf(b), idOf(c)]))?.group?.id ?? "";
  await a.clock.settle();
  for (const isBlocked of [false, true]) {
    // The blocked one is `a`, who made the group, while `b` makes the call. The first round rings
    // and so proves that the silence of the second comes from the block.
    await c.app.blocks.setBlocked(idOf(a), isBlocked);
    await groupEngineOf(b).start(gid);
    await a.clock.settle();
    expect(c.app.calls.groupRing.ringing === undefined).toBe(isBlocked);
    await groupEngineOf(b).leave();
    await a.clock.skip(minutes(1));
  }
});

test("a call goes on between two when nobody can be told that somebody is added", async () => {
  const [a, b, c] = await talking();
  // What `a` sends gets lost from here on, so nobody learns of the group and the attempt runs out
  // of time.
  a.wire.swallow();
  const adding = a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await a.clock.skip(seconds(20));
  expect(await adding).toBe("Could not add them. Try again.");
  a.wire.mend();
  // A further minute on a working line shows that the failed attempt has no late effect: both are
  // still in their first call.
  await a.clock.skip(minutes(1));
  expect([a, b].map(({ app }) => app.calls.engine.phase)).toEqual(["active", "active"]);
});

test("a call moves to the group after all when a slow line brings the word of it late, as muted as it is by then", async () => {
  const [a, b, c] = await talking();
  // Unlike a swallowed message, a stalled one still arrives once `goOn` is called.
  const goOn = a.wire.stall();
  const adding = a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await a.clock.skip(seconds(4));
  // The user is told of a failure after four seconds, although the word is still under way and
  // will move the call later.
  expect(await adding).toBe("Could not add them. Try again.");
  // Muted after the attempt was made. The group call has to take the state at the time of the
  // move, not the one from when `c` was added.
  a.app.calls.engine.live?.devices.toggleMute();
  goOn();
  await untilHeard(a);
  expect([heardBy(a, b, c), groupEngineOf(a).current?.muted]).toEqual([["1", "0", "-"], true]);
});

test("a call goes on in one group when both sides add somebody in the same instant", async () => {
  const [a, b, c] = await talking();
  const d = await a.beside();
  await d.register();
  await befriendAll(b, d);
  // `a` adds `c` and `b` adds `d`, so two groups are made for one call, and both sides have to
  // settle on the same one.
  await Promise.all([a, b].map(({ app }, at) => app.calls.people.addToOneToOneCall([idOf(at ? d : c)])));
  await untilHeard(a);
  await untilHeard(a);
  expect(heardBy(a, b)).toEqual(["1", "0"]);

  // Later calls of that group ring at both.
  const { gid = "" } = groupEngineOf(a);
  // Tried in both directions, as one of the two has given up the group of its own making and must
  // still ring, and be rung, in the other.
  for (const [caller, called] of [
    [a, b],
    [b, a],
  ] as const) {
    for (const phone of [a, b]) await groupEngineOf(phone).leave();
    await a.clock.skip(minutes(2));
    await groupEngineOf(caller).start(gid);
    await a.clock.settle();
    expect(called.app.calls.groupRing.ringing?.gid).toBe(gid);
  }
});

test("the peer of a call that goes on in a group can't move the user on into any other one", async () => {
  const [a, b, c] = await talking();
  // Taken before the move, because the forged message further down has to name the old call, which
  // is gone by then.
  const { callId } = callOf(a);
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await a.clock.settle();
  c.screen.tap(c.screen.all.at(-1), { action: "answer" });
  await untilHeard(a);
  // `b` has to be out of the first group call to be able to start the one in the trap.
  await groupEngineOf(b).leave();
  const { groups } = b.app;
  const people = [a, b].map(idOf);
  const trap = newGroup("-".repeat(22), "Sailors", people, people, 1, idOf(b));
  await groups.inTurn(trap.id, () => groups.states.broadcastGroupMeta(trap, "create", []));
  // Repeats the word that moves a call, for the same call but with another group. It has been used
  // once already and must not work again.
  await forge(b, a, { callId, kind: "end", reason: "moved", gid: trap.id });
  expect(await groupEngineOf(b).start(trap.id)).toBe(true);
  await untilHeard(a);
  // `a` and `c` still hear each other. `b` sits in the other group and hears nobody.
  expect(heardBy(a, b, c)).toEqual(["2", "", "0"]);
});

test("who hangs up while somebody is being added isn't called again", async () => {
  const [a, b, c] = await talking();
  // The relay keeps back what is meant for `b`. So `b` hangs up without knowing of the group, and
  // hears of it only after `release`.
  const release = a.relay.test.hold(idOf(b));
  const adding = a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await a.clock.settle();
  await b.app.calls.engine.hangUp();
  await release();
  await adding;
  await untilHeard(a);
  // Hanging up counts for the group call as well: `b` sees nothing, while `c`, who was added, is
  // rung as usual.
  expect([b, c].map(({ screen }) => screen.texts)).toEqual([[], [expect.stringContaining("Incoming call")]]);

  // A later call of that group is meant for them.
  const gid = groupEngineOf(a).gid ?? "";
  // The silence holds for that one call. When the group is called again after five minutes, `b` is
  // rung like any member.
  await groupEngineOf(a).leave();
  await a.clock.skip(minutes(5));
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  expect(b.screen.texts).toEqual([expect.stringContaining("Incoming call")]);
});

test("a peer whose line to the relay breaks while somebody is added is rung once it is back", async () => {
  const [a, b, c] = await talking();
  b.wire.cut();
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await a.clock.skip(seconds(10));
  // The old call has ended at `b` without a word about the move, so nothing is left that could be
  // moved. That is why `b` is rung instead.
  expect(b.app.calls.live).toBeUndefined();
  b.wire.mend();
  await a.clock.skip(longestPause);
  expect(b.screen.texts).toEqual([expect.stringContaining("Incoming call")]);
});

test("the peer's other device doesn't ring when somebody is added to a call that was answered elsewhere", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  await befriendAll(a, b, c);
  const tablet = await b.another();
  tablet.screen.allowed = true;
  await ring(a, b);
  await pickUp(b);
  // Counted after `b` has answered, so that the ring of the first call is included. An equal
  // number later means that the tablet got nothing new from the move.
  const rung = tablet.screen.all.length;
  await a.app.calls.people.addToOneToOneCall([idOf(c)]);
  await untilHeard(a);
  expect([heardBy(a, b), tablet.screen.all.length]).toEqual([["1", "0"], rung]);
});

test("only one call has the microphone, whichever came first", async () => {
  const [a, b, c] = await talking();
  const gid = await makeGroup(c, [a, b]);
  // First direction: the call between two is there already, so a group call can't start beside it.
  expect(await groupEngineOf(a).start(gid)).toBe(false);
  await groupEngineOf(c).start(gid);
  await a.clock.settle();
  expect(await a.app.calls.joining.joinOrExplain(gid)).toBe(
    "You are already in another call — leave it to join this one.",
  );
  await a.app.calls.engine.hangUp();
  await untilHeard(a);
  // The same request works as soon as the call between two is over, so it was only that call which
  // stood in the way.
  expect(await a.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await a.clock.skip(seconds(3));
  await ring(b, a);
  // Second direction: `a` is in the group call now. A call from `b` is turned down as busy, and
  // the engine of `a` stays idle throughout.
  expect([a.app.calls.engine.phase, b.app.calls.engine.endReason]).toEqual(["idle", "busy"]);
  await a.app.calls.engine.startCall(idOf(b));
  // A call that `a` tries to make is held back too. A second one would show up here as another
  // open microphone.
  expect(a.rtc.open).toEqual(["microphone"]);
});
