import { logError } from "../platform/log-error.ts";
import { historyNames } from "../storage/history/names.ts";
import { VelmuraStorage } from "../storage/velmura-storage.ts";
import type { Program } from "./program.ts";
import { cancelTasks } from "./tasks.ts";

/**
 * Takes all that an account keeps off this computer; it must not be open. Each step is taken, whatever became of the
 * others. The keys go first: what can't be deleted then can't be read any more either. The next start does what is left
 * when this is interrupted. False when something couldn't be deleted.
 */
export async function eraseAccount(program: Program, slot: string): Promise<boolean> {
  const { accountSlots, bootHint, platform } = program;
  const secureStore = program.secureStoreOf(slot);
  // The next account there begins on the same relay.
  const kept = slot === accountSlots.scope ? { but: secureStore.relayUrl.name } : {};
  const steps: Record<string, () => Promise<void>> = {
    start: () => accountSlots.startLeaving(slot),
    keys: () => secureStore.clear(kept),
    files: () => new VelmuraStorage(platform, slot).wipeAll(),
    history: () => eraseHistory(program, slot),
    tasks: () => cancelTasks(platform.tasks, slot),
    hint: () => bootHint.forget(slot),
    entry: () => accountSlots.forget(slot),
  };
  let allGone = true;
  for (const [at, step] of Object.entries(steps)) {
    try {
      await step();
    } catch (error) {
      allGone = false;
      logError(platform.log, "erase_fail", error, { at });
    }
  }
  return allGone;
}

/** With what lies beside the files, and with those that were set aside since they couldn't be read. */
async function eraseHistory({ platform }: Program, slot: string): Promise<void> {
  const { files } = platform;
  const names = Object.values(historyNames(slot));
  const own = (await files.list(files.support)).filter(({ name }) =>
    names.some((history) => name.startsWith(history)),
  );
  const removals = own.map(({ name }) => files.remove(`${files.support}/${name}`));
  for (const removal of await Promise.allSettled(removals))
    if (removal.status === "rejected") throw removal.reason;
}
