/*
 * Checks on simulated phones which slot a start opens, what becomes of unreadable storage, and how
 * the list of accounts is merged and stored. A choice is first recorded through `accountSlots` and
 * shows in `phone.app` only after a restart, so the first test restarts after each change and
 * reads `phone.program` anew.
 */
import { expect, test, vi } from "vitest";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { accountLabel } from "./account-entry.ts";

test("the computer opens the account that it was set to, and a place apart while signed out", async () => {
  const [phone] = await phones(1);
  const { accountSlots } = phone.program;
  const slot = accountSlots.newSlot();
  // The letters i, l and o and the digits 0 and 1 never occur.
  expect(slot).toMatch(/^a[a-hj-km-np-z2-9]{6}$/);
  await accountSlots.remember({ slot, handle: "me" });
  await accountSlots.setActive(slot, true);
  expect(phone.app.slot).toBe("");
  await phone.restart();
  expect([phone.app.slot, phone.program.accountSlots.showChooser]).toEqual([slot, false]);

  await phone.program.accountSlots.setActive(slot, false);
  await phone.restart();
  expect([phone.app.slot, phone.program.accountSlots.showChooser]).toEqual(["out", true]);
  expect(phone.app.storage.root).toMatch(/\/velmura-out$/);

  // Nobody is left to come back, and a newcomer doesn't begin in the place apart.
  await phone.program.accountSlots.forget(slot);
  // With the list empty and nobody signed in there is no chooser, so `slotToOpen` makes a new slot
  // and signs it in.
  await phone.restart();
  expect(phone.app.slot).toMatch(/^a\w{6}$/);

  // This is no JSON, so `load` falls back to an empty list and the first slot, although another
  // slot is recorded as active.
  await phone.program.globalStore.write("accounts", "{");
  await phone.restart();
  expect([phone.app.slot, phone.program.accountSlots.entries]).toEqual(["", []]);
});

test("a computer whose keys can't be read signs nobody in, and leaves no window with what is closed", async () => {
  const [phone] = await phones(1);
  const { accountSlots, platform } = phone.program;
  await accountSlots.remember({ slot: "a234567" });
  await accountSlots.setActive("a234567", false);
  vi.spyOn(platform.secrets, "read").mockRejectedValue(new Error("unreadable"));
  await phone.program.restart();
  expect([phone.app.slot, phone.app.ended.aborted]).toEqual(["out", false]);
  await expect(accountSlots.load()).rejects.toThrow("unreadable");
  // `load` failed before it assigned anything, so the false from `setActive` still stands.
  expect(accountSlots.signedIn).toBe(false);
  // What was staged is no fault.
  phone.log.length = 0;
});

test("an account is remembered by what was last known of it", async () => {
  const [phone] = await phones(1);
  const { accountSlots, platform } = phone.program;
  const account = { slot: "", accountId: "0123456789", orgId: "o", orgName: "Works" };
  await accountSlots.remember({ slot: "b" });
  await accountSlots.remember(account);
  const at = phone.clock.now();
  // Time passes so that the unchanged `at` below proves that the first time is kept.
  await phone.clock.skip(minutes(1));
  // What the disk refused isn't taken for kept the next time.
  const refusing = vi.spyOn(platform.secrets, "write").mockRejectedValueOnce(new Error("the disk is full"));
  await expect(accountSlots.remember({ slot: "", handle: "new" })).rejects.toThrow("full");
  refusing.mockRestore();
  // The failed save has put the former list back. Otherwise `remember` would find the handle
  // already there and return without writing.
  await accountSlots.remember({ slot: "", handle: "new" });
  expect(await platform.secrets.read("flv:beta:g:accounts")).toContain('"h":"new"');
  expect(accountSlots.entries).toEqual([
    { slot: "b", at },
    { ...account, handle: "new", at },
  ]);
  await accountSlots.forget("b");
  expect(await platform.secrets.read("flv:beta:g:accounts")).toBe(
    `[{"s":"","h":"new","a":"0123456789","at":${at},"o":"o","on":"Works"}]`,
  );
  expect(accountSlots.entries.map(accountLabel)).toEqual(["Works · :new"]);
  expect(accountLabel({ slot: "", at: 0, accountId: "0123456789" })).toBe("Account 012345");
  expect(accountLabel({ slot: "", at: 0 })).toBe("Account");
});
