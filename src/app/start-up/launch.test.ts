/*
 * Runs `Launch` against a clock that is moved by hand and checks when, and for which reason, the
 * picture goes.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { Launch } from "./launch.ts";

// The 7050 comes from the watch, which looks every 50 ms: at 7000 it has already looked when
// `bootstrapped` turns true, so the next look reports the cap. A tap at 200 is remembered until
// 400.
test.each([
  { who: "a user", onboarded: true, why: "ready", ms: 900 },
  { who: "a newcomer", onboarded: false, why: "ready", ms: 1200 },
  { who: "somebody in a hurry", onboarded: true, tapped: 200, why: "tap", ms: 400 },
  { who: "a user without chats", onboarded: true, dataReady: 10_000, tapped: 200, why: "cap", ms: 6000 },
  { who: "somebody whose account doesn't come", onboarded: true, bootstrapped: 7000, why: "cap", ms: 7050 },
])("the launch picture goes in time for $who", async (row) => {
  const { onboarded, bootstrapped = 0, dataReady = 0, tapped, why, ms: after } = row;
  const [{ app, clock, log }] = await phones(1);
  const { onboarding, start, storeBoot } = app;
  onboarding.onboarded = onboarded;
  const launch = new Launch(app);
  const end = launch.begin();
  for (let ms = 0; ms < 8000; ms += 100) {
    if (ms === tapped) launch.tap();
    start.bootstrapped = ms >= bootstrapped;
    storeBoot.dataReady = ms >= dataReady;
    await clock.skip(100);
  }
  end();
  // Collects the fields behind every `splash_done`, so a second farewell would fail the test too.
  const gone = log.flatMap((line) => line.split("splash_done").slice(1)).map((fields) => JSON.parse(fields));
  expect([gone, launch.phase]).toEqual([[{ why, ms: after }], "gone"]);
});
