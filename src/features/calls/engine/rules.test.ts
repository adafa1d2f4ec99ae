/*
 * Checks the rules of a call one at a time, with times and reports given as plain values, so that
 * no phone, connection or timer is needed. The cases follow an offer from its verdict and its
 * ringing time to the clock of the talk, then cover what is measured and logged, and how raw
 * messages are read. Many rows sit right at a limit, so a changed constant shows up here first.
 */
import { expect, test } from "vitest";
import { CallClock } from "./call-clock.ts";
import { candidateFacts, fingerprintOf } from "./connection/log-facts.ts";
import { readingOf } from "./connection/statistics.ts";
import { ageOfOffer, judgeOffer, ringSecondsLeft } from "./offer-rules.ts";
import { readCallMessage } from "./signalling/call-messages.ts";

/**
 * One second too old: an offer of 60 s still rings in the table below.
 */
const stale = { age: { seconds: 61, by: "relay" } } as const;

// The offer has id 5 and the own call id 1 unless a row says otherwise. When two calls cross, the
// higher id stays: own 1 loses to 5, own 9 wins. A repeat is recognised before its age is judged,
// so a known offer that is stale doesn't count as a new one.
test.each([
  ["ring", {}, undefined],
  ["ring", { age: { seconds: 60, by: "relay" } }, undefined],
  ["over", { isOver: true }, undefined],
  ["stale", stale, undefined],
  ["repeat", stale, { callId: "5", phase: "active" }],
  ["busy", {}, { peer: "cleo", callId: "5", phase: "incoming" }],
  ["busy", {}, { phase: "active" }],
  ["busy", { inGroupCall: true }, undefined],
  ["supersedes", {}, { phase: "active", reconnecting: true }],
  ["supersedes", {}, { phase: "connecting" }],
  ["glareLost", {}, { phase: "outgoing" }],
  ["glareWon", {}, { phase: "outgoing", callId: "9" }],
  ["stale", stale, { phase: "outgoing" }],
  ["stale", stale, { phase: "incoming" }],
] as const)("an offer's verdict is %s with %j during %j", (verdict, offer, live) => {
  // Without a live call this stays undefined; otherwise the row's fields come last and replace the
  // defaults.
  const own = live && { peer: "bea", callId: "1", reconnecting: false, ...live };
  expect(judgeOffer({ peer: "bea", callId: "5", isOver: false, age: undefined, ...offer }, own)).toBe(
    verdict,
  );
});

// Now is 100,000 ms. The relay's 80,000 makes the offer 20 s old and leaves 25 of 45 s. The
// caller's time is in seconds: 60 makes it 40 s old, yet 10 s are left. A time in the future can't
// give more than 45.
test.each([
  ["no time", undefined, undefined, 45],
  ["the relay's time before the caller's", 80_000, 0, 25],
  ["the caller's time", undefined, 60, 10],
  ["a caller's clock that is ahead", undefined, 500, 45],
])("an offer with %s rings for the rest of the caller's patience", (_, relayAt, ts, seconds) => {
  expect(ringSecondsLeft(ageOfOffer(100_000, relayAt, ts))).toBe(seconds);
});

test("the clock counts neither pauses nor a second start, also when it is paused at once", () => {
  const clock = new CallClock();
  clock.resume(0);
  expect(clock.displayStart(500)).toBeUndefined();
  clock.start(1000);
  clock.pause(1000);
  clock.start(2000);
  clock.resume(5000);
  // Only the time from 5000 on counts: 2999 ms are 2 whole seconds. Asked for a moment before the
  // resume, it gives 0 and nothing negative.
  expect([clock.elapsedSeconds(7999), clock.displayStart(8000), clock.elapsedMs(4000)]).toEqual([2, 5000, 0]);
});

test("the clock goes on when that of the computer is set back", () => {
  const clock = new CallClock();
  clock.start(50_000);
  clock.tick(60_000);
  // Ten seconds had been counted by the last tick. The jump back is returned, and 5 s from the new
  // time make 15.
  expect([clock.tick(1000), clock.elapsedSeconds(6000)]).toEqual([-59_000, 15]);
});

test("the clock stands still while the computer sleeps, whether it ticks again or the call ends first", () => {
  const clock = new CallClock();
  clock.start(0);
  expect(clock.tick(9000)).toBe(0);
  // Half an hour without a tick counts as sleep, so a call that ends now still lasted 9 s. The
  // tick below returns the gap and the count goes on from there.
  expect(clock.elapsedSeconds(1_809_000)).toBe(9);
  expect(clock.tick(1_809_000)).toBe(1_800_000);
  expect([clock.elapsedSeconds(1_810_000), clock.displayStart(1_810_000)]).toEqual([10, 1_800_000]);
});

test("a reading takes only sound, and the slowest of the paths in use", () => {
  // Loss is 2.9 cut to 2, and "many" is ignored; received is 40 + 2. The remote loss is a fraction
  // of 256, so 25.6 gives 0.1. The round trip is the larger of 0.2 and 0.3, without the video and
  // the failed pair.
  expect(
    readingOf([
      { type: "inbound-rtp", kind: "audio", packetsLost: 2.9, packetsReceived: "40" },
      { type: "inbound-rtp", mediaType: "audio", packetsLost: "many", packetsReceived: 2 },
      { type: "inbound-rtp", kind: "video", packetsLost: 99 },
      { type: "remote-inbound-rtp", kind: "audio", fractionLost: 25.6, roundTripTime: 0.2 },
      { type: "remote-inbound-rtp", kind: "video", roundTripTime: 5 },
      { type: "candidate-pair", state: "succeeded", currentRoundTripTime: 0.3 },
      { type: "candidate-pair", state: "failed", currentRoundTripTime: 9 },
    ]),
  ).toEqual({ lost: 2, received: 42, remoteLoss: 0.1, roundTrip: 0.3 });
  // Without reports the values are absent, not 0, which would read as a perfect line.
  expect(readingOf([])).toEqual({});
});

test.each([
  ["candidate:1 1 udp 1 fe80::1 9 typ host", { typ: "host", mdns: false, fam: "v6" }],
  ["candidate:1 1 udp 1 a.local 9 typ host", { typ: "host", mdns: true, fam: "v4" }],
  ["candidate:1 1 udp 1 10.0.0.1 9 typ relay", { typ: "relay", mdns: false, fam: "v4", srv_ip: "10.0.0.1" }],
  ["nonsense", { typ: "?", mdns: false, fam: "?" }],
])("the log of %s names nobody's address but a relay's", (line, facts) => {
  // The comparison is exact, so an address under any further key would fail.
  expect(candidateFacts(line)).toEqual(facts);
});

test("only the beginning of a fingerprint is logged", () => {
  // Four of the six pairs are kept, and nothing of the password line.
  expect(fingerprintOf("a=fingerprint:sha-256 AB:CD:EF:01:23:45\r\na=ice-pwd:secret")).toBe("AB:CD:EF:01");
  expect(fingerprintOf("a=ice-pwd:secret")).toBeUndefined();
});

// Undefined means that the whole message is refused. "constructor" exists on every plain object,
// so looking up a kind mustn't find it there. Bad optional fields are replaced instead, and a bad
// candidate is dropped from its batch.
test.each([
  [{ kind: "offer", sdp: "v=0" }, undefined],
  [{ kind: "sreoffer", sdp: { sdp: "m=audio\r\n".repeat(9) } }, undefined],
  [{ kind: "sreoffer", sdp: { sdp: `m=video\r\n${"a=rtcp-fb:* x\r\n".repeat(300)}` } }, undefined],
  [{ kind: "constructor" }, undefined],
  [{ kind: "end", callId: 5 }, undefined],
  [
    { kind: "offer", sdp: { type: "rollback", sdp: "" }, mk: 1, show: 0 },
    { sdp: { type: "offer" }, mk: undefined, show: true },
  ],
  [{ kind: "answer", sdp: { sdp: "" }, mk: "a key" }, { mk: false }],
  [{ kind: "netq", q: 3 }, { q: "good" }],
  [{ kind: "ice_batch", cands: [7, { candidate: "c" }] }, { cands: [{ candidate: "c", sdpMid: null }] }],
])("%j is read as %j", (fields, read) => {
  const message = readCallMessage({ callId: "1", ...fields });
  if (read) expect(message).toMatchObject(read);
  else expect(message).toBeUndefined();
});
