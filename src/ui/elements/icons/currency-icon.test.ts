/*
 * Checks the icon for codes in small letters, with spaces around them, from a list's second line,
 * unlisted, empty or undefined.
 */
import { expect, test } from "vitest";
import { currencyIconForRegion } from "./currency-icon.ts";

test.each([
  [" gb ", "currencyPound"],
  ["de", "euro"],
  ["EG", "currencyPound"],
  ["BR", "attachMoney"],
  ["FM", "attachMoney"],
  ["SE", "payments"],
  ["", "payments"],
  [undefined, "payments"],
])("money in %j is drawn as %s", (region, icon) => {
  expect(currencyIconForRegion(region)).toBe(icon);
});
