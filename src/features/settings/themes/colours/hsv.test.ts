/*
 * Checks both directions of the conversion: known colours against their bars, then a sample of
 * colours there and back.
 */
import { expect, test } from "vitest";
import { colourOfHsv, hsvOf } from "./hsv.ts";

// For 0xff336699 the channels are 51, 102 and 153, so the hue is 240 + 60 × (51 − 102) / 102 =
// 210.
test.each([
  [0xffff0000, { hue: 0, saturation: 1, value: 1 }],
  [0xff00ff00, { hue: 120, saturation: 1, value: 1 }],
  [0xff336699, { hue: 210, saturation: 2 / 3, value: 0.6 }],
  [0xffff00ff, { hue: 300, saturation: 1, value: 1 }],
  [0xff000000, { hue: 0, saturation: 0, value: 0 }],
])("the bars stand where %i lies", (colour, hsv) => {
  expect(hsvOf(colour)).toEqual(hsv);
});

test("a typed colour isn't changed by its way over the bars", () => {
  const changed: number[] = [];
  // Steps of 997 try about 16,800 opaque colours.
  for (let colour = 0xff000000; colour <= 0xffffffff; colour += 997)
    if (colourOfHsv(hsvOf(colour)) !== colour) changed.push(colour);
  expect(changed).toEqual([]);
});
