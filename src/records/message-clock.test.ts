/*
 * Checks where a message is placed in a chat and which sending time is accepted for it. Both tests
 * run tables of cases through pure functions, so no case depends on another or on the real clock.
 */
import { expect, test } from "vitest";
import { clampSentAt, insertIndex, type MessageOrder } from "./message-clock.ts";

test("a message goes after all that are as old, and its id decides between equal times", () => {
  // Sorted for "sent": the last has no `sentAt`, so its `ts` of 20 counts.
  const list = [
    { id: "b", ts: 9, sentAt: 10 },
    { id: "d", ts: 8, sentAt: 10 },
    { id: "a", ts: 20 },
  ];
  // "d" goes after its equal, at 2. "Z" sorts before "a" by character code, so at time 20 it gets
  // 2, not 3.
  const cases: [id: string, ts: number, sentAt: number | undefined, index: number][] = [
    ["c", 50, 10, 1],
    ["d", 50, 10, 2],
    ["a", 50, 20, 3],
    ["Z", 50, 20, 2],
    ["x", 5, undefined, 0],
  ];
  for (const [id, ts, sentAt, index] of cases)
    expect(insertIndex(list, { id, ts, sentAt }, "sent")).toBe(index);
  const received: MessageOrder = "received";
  // By `ts` the two stand the other way round, and the search needs a list sorted by the order it
  // is given. The `sentAt` of 99 plays no part.
  expect(
    insertIndex(
      [list[1], list[0]].flatMap((one) => one ?? []),
      { id: "x", ts: 8, sentAt: 99 },
      received,
    ),
  ).toBe(1);
});

test("a peer's clock can't put a message into the future, nor far into the past", () => {
  const now = 1_700_000_000_000;
  // Fractions are cut off, so now - 5.5 becomes now - 6. With a relay time ten minutes back, the
  // two minutes of leeway end at now - 480,000. A claim from before 2020 or of the wrong type
  // gives way to the relay's time, if there is one.
  const cases: [relayAt: number | undefined, claimed: unknown, sentAt: number | undefined][] = [
    [undefined, now - 5.5, now - 6],
    [undefined, now + 3_600_000, now],
    [now - 600_000, now, now - 480_000],
    [undefined, 1_546_300_800_000, undefined],
    [now - 5, 1_546_300_800_000, now - 5],
    [now + 5, undefined, now],
    [now - 5, String(now - 9), now - 5],
  ];
  for (const [relayAt, claimed, sentAt] of cases) expect(clampSentAt(now, relayAt, claimed)).toBe(sentAt);
});
