import { expect, test } from "vitest";
import { hours } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

const pin = "246813";

test("a move ends with the new words in force, and the history open", async () => {
  const [a] = await phones(1, { registered: true });
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  const words = newWords.newWordsForRotation();
  expect(await newWords.requestRotation(words, pin)).toBeUndefined();
  await a.clock.skip(hours(24.1));
  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
  await a.restart();
  expect(a.app.onboarding.recoveryPhrase).toEqual(words);
  expect([a.app.storeBoot.isOpen, a.app.connection.channelJoined]).toEqual([true, true]);
});
