/*
 * Drives one phone against a relay with scripted answers, checking that the region survives a
 * restart but stays bound to the account id it was learnt for.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

test("an account learns once where its data belongs, and another account doesn't inherit it", async () => {
  const [phone] = await phones(1);
  const path = "/api/account/data_region";
  phone.relay.test.answer(path, 500, {}, { times: 1 });
  await phone.register();
  expect(phone.app.backups.region.accountDataRegion).toBeUndefined();
  phone.relay.test.answer(path, 200, { region: "in" }, { times: 1 });
  expect(await phone.app.backups.region.resolveDataRegion()).toBe("in");
  await phone.restart();
  expect(phone.app.backups.region.accountDataRegion).toBe("in");
  // The store still holds "in" under the former id, which load() must not return.
  phone.app.relayAccountId = "somebody-else";
  await phone.app.backups.region.load();
  expect(phone.app.backups.region.accountDataRegion).toBeUndefined();
});
