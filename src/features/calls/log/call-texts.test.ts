/*
 * Checks how one call is sorted, worded and exported, and how its time is written. The table feeds
 * the same entry to the bucket, the label and the CSV, so the three cannot drift apart unnoticed.
 * The other tests cover quoting in the export and day counting across a clock change.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { CallLogEntry } from "#records/conversation.ts";
import { Lang } from "#ui/language/lang.ts";
import { callLogCsv } from "./call-log-export.ts";
import { bucketOf, callWhen, durationOrOutcome } from "./call-texts.ts";

const lang = new Lang();
/**
 * Months count from zero, so this is 3 July 2025 at 09:05:07 local time.
 */
const ts = new Date(2025, 6, 3, 9, 5, 7).getTime();
const call = {
  peer: "p",
  video: false,
  incoming: false,
  connected: false,
  reason: "hangup",
  ts,
  duration: 0,
};

test.each<[Partial<CallLogEntry>, string, string, string]>([
  [{ incoming: true, reason: "noAnswer" }, "missed", "Missed", "missed"],
  [{ incoming: true, reason: "declined" }, "missed", "Declined", "declined"],
  [{ incoming: true, reason: "answeredElsewhere" }, "incoming", "Answered on another device", "cancelled"],
  [{ incoming: true, connected: true, duration: 59 }, "incoming", "59s", "connected"],
  [{ connected: true, reason: "failed", duration: 3600 }, "outgoing", "60m 0s", "connected"],
  [{ reason: "declined" }, "cancelled", "Declined", "cancelled"],
  [{ reason: "failed" }, "cancelled", "Didn't connect", "cancelled"],
  [{ reason: "unavailable" }, "cancelled", "Cancelled", "cancelled"],
])("%j is filed under %s, reads %j and is exported as %s", (how, bucket, text, exported) => {
  const entry = { ...call, ...how };
  // Index 1 skips the header line, and index 3 is its `outcome` column.
  const cells = callLogCsv([entry], () => "")
    .split("\n")[1]
    ?.split(",");
  expect([bucketOf(entry), durationOrOutcome(entry, lang), cells?.[3]]).toEqual([bucket, text, exported]);
});

test("a name with quotes and commas stays in its cell of the export", () => {
  expect(callLogCsv([{ ...call, video: true }], () => ':Bea "B", Jr')).toBe(
    `ended_at,handle,direction,outcome,video,duration_seconds
2025-07-03T09:05:07.000,":Bea ""B"", Jr",outgoing,cancelled,yes,0
`,
  );
});

test("yesterday is still yesterday when the clocks were changed on it", () => {
  // In Berlin 30 March 2025 had 23 hours. From the 29th to the 31st at 09:05 only 47 hours pass,
  // so counting full 24-hour spans would call the 29th yesterday.
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  const at = (day: number) => new Date(2025, 2, day, 9, 5).getTime();
  const labels = [31, 30, 29].map((day) => callWhen(at(day), at(31), lang));
  expect(labels).toEqual(["09:05", "Yesterday 09:05", "29/3/2025 09:05"]);
});
