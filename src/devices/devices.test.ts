/*
 * Checks that overlapping calls for a device's id and its registration share one result instead of
 * each making their own.
 */
import { expect, test } from "vitest";
import { phones } from "../../test/phone.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";

// The account has to exist at the relay and be saved before a device can be registered under it.
test("a device gets one seed and one place at the relay, whoever asks first", async () => {
  const [a] = await phones(1);
  const { app } = a;
  app.identity = VelmuraIdentity.generate();
  const { accountId, token } = await app.relay.register(app.identity.buildRegistrationBundle());
  await app.secureStore.saveAccount(accountId, token);

  // Neither call awaits the other, so both start before an id is stored.
  const ids = await Promise.all([app.devices.ensureDeviceId(), app.devices.ensureDeviceId()]);
  await Promise.all([app.devices.ensureDeviceRecord(), app.devices.ensureDeviceRecord()]);
  expect(a.log.filter((line) => line.includes("[device] registered"))).toHaveLength(1);
  expect(app.devices.ownDevices.map(({ device_id }) => device_id)).toEqual([ids[0]]);
  expect(ids[1]).toBe(ids[0]);
});
