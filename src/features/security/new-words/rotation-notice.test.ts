/*
 * Checks which message wins when several pieces of news come together, how the time left is
 * worded, and that a successful cancel is confirmed to the user. The first two call the plain
 * functions with fixed times; the last one taps a button in a real page that shows the kit's
 * notices.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";
import { Lang } from "#ui/language/lang.ts";
import { type RotationNews, rotationLeft, rotationMessage } from "./rotation-news.ts";

const hour = 3_600_000;
const day = 86_400_000;
const lang = new Lang();
const mine = { mine: true, acked: false, commitAt: hour };
const done = { passkeyStale: false, trustedTaken: true, webSignInOff: false };

// Now is 0 in these rows, so a lock until 0 is already over. Rows that combine news fix the order:
// done beats arrived, arrived beats stopped, and stopped beats pending.
test.each<[string, RotationNews, (string | undefined)?, string[]?]>([
  ["nothing", {}],
  ["a lock that is over", { lockedUntil: 0 }],
  ["what the user knows of", { pending: { ...mine, acked: true } }],
  ["a lock", { lockedUntil: day }, "Moving to new recovery words is locked", []],
  ["an own move", { pending: mine, lockedUntil: day }, "Moving to new recovery words", ["cancel"]],
  [
    "a move that no other may follow",
    { pending: { ...mine, acked: true }, lockedUntil: day },
    "Moving to new recovery words",
    ["cancel"],
  ],
  [
    "somebody's move",
    { pending: { ...mine, mine: false } },
    "A device asked to move your account to new recovery words",
    ["ack", "veto"],
  ],
  ["a stop", { stopped: "…", pending: mine }, "The move to new recovery words stopped", ["dismiss"]],
  [
    "new keys",
    { arrived: true, stopped: "…" },
    "Your account moved to new recovery words",
    ["typeWords", "dismiss"],
  ],
  ["missing keys", { outdated: true }, "This device waits for your account’s new keys", ["enterWords"]],
  [
    "the end",
    { done, arrived: true },
    "Your account now opens with your new 12 words",
    ["recoveryCode", "lostDeviceCode", "trustedContacts", "dismiss"],
  ],
])("of %s the card says what matters most", (_, news, title, steps) => {
  // Without a message both values are undefined, which is what the rows without title and steps
  // expect.
  const message = rotationMessage(news, 0, lang);
  expect([message?.title, message?.steps]).toEqual([title, steps]);
});

// 26.5 hours are 1590 minutes, so 26 whole hours, told as 1 day and 2 hours; the half hour is
// dropped. A time that has passed counts as 0.
test.each([
  [26.5 * hour, "1 day 2 h"],
  [50 * hour, "2 days 2 h"],
  [5 * hour + 7.9 * 60_000, "5 h 7 min"],
  [-day, "0 h 0 min"],
])("%i ms are told as %s", (left, text) => {
  expect(rotationLeft(day + left, day, lang)).toBe(text);
});

test("whoever cancels a move is told how it went", { timeout: 120_000 }, async () => {
  const { page } = await openWindow("/kit?only=new-words/");
  const cards = page.getByRole("region", { name: "RotationNotices" });
  // The kit's steps report no problem, so the notice goes on to the confirmation that belongs to
  // this step.
  await cards.getByRole("button", { name: "Cancel" }).click();
  await page.getByText("The move is cancelled. Your 12 words stay as they are.").waitFor();
});
