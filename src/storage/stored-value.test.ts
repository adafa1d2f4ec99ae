/*
 * Checks that maps by id come back unchanged, and that unreadable entries are dropped one by one
 * while broken JSON gives an empty map.
 */
import { expect, test } from "vitest";
import { integerMap, textSetMap } from "./stored-value.ts";

test("records by id survive any id, and what can't be read is left out", () => {
  const seen = new Map([
    ["__proto__", 2],
    ["b", 1],
  ]);
  expect(integerMap.decode(integerMap.encode(seen))).toEqual(seen);
  expect(integerMap.decode('{"a":1.9,"b":"2"}')).toEqual(new Map([["a", 1]]));
  expect(textSetMap.decode('{"a":["x",7],"b":{}}')).toEqual(new Map([["a", new Set(["x", "7"])]]));
  expect(integerMap.decode("[").size).toBe(0);
});
