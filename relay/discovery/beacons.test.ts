import { expect, test } from "vitest";
import { boxLength } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";

test("five accounts can have one number, and those that nobody has used for half a year don't count", async () => {
  const { clock, device } = await relayAlone();
  const beacon = { token: b64u(new Uint8Array(32)), box: b64u(new Uint8Array(boxLength)) };
  const publish = async () => {
    const newcomer = await device().signUp();
    return (await newcomer.call("PUT /api/discovery/beacon", beacon)).status;
  };
  for (const _ of ["at first", "half a year later"]) {
    for (let taken = 0; taken < 5; taken++) expect(await publish()).toBe(200);
    expect(await publish()).toBe(409);
    await clock.jump(hours(24 * 181));
  }
});
