import { expect, test } from "vitest";
import { asObject } from "#core/json.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import type { PresentedDevice } from "#net/api/device-calls.ts";
import { seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";

/** What the relay answered each time the device presented itself. */
function registrations({ log }: Phone): number[] {
  return log
    .flatMap((line) => /\[http\] post .*"\/api\/devices","s":(\d+)/.exec(line)?.[1] ?? [])
    .map(Number);
}

async function again(phone: Phone): Promise<void> {
  phone.log.length = 0;
  await phone.app.devices.registerAgain();
}

test("the last device with the words keeps them, and registers as their holder at once", async () => {
  const [a] = await phones(1, { registered: true });
  const { relay, secureStore } = a.app;
  await secureStore.shedStage.save("{}");
  const { registerDevice } = relay;
  const roles: unknown[] = [];
  const listenedTo = (device: PresentedDevice) => {
    roles.push(deviceCertMsg.parseCert(String(asObject(device.cert)?.msg))?.role);
    return registerDevice(device);
  };
  Object.assign(relay, { registerDevice: listenedTo });
  await again(a);
  expect([registrations(a), roles]).toEqual([
    [422, 200],
    ["linked", "holder"],
  ]);
  expect(await secureStore.shedStage.read()).toBeUndefined();
  expect(a.app.devices.ownDevices).toMatchObject([{ role: "holder" }]);
});

test.each([
  ["cert_sig", [422, 200], true],
  ["bad_signature", [422, 200], true],
  ["cert_required", [422], false],
])("after %s it tries without a certificate where that can help", async (error, answers, known) => {
  const [a] = await phones(1, { registered: true });
  a.relay.test.answer("/api/devices", 422, { error }, { times: 1 });
  await again(a);
  expect(registrations(a)).toEqual(answers);
  expect(a.app.devices.deviceRecordKnown).toBe(known);
});

test("a device that has to be let in waits, and connects once it is", async () => {
  const [a] = await phones(1, { registered: true });
  await a.app.relay.setDeviceApproval(true);
  const b = await a.another();
  expect(b.app.devices.approvalRequest).toMatchObject({ device_id: b.app.devices.deviceId });
  expect(b.app.connection.channelJoined).toBe(false);

  await a.app.devices.refreshDevices();
  const [request] = a.app.devices.deviceRequests;
  await a.app.relay.answerDeviceRequest(request?.request ?? "", true);
  await a.clock.skip(seconds(31));
  expect(b.app.devices.approvalRequest).toBeUndefined();
  expect(b.app.connection.channelJoined).toBe(true);
  expect(b.log.filter((line) => line.includes("[device] approved"))).toHaveLength(1);
});
