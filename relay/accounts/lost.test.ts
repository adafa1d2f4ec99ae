import { expect, test } from "vitest";
import { relayAlone } from "#test/relay.ts";

test("a reported device can neither cancel the report, nor answer it with its own, nor remove another", async () => {
  const { device } = await relayAlone();
  const owner = await device().signUp();
  const lost = owner.sibling();
  await lost.signIn();
  await lost.register();
  await owner.call("POST /api/lost/report", { proof: "proof" });

  expect((await lost.call("DELETE /api/lost/report")).body.error).toBe("device_blocked");
  expect((await lost.call("POST /api/lost/report", { proof: "proof" })).body.error).toBe("device_blocked");
  expect((await lost.call("POST /api/lost/erased", { device: owner.id })).status).toBe(403);
  const stranger = await device().signUp();
  expect((await stranger.call(`GET /api/lost/check/${lost.id}`)).body).toEqual({});

  expect((await lost.call("POST /api/lost/erased", { device: lost.id })).status).toBe(200);
  expect((await owner.call("GET /api/devices")).body.devices).toMatchObject([{ device_id: owner.id }]);
  expect((await lost.call(`GET /api/lost/check/${lost.id}`)).status).toBe(401);
});
