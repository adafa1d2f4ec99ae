/*
 * Checks the country read from a language tag, if any.
 */
import { expect, test } from "vitest";
import { countryOf } from "./country.ts";

// Intl.Locale itself replaces the retired region BU with MM.
test.each([
  ["en-IN", "IN"],
  ["zh-Hant-TW", "TW"],
  ["my-BU", "MM"],
  ["en-US@posix", "US"],
  ["de", undefined],
  ["C", undefined],
])("a device set to %s is in %s", (language, country) => {
  expect(countryOf({ language })).toBe(country);
});
