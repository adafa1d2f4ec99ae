/*
 * Pins the edges of three time-based rules: when an unanswered message may go again, when a
 * failing one counts as stuck, and which received messages are confirmed after a start. Every age
 * counts back from one fixed now, so no real clock matters.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { hours, seconds } from "#test/clock.ts";
import { owedFor, owedReceipts } from "../../messages/owed-receipts.ts";
import { mayGoAgain } from "./redrive-rules.ts";
import { isStuck } from "./stuck.ts";

const now = hours(10_000);

// Limits sit on the boundary: 20 s passes and 19 s doesn't, while 720 hours is already too old. An
// ss1 id waits 300 s unless the minimum is 0. In the fourth row, leaving 5 s ago outweighs an age
// of two hours.
test.each([
  ["m1", seconds(19), 20, undefined, false],
  ["m1", seconds(20), 20, undefined, true],
  ["m1", seconds(1), 0, undefined, true],
  ["m1", hours(2), 20, seconds(5), false],
  ["ss1", seconds(299), 20, undefined, false],
  ["ss1", seconds(300), 20, undefined, true],
  ["ss1", seconds(1), 0, undefined, true],
  ["m1", hours(719), 20, undefined, true],
  ["m1", hours(720), 20, undefined, false],
])("%s, %i ms old, may go again after %i s: %s, %s", (id, age, minAgeSec, left, may) => {
  const leftAt = left === undefined ? undefined : now - left;
  expect(mayGoAgain({ id, ts: now - age }, { now, minAgeSec }, leftAt)).toBe(may);
});

// Both conditions must hold: six failures, and a first one at least a full hour back.
test.each([
  [undefined, false],
  [[6, now - hours(1)], true],
  [[6, now - hours(1) + 1], false],
  [[5, now - hours(9)], false],
] as const)("a message that failed %j is stuck: %s", (fails, stuck) => {
  expect(isStuck(fails, now)).toBe(stuck);
});

test("after a start, the newest messages of the last day are confirmed again", () => {
  const messages = Array.from({ length: 60 }, (_, index) =>
    newMessage(`in${index}`, false, "", now - hours(1), { wireId: `w${index}`, readReceiptSent: index > 57 }),
  );
  const others = [
    newMessage("m1", true, "", now, { wireId: "mine" }),
    newMessage("in1", false, "", now, { wireId: "gone", deleted: true }),
    newMessage("in2", false, "", now - hours(24), { wireId: "old" }),
  ];
  const { delivered, read } = owedReceipts([...others, ...messages], now - owedFor);
  // The cap of 50 counts only unread ones: w0 to w57 are 58, so the oldest eight drop out.
  expect([delivered.length, delivered[0], delivered.at(-1)]).toEqual([50, "w8", "w57"]);
  expect(read).toEqual(["w58", "w59"]);
});
