import { decodePending } from "#features/orgs/records/pending.ts";
import { SeedVault } from "#features/security/recovery/seed-vault.ts";
import { keptRoom } from "#platform/database.ts";
import { logError } from "#platform/log-error.ts";
import { type Platform, PlatformError } from "#platform/platform.ts";
import { historyNames } from "#storage/history/names.ts";
import { rowFileName } from "#storage/rows/row-file.ts";
import { SecureStore } from "#storage/secure-store.ts";
import { VelmuraStorage } from "#storage/velmura-storage.ts";
import type { Program } from "../program.ts";

/** Only these parts of a `Program`, since `Program.open` erases accounts before the rest exists. */
type Parts = Pick<Program, "accountSlots" | "bootHint" | "build" | "platform">;

/**
 * Takes all that an account keeps off this computer; it must not be open. Each step is taken, whatever became of the
 * others. The keys go first: what can't be deleted then can't be read any more either, unless it is a plain copy. The next
 * start does what is left when this is interrupted. False when something couldn't be deleted.
 */
export async function eraseAccount(parts: Parts, slot: string): Promise<boolean> {
  let failed = await eraseOnce(parts, slot);
  // Removing keys rewrites the key store, which a full disk refuses. After the files have gone there is room for it.
  if (failed.includes("keys")) failed = await eraseOnce(parts, slot);
  return failed.length === 0;
}

/** Gives the names of the steps that failed. */
async function eraseOnce(
  { accountSlots, bootHint, build, platform }: Parts,
  slot: string,
): Promise<string[]> {
  const secureStore = new SecureStore(platform, build.flavour, slot);
  const hasOthers = accountSlots.entries.some((entry) => entry.slot !== slot);
  const failed: string[] = [];
  const steps: Record<string, () => Promise<void>> = {
    start: () => accountSlots.startLeaving(slot),
    vault: () => emptyVault({ build, platform }, secureStore),
    keys: () => secureStore.clear(),
    // There is one log for all accounts, and its lines don't say whose they are. A later try has nothing to erase there.
    log: async () => {
      const isFirst = accountSlots.entries.some((entry) => entry.slot === slot);
      if (isFirst || slot === accountSlots.scope) await platform.eventLog.erase();
    },
    files: () => new VelmuraStorage(platform, slot).wipeAll(),
    history: () => eraseDatabases(platform, slot),
    tasks: () => platform.tasks.cancelAll(slot),
    hint: () => bootHint.forget(slot),
    entry: () => accountSlots.forget(slot),
    // Whoever has another account here would take the terms for the way to it, and begin a new one.
    turn: async () => {
      if (slot === accountSlots.scope && hasOthers) await accountSlots.setActive(slot, false);
    },
    // It names the organisation that this account was to join.
    pending: async () => {
      if (decodePending(await accountSlots.orgPending())?.slot === slot)
        await accountSlots.setOrgPending(undefined);
    },
    // Without an account nobody could reach the setting, and the program would never end with its window again.
    background: async () => {
      if (accountSlots.entries.length === 0) await platform.background.allow(false);
    },
    // What couldn't be deleted, the next start tries again. Whoever begins in this slot takes the mark away, unless there are still keys.
    mark: async () => {
      const mayBeUsed = slot === accountSlots.scope && failed.includes("keys");
      if (failed.length === 0 || mayBeUsed) await accountSlots.stopLeaving(slot);
    },
  };
  for (const [at, step] of Object.entries(steps)) {
    try {
      await step();
    } catch (error) {
      failed.push(at);
      logError(platform.log, "erase_fail", error, { at });
    }
  }
  return failed;
}

/** Whether the key ring answers counts only where it should have this account's words. */
async function emptyVault(
  parts: Pick<Parts, "build" | "platform">,
  { bioRecovery, mnemonic }: SecureStore,
): Promise<void> {
  const words = await mnemonic.read();
  if (!words || (await new SeedVault(parts).forget(words)) || !(await bioRecovery.read())) return;
  throw new PlatformError("denied", "the key ring is closed, and keeps the words for now");
}

/** Erases an account's databases with their journals, the copies that were set aside as unreadable, and the room that is kept for them. */
async function eraseDatabases({ files }: Platform, slot: string): Promise<void> {
  const names = [...Object.values(historyNames(slot)), rowFileName(slot), keptRoom];
  const own = (await files.list(files.support)).filter(({ name }) =>
    names.some((database) => name.startsWith(database)),
  );
  const removals = own.map(({ name }) => files.remove(`${files.support}/${name}`));
  for (const removal of await Promise.allSettled(removals))
    if (removal.status === "rejected") throw removal.reason;
}
