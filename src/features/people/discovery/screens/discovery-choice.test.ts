/*
 * Checks the pure helpers behind the number choice, and how times map to week names, without
 * opening a screen.
 */
import { expect, test } from "vitest";
import { weekOf } from "../knock-store.ts";
import { optionsOf, slotsFor, waitingOf } from "./discovery-choice.ts";

test("each number is offered once, a second SIM waits, and a kept number keeps its slot", () => {
  // Only texts with a plus count as numbers here, so "2" and the missing one become options
  // without a number. The repeated "+1" of slot 1 drops out.
  const sims = ["+1", "+1", "2", undefined, "+3"].map((number, slot) => ({ number, slot, carrier: "" }));
  const options = optionsOf(sims, ["+3", "+4"], "+4", (text) => (text.startsWith("+") ? text : undefined));
  expect(options.map(({ id, number }) => [id, number])).toEqual([
    ["sim0", "+1"],
    ["sim2", undefined],
    ["sim3", undefined],
    ["sim4", "+3"],
    ["saved:+4", "+4"],
  ]);
  expect([[], ["+3"]].map((chosen) => waitingOf(options, chosen).length)).toEqual([1, 0]);
  // "+3" isn't picked any more, so its slot goes to "+1", while "+4" stays second.
  expect([slotsFor(["+3", "+4"], ["+4", "+1"]), slotsFor([undefined, "+4"], ["+4"])]).toEqual([
    ["+1", "+4"],
    [undefined, "+4"],
  ]);
});

test.each([
  ["2027-01-03T23:59Z", "2026-W53"],
  ["2027-01-04T00:00Z", "2027-W01"],
  ["2024-12-30T00:00Z", "2025-W01"],
])("%s lies in the week %s", (time, week) => expect(weekOf(Date.parse(time))).toBe(week));
