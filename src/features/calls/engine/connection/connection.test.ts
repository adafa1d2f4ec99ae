/*
 * Checks how a call between two simulated phones lives through lost paths, silent peers, late
 * messages and failing encryption. Time moves only by `clock.skip`, so limits can be tested to the
 * second. The tests set the state or the statistics of a fake connection, let time pass, and then
 * compare what both sides hold. In the calls made by `inCall`, `a` is the caller and `b` the
 * callee.
 */
import { expect, test } from "vitest";
import { callOf, engineOf, followCalls, forge, inCall, phasesOf, pickUp, ring } from "#test/calls/calls.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

/**
 * Does two things for each side given: it takes the path away and reports "disconnected". A side
 * that isn't named notices nothing by itself.
 */
function cutPath(...sides: Phone[]): void {
  for (const { rtc } of sides) {
    rtc.hasPath = false;
    rtc.connection.become("disconnected");
  }
}

/**
 * Collects the reason of each restart from the phone's log, oldest first. Lines that don't match
 * add nothing.
 */
function restartsOf(phone: Phone): string[] {
  return phone.log.flatMap((line) => /\] ice_restart .*"why":"(\w+)"/.exec(line)?.[1] ?? []);
}

test("a path that comes back by itself needs no restart, and the pause isn't counted", async () => {
  const { a, b } = await inCall();
  await a.clock.skip(seconds(5));
  cutPath(a);
  await a.clock.skip(seconds(1));
  // Nothing was done to `b`'s connection, so it knows of the trouble from `a`'s word.
  expect([callOf(a).reconnecting, callOf(b).peerNet]).toEqual([true, "reconnecting"]);
  a.rtc.connection.become("connected");
  await a.clock.skip(seconds(25));
  // 5 + 1 + 25 = 31 seconds have passed, and the one without a path is left out, which gives 30.
  expect([callOf(a).clock.elapsedSeconds(a.clock.now()), callOf(b).peerNet, restartsOf(a)]).toEqual([
    30,
    "good",
    [],
  ]);
});

test("a call outlasts a change of network, which leaves each connection dead in silence", async () => {
  const { a, b } = await inCall();
  await a.clock.skip(seconds(1));
  a.wire.forget();
  cutPath(a, b);
  await a.clock.skip(seconds(3));
  for (const { rtc } of [a, b]) rtc.hasPath = true;
  await a.clock.skip(seconds(20));
  expect(phasesOf(a, b)).toEqual(["active", "active"]);
});

test("the caller restarts when the callee asks", async () => {
  const { a, b } = await inCall();
  b.rtc.connection.become("failed");
  await a.clock.skip(seconds(1));
  // `b` lost its connection but logs no restart: it asks, and `a` makes the restart with the
  // reason "peer".
  expect([callOf(b).reconnecting, restartsOf(a), restartsOf(b)]).toEqual([false, ["peer"], []]);
});

test("a restart that isn't answered is made again, and the late answer to the first spoils nothing", async () => {
  const { a, b } = await inCall();
  const release = b.relay.test.hold(b.app.relayAccountId ?? "");
  cutPath(a, b);
  // Long enough for the first restart to go unanswered and a second to be made, so what is
  // released below comes late.
  await a.clock.skip(seconds(9));
  expect(restartsOf(a).at(-1)).toBe("retry");
  for (const { rtc } of [a, b]) rtc.hasPath = true;
  await release();
  await a.clock.skip(seconds(20));
  expect([...phasesOf(a, b), callOf(a).reconnecting, callOf(b).reconnecting]).toEqual([
    "active",
    "active",
    false,
    false,
  ]);
});

test("a call whose peer has vanished fails after 20 s, and frees the microphone", async () => {
  const { a, b } = await inCall();
  const ends = followCalls(b);
  await a.clock.skip(seconds(4));
  await a.kill();
  cutPath(b);
  b.wire.cut();
  // One second short of the limit: the call still stands, though `b` already knows that it is
  // offline.
  await b.clock.skip(seconds(19));
  expect([ends, callOf(b).ownNet]).toEqual([[], "offline"]);
  await b.clock.skip(seconds(1));
  // The 4 is the time talked before the cut; the 20 seconds of waiting aren't counted.
  expect([ends, b.rtc.open]).toEqual([["failed 4"], []]);
});

test("a poor network is told for as long as it lasts, and a peer that falls silent counts as good", async () => {
  const { a, b } = await inCall();
  // A round trip of 0.9 seconds. Two seconds of it don't change the verdict yet, but 22 do.
  a.rtc.connection.reports = [{ type: "candidate-pair", nominated: true, currentRoundTripTime: 0.9 }];
  await a.clock.skip(seconds(2));
  expect(callOf(a).ownNet).toBe("good");
  await a.clock.skip(seconds(20));
  expect([callOf(a).ownNet, callOf(b).peerNet]).toEqual(["poor", "poor"]);
  // `a` can no longer send word of its network, so `b` drops the old "poor" instead of keeping it.
  a.wire.cut();
  await a.clock.skip(seconds(10));
  expect(callOf(b).peerNet).toBe("good");
});

test("the caller's clock starts with the first sound when the callee's word doesn't come", async () => {
  const { a, b } = await friends();
  // Without a path `b` doesn't connect, so it doesn't send "media_up" and `a` has to find the
  // sound itself.
  b.rtc.hasPath = false;
  await ring(a, b);
  await pickUp(b);
  await a.clock.skip(seconds(3));
  expect(callOf(a)).toMatchObject({ phase: "active", connectedAt: undefined });
  a.rtc.connection.reports = [{ type: "inbound-rtp", kind: "audio", packetsReceived: 1 }];
  // The caller looks once a second, so a single packet is noticed at the next look.
  await a.clock.skip(seconds(1));
  expect(callOf(a).connectedAt).toBe(a.clock.now());
});

test("frame encryption outlasts a short failure, and both sides give it up after one of 3 s", async () => {
  const { a, b } = await inCall();
  // Reports one decrypting result on `b`, lets time pass, and tells for `a` and `b` in turn
  // whether a frame key is still set.
  const report = async (ok: boolean, ms: number) => {
    b.rtc.connection.reportFrames({ id: 1, work: "decrypt", ok });
    await a.clock.skip(ms);
    return [a, b].map(({ rtc }) => rtc.connection.frameKey !== undefined);
  };
  await report(false, 2900);
  // The success after 2.9 seconds ends that failure, so the next one counts from zero: 2 + 1
  // seconds reach the limit.
  expect(await report(true, 5000)).toEqual([true, true]);
  await report(false, 2000);
  expect(await report(false, 1000)).toEqual([false, false]);
  // Only `b` saw failures, yet `a` gives up too. The call itself goes on.
  expect([callOf(a).e2eeOff, callOf(b).e2eeOff, ...phasesOf(a, b)]).toEqual([true, true, "active", "active"]);
});

test("a key of the wrong length isn't used, and the call is answered without it", async () => {
  const { a, b } = await friends();
  const sdp = { sdp: JSON.stringify({ search: 0, lanes: ["audio"] }) };
  const answers: unknown[] = [];
  engineOf(a).follow({ control: (_, message) => message.kind === "answer" && answers.push(message.mk) });
  // The key decodes to 31 bytes.
  await forge(a, b, { kind: "offer", callId: "1", sdp, mk: btoa("k".repeat(31)) });
  await pickUp(b);
  // `b` leaves `mk` out of its answer, and it is read as false at `a`.
  expect([answers, b.rtc.connection.frameKey]).toEqual([[false], undefined]);
});
