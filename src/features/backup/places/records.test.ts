/*
 * Checks the text forms in which backup names, places and their statuses are kept, by writing and
 * reading them back and by feeding in damaged ones. The last test covers the rule by which a
 * status counts as failing.
 */
import { expect, test } from "vitest";
import { BackupNames } from "./backup-names.ts";
import { readPlaces, writePlaces } from "./place.ts";
import { isFailing, readStatuses, writeStatuses } from "./place-status.ts";

test("only whole names of backups count, and tell their time", () => {
  const time = Date.UTC(2026, 0, 5, 9, 30, 7);
  const names = [BackupNames.make(time), BackupNames.make(time, "1a2b3c4d")];
  expect(names).toEqual([
    "velmura-backup-20260105093007.velmura",
    "velmura-backup-20260105093007-1a2b3c4d.velmura",
  ]);
  // `map` hands the methods over detached from their class, so they must work without `this`. The
  // suffix doesn't alter the time.
  expect(names.map(BackupNames.timeOf)).toEqual([time, time]);
  // Twelve digits, without seconds, are read as 09:30:00, seven seconds before `time`.
  expect(BackupNames.timeOf("velmura-backup-202601050930.velmura")).toBe(time - 7000);
  const others = [names[1]?.toUpperCase(), `.${names[0]}.part`, `${names[0]}\n`, `../${names[0]}`];
  for (const name of others) expect(BackupNames.isOurs(name ?? "")).toBe(false);
  const unfinished = [BackupNames.unfinished(names[1] ?? ""), `.${names[0]}.part`, "film.mp4.part"];
  expect(unfinished.map(BackupNames.isUnfinished)).toEqual([true, true, false]);
  const sorted = BackupNames.newestFirst([
    { name: "x", size: 0 },
    { name: "a", size: 0, created: 5 },
    { name: "b", size: 0, created: 5 },
  ]);
  // "a" and "b" are equally old, so the name decides, in descending order. An entry without
  // `created` comes last.
  expect(sorted.map(({ name }) => name)).toEqual(["b", "a", "x"]);
});

test("damaged records lose no more than they have to", () => {
  const places = [{ id: "p1", kind: "folder", on: false, s: { path: "/a" } }];
  expect(readPlaces(writePlaces(places))).toEqual(places);
  // "p1" has no kind and 5 is no object, so both are dropped. A missing `on` counts as true, and
  // the number 22 becomes text.
  expect(readPlaces('[{"id":"p1"},5,{"id":"p2","kind":"s3","s":{"port":22}}]')).toEqual([
    { id: "p2", kind: "s3", on: true, s: { port: "22" } },
  ]);
  const statuses = new Map([["p1", { lastOk: 5, lastTry: 6, err: "No.", code: "config", size: 7 }]]);
  // `toEqual` ignores keys that are undefined, which `readStatuses` sets for times that were never
  // stored.
  expect(readStatuses(writeStatuses(statuses))).toEqual(statuses);
  expect(readStatuses('{"a":{"ok":1.5,"err":"x"},"b":5}').get("a")).toMatchObject({ err: "x" });
  // In the last text the size is a string, which discards the whole map, even the sound entry "a".
  for (const text of ["", "[]", "{", '{"a":{"ok":5},"b":{"size":"7"}}'])
    expect(readStatuses(text).size).toBe(0);
});

test.each([
  [{ err: "x" }, true],
  [{ err: "x", lastOk: 5 }, false],
  [{ err: "x", lastOk: 5, lastTry: 5 }, false],
  [{ err: "x", lastOk: 5, lastTry: 6 }, true],
  [{ lastTry: 6 }, false],
])("a place with %j is failing: %s", (status, failing) => {
  expect(isFailing(status)).toBe(failing);
});
