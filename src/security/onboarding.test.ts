/*
 * Runs registration, a second device and a restart on test phones, and compares account ids and
 * words.
 */
import { expect, test } from "vitest";
import { phones } from "../../test/phone.ts";

test("a new user gets words and an account, and another device comes into the same one with them", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { app } = a;
  expect(app.identity?.words).toHaveLength(12);
  expect(b.app.relayAccountId).not.toBe(app.relayAccountId);
  // Asks the relay too, as the id kept on the device alone would prove little.
  expect(await app.relay.me()).toBe(app.relayAccountId);

  const tablet = await a.another();
  expect(tablet.app.relayAccountId).toBe(app.relayAccountId);
  expect(await tablet.app.relay.me()).toBe(app.relayAccountId);

  const { relayAccountId } = app;
  await a.restart();
  expect([a.app.relayAccountId, a.app.onboarding.onboarded]).toEqual([relayAccountId, true]);
  // `app` is still the one from before the restart.
  expect(a.app.identity?.words).toEqual(app.identity?.words);
});
