/*
 * Tests what a device can still do after it was reported lost, by asking the relay as both sides.
 * The first report comes from a settled device and blocks at once, the second from a newcomer and
 * only holds the device. Each test then tries the ways in which the reported device might strike
 * back.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";

test("a reported device can neither cancel the report, nor answer it with its own, nor remove another", async () => {
  const { clock, device, relay } = await relayAlone();
  const owner = await device().signUp();
  const lost = owner.sibling();
  await lost.signIn();
  await lost.register();
  await owner.call("POST /api/lost/report", { proof: "proof" });

  expect((await lost.call("DELETE /api/lost/report")).body.error).toBe("device_blocked");
  expect((await lost.call("POST /api/lost/report", { proof: "proof" })).body.error).toBe("device_blocked");
  // Naming the owner's device would remove it, so a device may only say this of itself.
  expect((await lost.call("POST /api/lost/erased", { device: owner.id })).status).toBe(403);
  const stranger = await device().signUp();
  expect((await stranger.call(`GET /api/lost/check/${lost.id}`)).body).toEqual({});

  expect((await lost.call("POST /api/lost/erased", { device: lost.id })).status).toBe(200);
  // Its own word that it is erased takes it off the list, and its token ends with that.
  expect((await owner.call("GET /api/devices")).body.devices).toMatchObject([{ device_id: owner.id }]);
  expect((await lost.call(`GET /api/lost/check/${lost.id}`)).status).toBe(401);

  // Nothing is left of the report once its block ends.
  await clock.jump(hours(31 * 24));
  expect(relay.store.all("SELECT * FROM blocks")).toEqual([]);
});

test("a stolen device that the owner's new one holds can't strike back, nor get out without the PIN", async () => {
  const { device } = await relayAlone();
  const pin = toBase64(randomBytes(32));
  const thiefsPin = toBase64(randomBytes(32));
  const stolen = await device().signUp();
  await stolen.call("PUT /api/pin", { pin });
  const owner = stolen.sibling();
  await owner.signIn({ pin });
  await owner.register();
  // A newcomer's report waits 48 hours, during which the stolen device is held and not yet
  // blocked.
  expect((await owner.call("POST /api/lost/report", { proof: "proof" })).body.lane).toBe("slow");

  // Nor does it come in under another name.
  const disguise = Object.assign(stolen.sibling(), { token: stolen.token });
  expect((await disguise.register()).body.error).toBe("device_auth_required");
  const answers = [
    await stolen.call("POST /api/lost/report", { proof: "proof" }),
    await stolen.call(`DELETE /api/devices/${owner.id}`),
    await stolen.call("PUT /api/pin", { pin: thiefsPin }),
    await stolen.call("PUT /api/pin/recovery", { recovery: thiefsPin }),
  ];
  expect(answers.map(({ body }) => body.error)).toEqual(answers.map(() => "lost_pending"));
  // Cancelling is the one thing left to a held device, and it takes the account's PIN.
  expect((await stolen.call("DELETE /api/lost/report", { pin: thiefsPin })).body.error).toBe("pin_wrong");
});
