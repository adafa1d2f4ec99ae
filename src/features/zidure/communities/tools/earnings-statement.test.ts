/*
 * Pins down the sentences and labels that the earnings page shows, by feeding service-shaped JSON
 * and odd texts to the functions that word them.
 */
import { expect, test } from "vitest";
import { Lang } from "#ui/language/lang.ts";
import { dayOf, monthOf, stateLineOf, statementOf, verdictOf } from "./earnings-statement.ts";

const lang = new Lang();
/**
 * Written with the service's own field names, so that statementOf is tested along with the
 * verdict.
 */
const days = { pay_from: "2026-03-01", pay_to: "2026-03-07", details_by: "2026-02-25", min: 100 };

// In the third case "odd" counts as 0, so the carried 80 decides the sentence.
test.each([
  [
    { payable: 500 },
    true,
    "It is paid between 1 Mar and 7 Mar. Your payment details must be complete by 25 Feb.",
  ],
  [
    { payable: 500 },
    false,
    "It is paid between 1 Mar and 7 Mar. Payments start once Velmura's legal checks are complete; it is kept for you until then.",
  ],
  [
    { payable: "odd", carried: 80 },
    true,
    "It is under the minimum of 100 Velm, so it is carried over and paid the first month it reaches it.",
  ],
  [{}, true, "Nothing is waiting to be paid."],
])("a balance of %o is explained", (balance, payoutsOpen, verdict) => {
  const statement = statementOf({ statement: { ...days, ...balance } }) ?? expect.fail("there is none");
  expect(verdictOf(statement, payoutsOpen, lang)).toBe(verdict);
});

// December wraps round: 12 % 12 + 1 is 1, so it is final on 5 Jan.
test.each([
  ["2026-12", "closing", 0, "Final on 5 Jan"],
  ["2026-02", "open", 20, "This month, still earning · 20 Velm taken back"],
  ["2026-01", "final", 0, "Final"],
])("the month %s, which is %s", (month, state, refunded, line) => {
  expect(stateLineOf({ month, state, refunded, net: 1 }, 5, lang)).toBe(line);
});

test("months and days that aren't any are shown as they came", () => {
  // "2026-13" has the right shape, but no month has that number.
  expect(["2026-02", "2026-13", "soon", ""].map((text) => monthOf(text, lang))).toEqual([
    "Feb 2026",
    "2026-13",
    "soon",
    "",
  ]);
  expect(dayOf("some day", lang)).toBe("some day");
});
