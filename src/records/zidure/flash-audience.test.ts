/*
 * Stored texts go through decode, encode and decode, and the result is asked about two peers.
 */
import { expect, test } from "vitest";
import { FlashAudience } from "./flash-audience.ts";

// Each row ends with the answers for ann, then ben.
test.each([
  [undefined, true, true],
  ["[", true, true],
  ['{"on":1,"mode":"constructor"}', true, true],
  ['{"on":false}', false, false],
  ['{"mode":"noOne"}', false, false],
  ['{"mode":"showOnly"}', false, false],
  ['{"mode":"showOnly","picks":["g:crew","",7]}', true, false],
  ['{"mode":"hideOnly","picks":["g:crew"]}', false, true],
])("the stored audience %s lets in the right people, also once it is stored again", (stored, ...allowed) => {
  const audience = FlashAudience.decode(FlashAudience.encode(FlashAudience.decode(stored)));
  // Ben's empty id would match the "" in the seventh row if decoding kept it.
  expect(
    [
      ["ann", "g:crew"],
      ["ben", ""],
    ].map((ids) => FlashAudience.allows(audience, ids)),
  ).toEqual(allowed);
});
