import { expect, test } from "vitest";
import { boxLength } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";

test("five accounts can have one number, and those that nobody has used for half a year don't count", async () => {
  const { clock, device } = await relayAlone();
  const beacon = { token: b64u(new Uint8Array(32)), box: b64u(new Uint8Array(boxLength)) };
  const publish = async ({ leaves = false } = {}) => {
    const newcomer = await device().signUp();
    const { status } = await newcomer.call("PUT /api/discovery/beacon", beacon);
    if (leaves) await newcomer.call(`DELETE /api/devices/${newcomer.id}`);
    return status;
  };
  for (const _ of ["at first", "half a year later"]) {
    // Whoever takes their account off its only device leaves the number there.
    for (let taken = 0; taken < 5; taken++) expect(await publish({ leaves: taken > 2 })).toBe(200);
    expect(await publish()).toBe(409);
    await clock.jump(hours(24 * 181));
  }
});
