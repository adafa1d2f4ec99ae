/*
 * Plays one story with two devices of the same account. The first one opens a wallet and tops it
 * up, a second one joins and revokes it, and then the first tries four public actions, once
 * straight away and once more after a restart. Each has to come back with the same refusal text.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

test("a device that was removed from the account can do nothing in public in its name", async () => {
  const [old] = await publicPhones("ana");
  await openWallet(old.relay);
  const { id } = profileOf(old);
  const removed = "This device was removed from your account";
  expect(await old.app.zidure.wallet.redeemTopup(await topUpCode(old.relay, 20))).toBeUndefined();
  const present = await old.another();
  await present.app.zidure.access.acceptEchoConsent();
  await old.clock.jump(hours(73));
  expect(await present.app.devices.revokeDevice(old.app.devices.deviceId ?? "")).toBeUndefined();
  await old.clock.skip(minutes(1));
  await old.app.zidure.wallet.coinsFor(20, () => expect.unreachable());
  for (const _ of ["at once", "after a restart"]) {
    const { posting, profile, wallet } = old.app.zidure;
    const tried = [
      await profile.deleteMyEchoesProfile(),
      await profile.updateVoice(false, { title: "Not Ana" }),
      await posting.postPublic(id, "Not Ana"),
      await wallet.redeemTopup("velm1.another"),
    ];
    // The expected list is built from `tried` itself, so another attempt can be added above
    // without a change here.
    expect(tried).toEqual(tried.map(() => removed));
    await old.restart();
    await old.clock.skip(minutes(1));
  }
  // Asked afresh from the device that stayed: the same id and the title "ana" show that neither
  // the deletion nor the new title got through.
  expect(await present.app.zidure.profile.loadMyVoice({ force: true })).toMatchObject({ id, title: "ana" });
});
