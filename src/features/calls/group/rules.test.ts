/*
 * Pins down the rules of a group call with plain values, so no connection is opened and no clock
 * is read. A message is first planned into groups of recipients, each with its own way of waking
 * them. Sessions are then ordered by the time they carry, an offer is judged against the state of
 * its leg, and a broken leg is taken through its attempts at repair. The fixtures are shared
 * between rows, so changing one shifts several expected results.
 */
import { expect, test } from "vitest";
import { callCid } from "../engine/signalling/call-id.ts";
import { judgeGroupOffer, recoveryDelay, recoveryStep } from "./mesh/leg-rules.ts";
import { planGroupCallFanOut } from "./signalling/fan-out-plan.ts";
import { isOlderNonce, newNonce, nonceMs } from "./signalling/session-nonce.ts";

/**
 * Ada is in the call but not among the others, so no plan names her. Bea has joined, Dan has
 * responded without being in the call, and Cleo has done neither: that is why ending a ringing
 * call wakes Cleo alone.
 */
const call = {
  others: ["bea", "cleo", "dan"],
  participants: new Set(["ada", "bea"]),
  responded: new Set(["ada", "bea", "dan"]),
};
const everyone = call.others;

test.each([
  [{ kind: "offer", to: "eve" }, []],
  [{ kind: "invite", to: "bea" }, [{ recipients: ["bea"], wake: "call", ring: true }]],
  [{ kind: "ice", to: "cleo" }, [{ recipients: ["cleo"], wake: "call" }]],
  [{ kind: "probe", to: "cleo" }, [{ recipients: ["cleo"], wake: "none" }]],
  [{ kind: "decline" }, [{ recipients: ["bea"], wake: "none" }]],
  [{ kind: "gmute" }, [{ recipients: everyone, wake: "none" }]],
  [{ kind: "leave", end: true }, [{ recipients: everyone, wake: "none" }]],
  [
    { kind: "leave", end: true, ringing: true },
    [
      { recipients: ["cleo"], wake: "call", ringEnd: true },
      { recipients: ["bea", "dan"], wake: "none" },
    ],
  ],
  [
    { kind: "leave" },
    [
      { recipients: ["bea"], wake: "call" },
      { recipients: ["cleo", "dan"], wake: "none" },
    ],
  ],
] as const)("%j reaches whom it concerns, and wakes only them", (words, fans) => {
  expect(planGroupCallFanOut(words, call)).toEqual(fans);
});

test("an invitation to all wakes them only when it is told to, and a decline goes nowhere in an unknown call", () => {
  const unknown = { ...call, participants: new Set<string>(), responded: new Set<string>() };
  const ring = { recipients: everyone, ring: true };
  expect(planGroupCallFanOut({ kind: "invite" }, unknown, "call")).toEqual([{ ...ring, wake: "call" }]);
  expect(planGroupCallFanOut({ kind: "invite" }, unknown)).toEqual([{ ...ring, wake: "none" }]);
  expect(planGroupCallFanOut({ kind: "decline" }, unknown)).toEqual([]);
});

// Equal times make neither session older, and a time that can't be read on either side gives
// false.
test.each([
  ["10.a", "11.b", true],
  ["11.a", "11.b", false],
  ["12.a", "11.b", false],
  ["x.a", "11.b", false],
  ["10.a", "x", false],
])("whether the session %s is older than %s: %s", (one, other, isOlder) => {
  expect(isOlderNonce(one, other)).toBe(isOlder);
});

test("a session says when it began, and two that begin at once differ", () => {
  const one = newNonce(1234);
  const other = newNonce(1234);
  expect([nonceMs(one), one === other, callCid(one).length]).toEqual([1234, false, 16]);
});

/**
 * An offer of this kind loses to a pending one of our own, yet replaces a settled connection.
 */
const fresh = { fresh: true, keepsOwn: true };
const renewed = { fresh: false, keepsOwn: false };
const connected = { hasConnection: true, offerPending: false, hasRemote: true };

test.each([
  ["apply", undefined, fresh],
  ["apply", { ...connected, hasConnection: false }, fresh],
  ["ignore", { ...connected, offerPending: true }, fresh],
  ["replace", { ...connected, offerPending: true }, renewed],
  ["replace", connected, fresh],
  ["apply", connected, renewed],
] as const)("the verdict is to %s, for a leg %j and an offer %j", (verdict, leg, offer) => {
  expect(judgeGroupOffer(leg, offer)).toBe(verdict);
});

test("whoever opened a leg repairs it, the other waits, and both give up after 80 seconds", () => {
  const steps = (offerer: boolean, hasRemote = true) =>
    Array.from({ length: 6 }, (_, attempt) => recoveryStep(attempt, { hasRemote, offerer }));
  expect(steps(true)).toEqual(["iceRestart", "rebuild", "rebuild", "rebuild", "rebuild", "giveUp"]);
  // Without a remote side, attempts 0, 2 and 4 wait, and only 1 and 3 rebuild.
  expect(steps(true, false)).toEqual(["wait", "rebuild", "wait", "rebuild", "wait", "giveUp"]);
  expect(steps(false)).toEqual(["wait", "wait", "wait", "wait", "wait", "giveUp"]);
  // Attempt 5 gives up, so only the delays of attempts 0 to 4 count towards the 80.
  expect([0, 1, 2, 3, 4].reduce((sum, attempt) => sum + recoveryDelay(attempt), 0)).toBe(80);
});
