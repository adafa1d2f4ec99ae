/*
 * Decodes the text of a call card, encodes the result and compares the texts exactly, key order
 * included.
 */
import { expect, test } from "vitest";
import { decodeCallCard, encodeCallCard } from "./call-card.ts";

const full =
  '{"v":1,"call":"c","video":true,"in":true,"why":"busy","ok":true,"dur":7,"ts":9,"att":2,"end":11}';

// A flag of the wrong type becomes false, but a wrong `why` or `ts` rejects the whole card.
test.each([
  [full, full],
  [
    '{"call":"c","ok":1,"in":"true","dur":75.9,"other":1}',
    '{"v":1,"call":"c","video":false,"in":false,"why":"hangup","ok":false,"dur":75,"ts":0}',
  ],
  ["{}", undefined],
  ["[", undefined],
  ['{"call":"c","why":3}', undefined],
  ['{"call":"c","ts":"9"}', undefined],
])("the card %s is written back as %s", (text, written) => {
  const card = decodeCallCard(text);
  expect(card && encodeCallCard(card)).toBe(written);
});
