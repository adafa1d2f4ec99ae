/*
 * Checks who may see presence under the facts that can hide it, then how a stored policy is
 * decoded, encoded and carried over from the older list.
 */
import { expect, test } from "vitest";
import { decodePolicy, encodePolicy, migrateHidden, sharesLastSeen, sharesOnline } from "./presence-rules.ts";

/**
 * Sees everything, so a row isolates the fact it overrides.
 */
const friend = { bits: 0, blocked: false, isRequest: false, sharePresence: true, shareLastSeen: true };

test.each([
  ["a friend", {}, true, true],
  ["somebody who may not know when", { bits: 2 }, true, false],
  ["somebody who may not know anything", { bits: 1 }, false, false],
  ["a blocked person", { blocked: true }, false, false],
  ["a stranger", { isRequest: true }, false, false],
  ["a friend, while nobody may know", { sharePresence: false }, false, false],
  ["a friend, while nobody may know when", { shareLastSeen: false }, true, false],
])("%s sees no more than they may", (_, facts, online, lastSeen) => {
  const viewer = { ...friend, ...facts };
  expect([sharesOnline(viewer), sharesLastSeen(viewer)]).toEqual([online, lastSeen]);
});

// Only the two lowest bits count: 4 becomes 0 and is dropped, 5 becomes 1. A string as a value
// ends the reading, so the c after it is lost, while a string as the time discards all entries.
test.each([
  ['{"p":{"a":4,"b":5,"c":2.9,"d":null},"at":7.5}', { b: 1, c: 2 }, 7],
  ['{"p":{"a":1,"b":"2","c":2},"at":7}', { a: 1 }, 7],
  ['{"p":{"a":1}}', { a: 1 }, 0],
  ['{"p":{"a":1},"at":"7"}', {}, 0],
  ["[1]", {}, 0],
  ["{", {}, 0],
  ["", {}, 0],
])("the stored policy %s hides %o", (text, bits, at) => {
  expect(decodePolicy(text)).toEqual({ bits: new Map(Object.entries(bits)), at });
});

test("a policy is kept as it was, and an older one is carried over", () => {
  const policy = { bits: migrateHidden('["a",5]'), at: 7 };
  // Objects list integer-like keys first, so 5 precedes a although the old list had a first.
  expect(encodePolicy(policy)).toBe('{"p":{"5":1,"a":1},"at":7}');
  expect(decodePolicy(encodePolicy(policy))).toEqual(policy);
  expect(migrateHidden("{}").size + migrateHidden(undefined).size).toBe(0);
});
