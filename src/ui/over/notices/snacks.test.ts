/*
 * Checks how long notices stay and who gets to hear them, on simulated phones whose clock is moved
 * by hand. The times lean on the defaults in snacks.ts: 4000 ms to stay and 220 ms to go.
 */
import { expect, test } from "vitest";
import { ring } from "#test/calls/calls.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { phones } from "#test/phone.ts";
import { Place } from "../place.ts";
import { tellOutcome } from "./snacks.ts";

test("a notice stays its time, unless a newer one comes or somebody sends it away", async () => {
  const [{ app, clock }] = await phones(1);
  const { snacks } = app;
  const seen = () => snacks.shown && [snacks.shown.message, snacks.leaving];
  snacks.showVelmuraSnack("first");
  await clock.skip(seconds(3));
  // The first has 1000 ms left here. Its timer must stop, and the second counts its own 2000 ms
  // from now.
  snacks.showVelmuraSnack("second", { duration: seconds(2) });
  await clock.skip(1999);
  expect(seen()).toEqual(["second", false]);
  await clock.skip(1);
  expect(seen()).toEqual(["second", true]);
  await clock.skip(220);
  expect(seen()).toBeUndefined();

  snacks.showVelmuraSnack("third");
  if (snacks.shown) snacks.dismiss(snacks.shown);
  // The third is 100 ms into its 220 ms of leaving. Unless the fourth stops that timer, it clears
  // the fourth 120 ms later.
  await clock.skip(100);
  snacks.showVelmuraSnack("fourth");
  await clock.skip(seconds(3));
  expect(seen()).toEqual(["fourth", false]);
});

test("what is told while the window is hidden is there for whoever comes back", async () => {
  const [{ app, clock }] = await phones(1);
  app.lifecycle.onAppPaused();
  app.snacks.showVelmuraSnack("Could not post that Vazad");
  // Far longer than 4000 ms, so the notice survives only because its time hasn't begun.
  await clock.skip(seconds(60));
  app.lifecycle.onAppResumed();
  app.changed();
  await clock.skip(seconds(3));
  expect(app.snacks.shown).toBeDefined();
  await clock.skip(seconds(2));
  expect(app.snacks.shown).toBeUndefined();
});

test("what is told behind the screen of a call is there when that has gone", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  b.app.snacks.showVelmuraSnack("Could not post that Vazad");
  // The call's screen covers the main layer, so these ten seconds don't count either.
  await b.clock.skip(seconds(10));
  await b.app.calls.engine.hangUp();
  await b.clock.skip(seconds(3));
  expect(b.app.snacks.shown).toBeDefined();
  await b.clock.skip(seconds(10));
  expect(b.app.snacks.shown).toBeUndefined();
});

test("whoever has left the page hears what went wrong, and nothing of what went well", async () => {
  const [{ app }] = await phones(1);
  const here = new Place(app);
  // Set by hand, as usePlace does when a view unmounts; it makes `gone` true.
  here.closed = true;
  tellOutcome(here, undefined, "Reply deleted");
  expect(app.snacks.shown).toBeUndefined();
  tellOutcome(here, "Could not reach the relay — try again.", "Reply deleted");
  expect(app.snacks.shown?.message).toContain("Could not reach");
});
