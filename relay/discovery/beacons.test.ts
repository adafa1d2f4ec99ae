/*
 * Runs a relay by itself and holds it to two limits on beacons: how many accounts may stand behind
 * one token, and how many hellos one address may send to one beacon. The first test moves the
 * relay's clock to let accounts fall out of use, the second tells senders apart by their
 * addresses.
 */
import { expect, test } from "vitest";
import { boxHash, boxLength } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";

test("five accounts can have one number, and those that nobody has used for half a year don't count", async () => {
  const { clock, device } = await relayAlone();
  const beacon = { token: b64u(new Uint8Array(32)), box: b64u(new Uint8Array(boxLength)) };
  // Signs up a new account each time, so repeated calls put different accounts on the same token.
  // An account that leaves has no device any more, and its age is then counted from when it was
  // made.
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
    // 181 days is just over the 180 after which an account counts as unused. The five old rows are
    // still there, yet the second round gets five more in before its sixth is refused.
    await clock.jump(hours(24 * 181));
  }
});

test("whoever floods somebody with hellos keeps nobody else's from them", async () => {
  const { device } = await relayAlone();
  const owner = await device().signUp();
  const eve = device("192.0.2.1");
  const friend = device("192.0.2.2");
  const t = b64u(new Uint8Array(32));
  const box = new Uint8Array(boxLength);
  await owner.call("PUT /api/discovery/beacon", { token: t, box: b64u(box) });
  const hello = { t, bh: b64u(boxHash(box)), ct: "kn1.x" };
  const flood = await eve.lane();
  const answers = [];
  // Ten hellos a minute are allowed from one address to one beacon, so the eleventh is the first
  // to be refused.
  for (let times = 0; times < 11; times++) answers.push(await flood.push("sealed:knock", hello));
  expect(answers.at(-1)).toMatchObject({ response: { reason: "rate_limited" } });
  expect(await (await friend.lane()).push("sealed:knock", hello)).toMatchObject({ status: "ok" });
});
