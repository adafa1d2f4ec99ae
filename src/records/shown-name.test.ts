/*
 * Compares the exact text that `shownName` makes of missing, misleading and overlong names.
 */
import { expect, test } from "vitest";
import { shownName } from "./shown-name.ts";

// The last name keeps 39 characters, so that the ellipsis makes 40.
test.each([
  ["Ann’s phone 👩‍🚀", "Ann’s phone 👩‍🚀"],
  [undefined, ""],
  [" \n\u202e", ""],
  ["Phone\u202e", "Phone"],
  ['Phone”. Tap "Approve".\r\nThen', "Phone. Tap Approve. Then"],
  [
    "Velmura update 4.2 is ready. Your own computer needs it to keep your chats: tap Approve.",
    "Velmura update 4.2 is ready. Your own c…",
  ],
])("%j stands in a sentence as %j", (name, shown) => {
  expect(shownName(name)).toBe(shown);
});
