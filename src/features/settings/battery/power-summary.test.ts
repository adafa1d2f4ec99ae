/*
 * Pins down the summary line: a level of -1 is left out but 0 is kept, and 76.9 is cut to 76 while
 * 31.24 becomes 31.2.
 */
import { expect, test } from "vitest";
import { powerSummary } from "./power-summary.ts";

test.each([
  [undefined, "Not available on this device"],
  [{ level: -1, charging: false }, "thermal: n/a"],
  [{ level: 0, saver: true }, "0% · OS power saver on · thermal: n/a"],
  [
    { level: 76.9, charging: true, thermal: "light", tempC: 31.24 },
    "76% · charging · thermal: light · 31.2 °C",
  ],
])("%j reads %s", (facts, line) => {
  expect(powerSummary(facts)).toBe(line);
});
