/*
 * Fixes the safety number of two made-up people to known digits, so a change to the hashing shows
 * up here, and checks how it is laid out for reading.
 */
import { expect, test } from "vitest";
import { safetyNumber } from "./safety-number.ts";

const ann = { id: "ann", key: new Uint8Array(32).fill(1), pqKey: new Uint8Array(1952).fill(3) };
const bob = { id: "bé", key: new Uint8Array(32).fill(2), pqKey: new Uint8Array(1952).fill(4) };

test("both people see the same number, and post-quantum keys count when both have one", () => {
  const classical = "285888714604777761482194363198982331789130972524904887863107";
  const both = "037437110601039843941003114443149196072547316037240877957598";
  // Bob has no post-quantum key here, so Ann's is ignored too; otherwise the two sides could hash
  // different keys.
  expect(safetyNumber.compute(ann, { ...bob, pqKey: undefined })).toBe(classical);
  expect(safetyNumber.compute({ ...bob, pqKey: undefined }, ann)).toBe(classical);
  expect(safetyNumber.compute(ann, bob)).toBe(both);
  expect(safetyNumber.compute(bob, ann)).toBe(both);
});

test("it is read in groups of five, four on a line", () => {
  const line = "12345  12345  12345  12345";
  expect(safetyNumber.format("12345".repeat(12))).toBe([line, line, line].join("\n"));
  // A separator goes only between groups, so none trails.
  expect(safetyNumber.format("1234567")).toBe("12345  67");
});
