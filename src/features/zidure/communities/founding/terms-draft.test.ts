/*
 * Checks how typed text becomes a name and prices, and how the prices decide whether the second
 * step is complete. The functions are pure, so no window is needed.
 */
import { expect, test } from "vitest";
import { draftOf, isComplete, nameIn, termsIn } from "./terms-draft.ts";

test.each([
  ["My_Club!", "my_club"],
  [":::sea people", "seapeople"],
  ["a".repeat(30), "a".repeat(24)],
])("a name is made of %j", (typed, name) => {
  expect(nameIn(typed)).toBe(name);
});

test.each([
  [{ once: "0", month: "", year: "abc" }, [undefined, undefined, undefined], false],
  [{ once: " 30 ", month: "1.5", year: "-4" }, [30, undefined, undefined], true],
  [{ once: "", month: "9".repeat(30), year: "300" }, [undefined, undefined, 300], true],
])("of the prices %j only whole ones count, and only while it is paid for", (prices, offered, goesOn) => {
  const draft = { ...draftOf(undefined), isPaid: true, prices };
  // The values come in the order in which termsIn writes them: once, month, year.
  const read = Object.values(termsIn(draft).prices);
  const free = Object.values(termsIn({ ...draft, isPaid: false }).prices);
  expect([read, isComplete[1]?.(draft), free]).toEqual([offered, goesOn, Array(3).fill(undefined)]);
});
