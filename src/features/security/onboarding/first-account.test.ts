/*
 * Checks `createFirstAccount` against a relay that keeps silent and one that can't be reached. The
 * tests move the clock themselves, so the waiting takes no real time.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { Wire } from "#test/wire.ts";
import { createFirstAccount } from "./first-account.ts";

test("whoever waits too long for the relay is told so, and gets one account by asking again", async () => {
  const [phone] = await phones(1);
  const { app, clock, relay } = phone;
  for (const call of ["/api/pow", "/api/pow", "/api/register"]) relay.test.withholdReply(call);
  const first = createFirstAccount(app);
  // One second beyond the 25 that `createFirstAccount` waits.
  await clock.skip(seconds(26));
  expect(await first).toContain("Your keys are ready");
  const second = createFirstAccount(app);
  await clock.skip(seconds(20));
  expect([await second, app.onboarding.onboarded]).toEqual([undefined, true]);
  // The second call joined the first instead of starting anew. The space after "quick_start"
  // leaves out the "quick_start_fail" line that the timeout logs.
  expect(phone.log.filter((line) => line.includes("quick_start "))).toHaveLength(1);
  expect((await phone.another()).app.relayAccountId).toBe(app.relayAccountId);
});

test("whoever comes while the relay is away has an account as soon as it is back", async () => {
  const [friend] = await phones(1);
  const wire = new Wire(friend.relay.url);
  // Only this phone goes through the wire, so cutting it leaves the friend's connection alone.
  const [{ app, clock }] = await phones(1, { build: { relay: await wire.url() } });
  wire.cut();
  const made = createFirstAccount(app);
  await clock.skip(seconds(10));
  // With the keys made, the user is let in although the relay has given no account id yet.
  expect([await made, app.onboarding.onboarded, app.relayAccountId]).toEqual([undefined, true, undefined]);
  wire.mend();
  await clock.skip(minutes(1));
  expect(await app.relay.me()).toBe(app.relayAccountId);
  await friend.app.recovery.restoreFromPhrase(app.onboarding.recoveryPhrase.join(" "));
  expect(friend.app.relayAccountId).toBe(app.relayAccountId);
});
