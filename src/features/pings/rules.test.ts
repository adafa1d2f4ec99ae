/*
 * Checks the wording, the time arithmetic and the filtering of pings against one fixed moment,
 * Wednesday 3 March 2027 at 14:07:30. The first cases turn moments into texts or into other
 * moments. The later ones run a small set of pings through pingsShown and then pingGroups, in the
 * order a list needs them.
 */
import { expect, test } from "vitest";
import type { Ping } from "#records/cards/ping.ts";
import { minutes } from "#test/clock.ts";
import { Lang } from "#ui/language/lang.ts";
import { type PingSieve, pingGroups, pingsShown } from "./listing.ts";
import { boxesOf, defaultAt, quickChoices } from "./moments.ts";
import { pingDistance, pingPeriodLabel, pingWhen } from "./time-texts.ts";

const lang = new Lang();
/**
 * A date and time without an offset is read as local time, so the expected texts don't depend on
 * the time zone of the machine.
 */
const at = (local: string) => new Date(local).getTime();
const now = at("2027-03-03T14:07:30");

// Minutes and hours are cut off, days are rounded: 35 h is 1.46 days and reads 1, 36 h is 1.5 and
// reads 2. Half a minute would be 0 and is raised to 1.
test.each([
  [500, "Due"],
  [30_000, "in 1 min"],
  [minutes(60) - 1000, "in 59 min"],
  [minutes(24 * 60 - 1), "in 23 h"],
  [minutes(35 * 60), "in 1 day"],
  [minutes(36 * 60), "in 2 days"],
])("%i ms ahead reads %s", (ahead, text) => {
  expect(pingDistance(now + ahead, now, lang)).toBe(text);
});

test.each([
  ["2027-03-03T00:00", "Today, 12:00 AM"],
  ["2027-03-04T12:05", "Tomorrow, 12:05 PM"],
  ["2027-03-07T18:30", "Sun 7 Mar, 6:30 PM"],
  ["2028-01-01T09:00", "Sat 1 Jan 2028, 9:00 AM"],
])("%s reads %s", (moment, text) => {
  expect(pingWhen(at(moment), now, lang)).toBe(text);
});

// The default turns 15:07:30 into 15:10, but the quick choice turns 15:09 into 15:05. Exactly
// 18:00 is too late for this evening, so it moves a day on, here into April. Choosing February on
// the 31st gives the 28th, and hour 12 in the morning is midnight.
test.each<[string, string, (time: number) => number | undefined, string]>([
  ["the default", "2027-03-03T14:07:30", defaultAt, "2027-03-03T15:10"],
  ["the default", "2027-03-31T22:58", defaultAt, "2027-04-01T00:00"],
  ["in an hour", "2027-03-03T14:09", (time) => quickChoices["In 1 hour"]?.(time), "2027-03-03T15:05"],
  ["this evening", "2027-03-31T18:00", (time) => quickChoices["This evening"]?.(time), "2027-04-01T18:00"],
  ["February", "2027-01-31T08:00", (time) => boxesOf(time, now).month.choose(2), "2027-02-28T08:00"],
  ["PM", "2027-03-03T00:15", (time) => boxesOf(time, now).ampm.choose(1), "2027-03-03T12:15"],
  ["hour 12", "2027-03-03T09:15", (time) => boxesOf(time, now).hour.choose(12), "2027-03-03T00:15"],
])("%s from %s", (_, from, choose, moment) => {
  expect(choose(at(from))).toBe(at(moment));
});

// Weeks start on Monday, so Sunday 14 March still belongs to the week of the 8th, the one after
// that of now.
test.each([
  ["date", "2027-03-04T00:00", "Tomorrow"],
  ["week", "2027-03-14T23:00", "Next week"],
  ["week", "2027-03-16T09:00", "Week of March 15, 2027"],
] as const)("by %s, %s stands under %s", (period, moment, heading) => {
  expect(pingPeriodLabel(period, at(moment), now, lang)).toBe(heading);
});

const ping = (id: string, day: string, more: Partial<Ping>): Ping => ({
  id,
  name: "",
  action: "",
  at: at(`2027-03-${day}T09:00`),
  createdAt: 0,
  conversationId: "c1",
  done: false,
  ...more,
});
/**
 * Out of order in time, so that both sorts have something to do.
 */
const pings = [
  ping("c", "08", { preview: "The Tent" }),
  ping("a", "01", { done: true }),
  ping("b", "07", { conversationId: "c2" }),
];
/**
 * A query of one blank must count as none, as the cases below build on this and still expect pings
 * without any text.
 */
const all: PingSieve = { filter: "all", sort: "soonest", query: " ", handles: new Set(), scope: undefined };

// The last case shows that a scope overrules the picked handles: c2 is picked, yet the pings of c1
// are listed.
test.each<[Partial<PingSieve>, string]>([
  [{ filter: "upcoming" }, "bc"],
  [{ filter: "done" }, "a"],
  [{ sort: "latest" }, "cba"],
  [{ query: "tent " }, "c"],
  [{ handles: new Set(["c2"]) }, "b"],
  [{ handles: new Set(["c2"]), scope: "c1" }, "ac"],
])("%o lists %s", (sieve, ids) => {
  expect(
    pingsShown(pings, { ...all, ...sieve })
      .map(({ id }) => id)
      .join(""),
  ).toBe(ids);
});

test("a Sunday belongs to the week before it", () => {
  const groups = [...pingGroups(pingsShown(pings, all), "week")];
  expect(groups.map(([key, { length }]) => `${key}: ${length}`)).toEqual(["w2027-3-1: 2", "w2027-3-8: 1"]);
});
