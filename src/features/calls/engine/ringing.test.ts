/*
 * Plays whole calls between simulated phones and checks what each side is left with: its phase,
 * its end reason, the devices still open and the log. Most tests make two friends, start a call
 * with `ring`, answer it with `pickUp`, and then move time by one phone's clock, on which the
 * other phone's timers are expected to run out too. `followCalls` is attached before the call so
 * that it collects each end with its duration, and `forge` sends a hand-made message from its
 * first phone to its second. Nothing waits in real time, so each step must settle or skip before
 * its outcome is read.
 */
import { expect, test } from "vitest";
import { blockAudio, blockMessages, blockVideo } from "#features/people/contacts/blocks.ts";
import {
  engineOf,
  followCalls,
  forge,
  inCall,
  phasesOf,
  pickUp,
  ring,
  untilConnected,
} from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { type Phone, type PhoneOptions, phones } from "#test/phone.ts";
import type { CallEngine } from "./call-engine.ts";

/**
 * Without an account this gives an empty string, so a phone has to be registered before it is
 * passed here.
 */
const accountOf = (phone: Phone) => phone.app.relayAccountId ?? "";
/**
 * Undefined both when there is no live call and when the live one plays nothing, as during a talk.
 */
const toneOf = (phone: Phone) => engineOf(phone).live?.scope.tone;
const description = { type: "offer", sdp: JSON.stringify({ search: 0, lanes: ["audio", "video"] }) };

/** Somebody else who has a chat with this phone. */
async function anotherFriendOf(phone: Phone, how?: PhoneOptions): Promise<Phone> {
  // Registering comes first, since `accountOf` needs the account for the contacts below.
  const friend = await phone.beside(how);
  await friend.register();
  // Each adds the other. With only one side added, the caller would count as a stranger, whose
  // calls and declines are handled differently.
  await friend.app.contacts.addContact("", "", accountOf(phone));
  await phone.app.contacts.addContact("", "", accountOf(friend));
  await phone.clock.settle();
  return friend;
}

/** A further device of the callee, which the caller has heard of. */
async function anotherDeviceOf(callee: Phone, caller: Phone): Promise<Phone> {
  const device = await callee.another();
  await device.app.contacts.addContact("", "", accountOf(caller));
  await device.clock.settle();
  return device;
}

test("a call rings, connects under one key, and ends with the same duration on both sides", async () => {
  const { a, b } = await friends();
  const atA = followCalls(a);
  const atB = followCalls(b);
  await ring(a, b);
  // The callee's list of open devices is empty: ringing alone mustn't open the microphone.
  expect([toneOf(a), toneOf(b), b.rtc.open]).toEqual(["ringback", "ring", []]);
  // The offer's time is in whole seconds while the clock gives milliseconds, hence the division
  // and the cut.
  expect(engineOf(a).current?.offerTs).toBe(Math.trunc(a.clock.now() / 1000));

  await pickUp(b);
  expect([...phasesOf(a, b), toneOf(a), toneOf(b)]).toEqual(["active", "active", undefined, undefined]);
  // The length is checked before the two keys are compared, or two missing keys would pass as
  // equal.
  expect(a.rtc.connection.frameKey).toHaveLength(32);
  expect(b.rtc.connection.frameKey).toEqual(a.rtc.connection.frameKey);

  await a.clock.skip(minutes(2));
  await engineOf(a).hangUp();
  await a.clock.settle();
  // Whoever hangs up is free at once, while the other side keeps an end screen. The two minutes
  // skipped above are the 120 in both logs.
  expect(phasesOf(a, b)).toEqual(["idle", "ended"]);
  expect([atA, atB]).toEqual([["hangup 120"], ["hangup 120"]]);
  expect([a.rtc.open, b.rtc.open, b.rtc.connection.state]).toEqual([[], [], "closed"]);
  // While its end screen shows, b can't start another call: both phases stay as they were. A
  // further 2200 ms later the screen is gone.
  await ring(b, a);
  expect(phasesOf(a, b)).toEqual(["idle", "ended"]);
  await a.clock.skip(2200);
  expect(phasesOf(a, b)).toEqual(["idle", "idle"]);
});

// Each row gives what happens while it rings, the second at which the call must end, and patterns
// for the end at the caller and at the callee. An end is written as its reason and the seconds
// talked, so "noAnswer 0" never connected.
test.each<[string, (a: Phone, b: Phone) => unknown, number, string, string]>([
  ["nobody answers", () => {}, 45, "noAnswer 0", "noAnswer 0"],
  ["the callee declines", (_, b) => engineOf(b).reject(), 0, "declined 0", "declined 0"],
  ["the caller gives up", (a) => engineOf(a).hangUp(), 0, "hangup 0", "noAnswer 0"],
  [
    "the caller blocks the callee",
    (a, b) => a.app.blocks.setBlocked(accountOf(b), true),
    0,
    "hangup 0",
    "noAnswer 0",
  ],
  [
    "the caller blocks all of the callee's messages and calls while they talk",
    async (a, b) => {
      await pickUp(b);
      // The flags are set one after the other, yet the row expects a single "hangup 0": blocking
      // piece by piece must end the call once, not once for each flag.
      for (const part of [1, 2, 4]) await a.app.blocks.setBlockFlag(accountOf(b), part, true);
    },
    0,
    "hangup 0",
    "hangup 0",
  ],
  ["the callee's computer is never unlocked", (_, b) => engineOf(b).holdForUnlock(), 62, "", "noAnswer 0"],
  // Whoever gives up first tells the other.
  ["no path is found", withoutPath, 30, "(failed|hangup) 0", "(failed|hangup) 0"],
])("both sides are free again when %s", async (_, happen, after, atCaller, atCallee) => {
  const { a, b } = await friends();
  const atA = followCalls(a);
  const atB = followCalls(b);
  await ring(a, b);
  await happen(a, b);
  if (after > 0) {
    // Stops one second short to prove that nothing ends early. For 45 this looks at second 44,
    // then at 45. Rows with 0 skip this and get one second to finish.
    await a.clock.skip(seconds(after - 1));
    expect([atA, atB]).toEqual([[], []]);
  }
  await a.clock.skip(seconds(1));
  // Several ends would be joined by a comma and fail the anchored pattern. The empty pattern of
  // the unlock row says that at 62 s the callee has given up and the caller has not ended yet.
  expect([atA.join(), atB.join()]).toEqual([
    expect.stringMatching(`^${atCaller}$`),
    expect.stringMatching(`^${atCallee}$`),
  ]);
  // Six more seconds cover the end screens, and the caller in the unlock row that was still
  // waiting. By then no device may be open on either side.
  await a.clock.skip(seconds(6));
  expect([...phasesOf(a, b), ...a.rtc.open, ...b.rtc.open]).toEqual(["idle", "idle"]);
});

/**
 * A function declaration is hoisted, so the table above can name it. The path is taken away at
 * both phones before the callee accepts, so the connection is tried but can't come about.
 */
function withoutPath(a: Phone, b: Phone): Promise<void> {
  a.rtc.hasPath = false;
  b.rtc.hasPath = false;
  return engineOf(b).accept();
}

test("a refused microphone keeps its notice for 7 s, and doesn't leave the caller ringing", async () => {
  const { a, b } = await friends();
  b.rtc.devices.microphone = "refused";
  await ring(a, b);
  await pickUp(b);
  // The callee's `cameraRefused` is also set for a microphone. The caller learns only that the
  // call failed, not that a device was refused.
  expect([engineOf(a).endReason, engineOf(a).cameraRefused, engineOf(b).cameraRefused]).toEqual([
    "failed",
    false,
    true,
  ]);
  // After 6 s the caller's end screen has gone, but the callee's is still there, since its notice
  // has to be read.
  await a.clock.skip(seconds(6));
  expect(phasesOf(a, b)).toEqual(["idle", "ended"]);
});

test("a call that can't leave since the disk is full says so, long enough to be read", async () => {
  const { a, b } = await friends();
  a.disk.fill();
  await engineOf(a).startCall(accountOf(b));
  // The callee stays idle because no offer ever reached it. An end screen of the usual length
  // would be over after these 6 s.
  await a.clock.skip(seconds(6));
  expect([phasesOf(a, b), engineOf(a).lackedRoom]).toEqual([["ended", "idle"], true]);
});

test("a microphone that opens after its call has ended is closed, and disturbs no later call", async () => {
  const { a, b } = await friends();
  // `ask` holds the microphone request open until the function it returns is called. That is why
  // the call below is started without awaiting it.
  const allow = a.rtc.ask();
  void engineOf(a).startCall(accountOf(b), true);
  await engineOf(a).hangUp();
  await ring(b, a);
  // The answer to the first call's request comes while the second call rings. Only one microphone
  // may be open at the end, that of the second call; the late one has to be closed.
  allow();
  await pickUp(a);
  expect([...phasesOf(a, b), ...a.rtc.open]).toEqual(["active", "active", "microphone"]);
});

test("of a callee's devices the first to answer wins, and the others miss nothing", async () => {
  const { a, b } = await friends();
  const tablet = await anotherDeviceOf(b, a);
  const laptop = await anotherDeviceOf(b, a);
  const ends = [tablet, laptop].map(followCalls);
  await ring(a, b);
  expect(phasesOf(b, tablet, laptop)).toEqual(["incoming", "incoming", "incoming"]);

  // The tablet begins to accept but hangs at its microphone request, so the other device overtakes
  // it. Its request is granted only after the call is taken.
  const allow = tablet.rtc.ask();
  void engineOf(tablet).accept();
  await pickUp(b);
  allow();
  // A failure reported by a device that lost the race mustn't end the talk that the winner has
  // with the caller.
  await forge(tablet, a, { kind: "end", reason: "failed", aid: "00000000" });
  expect(phasesOf(a, b, tablet, laptop)).toEqual(["active", "active", "idle", "idle"]);
  // The losing devices note that the call was answered elsewhere, so it isn't shown there as
  // missed, and the tablet's late microphone is closed again.
  expect([...ends.flat(), ...tablet.rtc.open]).toEqual(["answeredElsewhere 0", "answeredElsewhere 0"]);
});

test("a device that can't answer leaves the others ringing, and the last one ends the call", async () => {
  const { a, b } = await friends();
  const tablet = await anotherDeviceOf(b, a);
  for (const device of [b, tablet]) device.rtc.devices.microphone = "missing";
  await ring(a, b);
  await pickUp(b);
  // Still within the 45 s for which a call rings. The first device's failed attempt is no longer
  // counted as accepting, and the tablet rings on.
  await a.clock.skip(seconds(35));
  expect([...phasesOf(a, tablet), engineOf(a).current?.peerAccepting]).toEqual([
    "outgoing",
    "incoming",
    false,
  ]);
  await pickUp(tablet);
  expect(engineOf(a).endReason).toBe("failed");
});

test("two who call each other at once have one call, which is logged once", async () => {
  const { a, b } = await friends();
  const ends = [a, b].map(followCalls);
  // Nobody picks up here: as both users wanted the call, the two offers merge into one that
  // connects by itself. One entry for each side proves that the dropped offer isn't logged as a
  // call of its own.
  await Promise.all([ring(a, b), ring(b, a)]);
  await a.clock.skip(untilConnected);
  expect(phasesOf(a, b)).toEqual(["active", "active"]);
  await engineOf(a).hangUp();
  await a.clock.settle();
  expect([...ends, a.rtc.open, b.rtc.open]).toEqual([["hangup 0"], ["hangup 0"], [], []]);
});

// Two calls that cross connect by themselves, which would open devices without a further click.
// Each row is a case where the user hasn't given what the peer's video call would need, so it has
// to ring instead.
test.each<[string, boolean, (engine: CallEngine) => unknown]>([
  ["a camera that the user's own call never had", false, () => {}],
  ["a camera that the user has turned off", true, (engine) => engine.toggleVideo()],
  ["a microphone that the user has muted", true, (engine) => engine.live?.devices.toggleMute()],
])("calling back while it rings doesn't open %s", async (_, video, holdBack) => {
  const { a, b } = await friends();
  await ring(a, b, video);
  await holdBack(engineOf(a));
  await forge(b, a, { kind: "offer", callId: "z", sdp: description, video: true });
  // The phase has turned from outgoing to incoming: the own call gave way, and its devices were
  // closed until the user answers.
  expect([engineOf(a).phase, a.rtc.open]).toEqual(["incoming", []]);
});

test("a callee can't keep the caller's microphone waiting for good, nor connect to it without answering", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  await forge(b, a, { kind: "sreoffer", sdp: description });
  // The caller's connection still waits for the answer to its own offer, so the peer's offer was
  // not taken up.
  expect(a.rtc.connection.signalling).toBe("own offer");
  // Each `accepting` prolongs the wait: the caller still rings after 60 s and 120 s, where a plain
  // call ends at 45 s. At 180 s it gives up although the last message is only a minute old.
  for (let minute = 0; minute < 3; minute++) {
    expect(engineOf(a).phase).toBe("outgoing");
    await forge(b, a, { kind: "accepting", wait: "unlock" });
    await a.clock.skip(minutes(1));
  }
  expect([engineOf(a).endReason, a.rtc.open]).toEqual(["noAnswer", []]);
});

test("a call goes on whatever a third account, or a peer's stray offers and candidates, say", async () => {
  const { a, b } = await inCall();
  const cleo = await anotherFriendOf(b);
  await forge(cleo, b, { kind: "end", reason: "hangup" });
  await forge(cleo, b, { kind: "offer", sdp: description });
  await forge(a, b, { kind: "reoffer", sdp: description });
  await forge(a, b, { kind: "offer", callId: "z" });
  const cands = Array.from({ length: 1000 }, (_, n) => ({ candidate: `c${n}` }));
  // Ten batches of 1000 make 10,000 candidates, of which 256 are kept, as checked below. Without a
  // limit a peer could fill the memory.
  for (let batch = 0; batch < 10; batch++) await forge(a, b, { kind: "ice_batch", cands });
  await ring(cleo, b);

  expect([...phasesOf(a, b), engineOf(cleo).endReason]).toEqual(["active", "active", "busy"]);
  // The forged offers name a video lane too, yet the callee's camera stays shut and the call
  // remains one of sound.
  expect([b.rtc.open, engineOf(b).current?.video]).toEqual([["microphone"], false]);
  expect(b.rtc.connection.candidates).toHaveLength(256);
});

test("what outruns its offer counts for its sender's call alone", async () => {
  const { a, b } = await friends();
  const cleo = await anotherFriendOf(b);
  // The end overtakes its offer, so it has to be remembered: the offer that follows mustn't ring
  // for a call that is already over.
  await forge(a, b, { kind: "end", callId: "over" });
  await forge(a, b, { kind: "offer", callId: "over", sdp: description });
  expect(engineOf(b).phase).toBe("idle");

  // Cleo uses the same call id as the other caller. Early messages must be kept by sender as well
  // as by id, or her end would stop his call and her candidate would join it.
  await forge(cleo, b, { kind: "end", callId: "1" });
  await forge(cleo, b, { kind: "ice", callId: "1", cand: { candidate: "cleo's" } });
  await forge(a, b, { kind: "ice", callId: "1", cand: { candidate: "early" } });
  await forge(a, b, { kind: "offer", callId: "1", sdp: description });
  await pickUp(b);
  expect(b.rtc.connection.candidates.map(({ candidate }) => candidate)).toEqual(["early"]);
});

test("a call that can't leave this computer fails, and doesn't seem to ring", async () => {
  const { a, b } = await friends();
  a.wire.cut();
  // Restarted with the line cut, the phone has no connection over which the offer could leave.
  await a.restart();
  await ring(a, b);
  expect([engineOf(a).endReason, toneOf(a)]).toEqual(["failed", undefined]);
});

test.each([
  ["", 0],
  [" at a computer whose clock is ahead, and a fresh one rings there as long as elsewhere", minutes(2)],
])("an offer that waited at the relay doesn't ring%s", async (_, clockLead) => {
  const [a] = await phones(1, { registered: true });
  const b = await anotherFriendOf(a, { clockLead });
  b.screen.allowed = true;
  await ring(a, b);
  // At 44 s it still rings, and at 48 s it is missed, even where the clock is two minutes ahead.
  // Judged by that clock alone, a fresh offer would look 120 s old and never ring.
  await a.clock.skip(seconds(44));
  expect(engineOf(b).phase).toBe("incoming");
  await a.clock.skip(seconds(4));
  expect(b.screen.texts).toEqual([expect.stringContaining("issed")]);

  const refused: string[] = [];
  // Followed only from here on, so the first call isn't in the list. A ring would add "rang" to
  // it, so "stale" alone proves that the late offer made no sound.
  engineOf(b).follow({ ringOver: (why) => refused.push(why), tone: () => refused.push("rang") });
  b.wire.cut();
  await ring(a, b);
  await a.clock.skip(minutes(2));
  b.wire.mend();
  await a.clock.skip(minutes(1));
  expect(refused).toEqual(["stale"]);
});

test("a kind of call that is blocked meets a busy line, and the other kind rings", async () => {
  const { a, b } = await friends();
  await b.app.blocks.setBlockFlag(accountOf(a), blockVideo, true);
  await ring(a, b, true);
  expect([engineOf(a).endReason, engineOf(b).phase]).toEqual(["busy", "idle"]);
  // Lets the caller's end screen pass, since no new call starts while it shows.
  await a.clock.skip(seconds(3));
  await ring(a, b);
  expect(engineOf(b).phase).toBe("incoming");
});

test("a stranger hears nothing of a declined call, and an accepted one accepts their request", async () => {
  const [a, b] = await phones(2, { registered: true });
  await a.app.contacts.addContact("", "", accountOf(b));
  await say(a, b, "Hello");
  await ring(a, b);
  engineOf(b).reject();
  await a.clock.settle();
  // The caller still sees its call ringing: telling a stranger of the decline would reveal that
  // somebody is there. The request stays open too.
  expect([engineOf(a).phase, b.app.requests.isRequest(accountOf(a))]).toEqual(["outgoing", true]);

  // Longer than the 45 s of ringing, so the first call is over before the next.
  await a.clock.skip(minutes(1));
  await ring(a, b);
  await pickUp(b);
  expect([...phasesOf(a, b), b.app.requests.isRequest(accountOf(a))]).toEqual(["active", "active", false]);
});

test("a friend's invite lets its holder call before anybody has written, and nobody else", async () => {
  const [a, b, stranger] = await phones(3, { registered: true });
  const invite = b.app.invites.myInvite();
  if (!invite) throw new Error("no invite");
  await a.app.contacts.addContactFromInvite(invite);
  // The same invite with another `preAuth`: holding the rest of it must not be enough to ring.
  await stranger.app.contacts.addContactFromInvite({ ...invite, preAuth: "made up" });
  await ring(stranger, b);
  // A valid invite doesn't get past a block, whether of messages or of sound calls. Each flag is
  // cleared again, so that the two are tested one at a time.
  for (const part of [blockMessages, blockAudio]) {
    await b.app.blocks.setBlockFlag(accountOf(a), part, true);
    await ring(a, b);
    await a.clock.skip(minutes(1));
    await b.app.blocks.setBlockFlag(accountOf(a), part, false);
  }
  // None of the refused calls may have made its caller a contact. The call below then shows that
  // the refused attempts haven't used up the invite.
  const known = [stranger, a].filter((one) => b.app.contacts.hasContact(accountOf(one)));
  expect([engineOf(b).phase, known]).toEqual(["idle", []]);

  await ring(a, b);
  await pickUp(b);
  expect([...phasesOf(a, b), b.app.requests.isRequest(accountOf(a))]).toEqual(["active", "active", false]);
});

test("locking tells the peer before the connection goes, and leaves no end screen", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  await a.app.accounts.teardownSession();
  // No time is skipped, so the peer's end comes from a message and not from a timeout. That
  // message has to leave before the session is torn down.
  await a.clock.settle();
  expect([...phasesOf(a, b), ...a.rtc.open]).toEqual(["idle", "ended"]);
});

test.each<[string, (b: Phone) => Promise<unknown>]>([
  ["is reloaded", (b) => b.restart()],
  ["crashes", (b) => b.kill().then(() => b.start())],
  [
    "was none, but background work",
    async (b) => {
      await b.stop();
      b.rtc.available = true;
      await b.start();
    },
  ],
])("a call rings on when its window %s, and can be answered", async (how, comeBack) => {
  const { a, b } = await friends();
  // In the background row the first process can't hold calls at all. It must leave the offer for
  // the window that opens later, not use it up.
  b.rtc.available = !how.includes("background");
  await ring(a, b);
  await a.clock.skip(seconds(10));
  await comeBack(b);
  await a.clock.settle();
  expect(phasesOf(a, b)).toEqual(["outgoing", "incoming"]);
  await pickUp(b);
  // The log is still empty: coming back mustn't note the interrupted ringing as a missed call.
  expect([phasesOf(a, b), b.app.calls.log.entries.length]).toEqual([["active", "active"], 0]);
});

test.each<[string, (a: Phone, b: Phone) => Promise<Phone>]>([
  ["rings", async (a) => a],
  [
    "is being answered",
    async (_, b) => {
      // The function that grants the microphone is dropped, so the callee stays in the middle of
      // answering until it is killed.
      b.rtc.ask();
      void engineOf(b).accept();
      await b.clock.settle();
      return b;
    },
  ],
])("nobody waits for a window that crashes while its call %s", async (_, reach) => {
  const { a, b } = await friends();
  await ring(a, b);
  const crashing = await reach(a, b);
  await crashing.kill();
  await crashing.start();
  // Much less than the 45 s of ringing, so both are freed by what the restarted window says and
  // not by the usual timeout.
  await a.clock.skip(seconds(5));
  expect(phasesOf(a, b)).toEqual(["idle", "idle"]);
});

test("a talk goes on at the device that took it over from one that has crashed, when that one is back", async () => {
  const { a, b } = await friends();
  const tablet = await anotherDeviceOf(b, a);
  await ring(a, b);
  b.rtc.ask();
  void engineOf(b).accept();
  await b.clock.settle();
  // Killed in the middle of answering, this device remembers a call that it never finished. When
  // it is back it may give up only its own attempt, not the talk that the tablet has taken over.
  await b.kill();
  await pickUp(tablet);
  expect(phasesOf(a, tablet)).toEqual(["active", "active"]);
  await b.start();
  await a.clock.skip(seconds(5));
  expect(phasesOf(a, tablet)).toEqual(["active", "active"]);
});

test("a caller who has crashed is given up by the next window, also after background work", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  await a.kill();
  // The first start is background work without calls. It must not forget the crashed call, or the
  // window after it would have nothing to give up and the callee would ring on.
  a.rtc.available = false;
  await a.start();
  await a.clock.skip(seconds(1));
  await a.stop();
  a.rtc.available = true;
  await a.start();
  await a.clock.skip(seconds(5));
  expect(phasesOf(a, b)).toEqual(["idle", "idle"]);
});

test("a call that rang when its window was closed is missed once", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  await a.clock.skip(seconds(5));
  await b.stop();
  await a.clock.skip(minutes(2));
  await b.start();
  await a.clock.skip(seconds(30));
  // The whole list is compared, so a second entry would fail, such as one for the ringing before
  // the window closed and one for the offer found afterwards.
  expect(b.app.calls.log.entries.map(({ reason }) => reason)).toEqual(["noAnswer"]);
});

test("a call that rang when its window was closed is missed although the user calls somebody before there is a connection", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  await b.stop();
  await a.clock.skip(minutes(2));
  // Without a line the restarted phone can't yet learn what became of the call, and the user's own
  // call comes in between.
  b.wire.cut();
  await b.start();
  void engineOf(b).startCall(accountOf(a));
  await a.clock.skip(seconds(1));
  await engineOf(b).hangUp();
  b.wire.mend();
  await a.clock.skip(minutes(1));
  // The user's own call may be logged too, so only incoming ones are counted.
  expect(b.app.calls.log.entries.filter(({ incoming }) => incoming)).toHaveLength(1);
});

test("a call that another device declined while this window was closed isn't missed here", async () => {
  const { a, b } = await friends();
  const tablet = await b.another();
  await ring(a, b);
  await b.stop();
  engineOf(tablet).reject();
  await a.clock.skip(minutes(2));
  // For 10 s the phone knows of a call that rang but can't hear of the decline. It must not note
  // it as missed in that time, since the truth comes once the line is back.
  b.wire.cut();
  await b.start();
  await a.clock.skip(seconds(10));
  b.wire.mend();
  await a.clock.skip(seconds(30));
  expect(b.app.calls.log.entries.map(({ reason }) => reason)).toEqual(["declined"]);
});

test("only an active call moves into a group", async () => {
  const { a, b } = await friends();
  const moved: string[] = [];
  engineOf(b).follow({ moved: (_, group) => moved.push(group) });
  await ring(a, b);
  // Refused while it rings, and the call isn't disturbed: it can still be picked up afterwards.
  expect(await engineOf(a).moveToGroup("early")).toBe(false);
  await pickUp(b);
  expect(await engineOf(a).moveToGroup("family")).toBe(true);
  await a.clock.settle();
  // Neither side shows an end screen, as the talk goes on in the group. The peer has heard of
  // "family" alone.
  expect([...phasesOf(a, b), ...moved]).toEqual(["idle", "idle", "family"]);
});
