import { hour, minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { PlatformError } from "#platform/platform.ts";

const stale = 3 * hour;
const wrongClock = 5 * minute;

/** Keeps a window and the host from backing up the same account at once. False when the other one does. */
export async function takeBackupLock({ clock, program, storage }: AppState): Promise<boolean> {
  const { files } = program.platform;
  const path = `${storage.root}/backup.lock`;
  for (let attempt = 0; attempt < 2; attempt++) {
    try {
      await files.write(path, new TextEncoder().encode(String(clock.now())), { exclusive: true });
      return true;
    } catch (error) {
      // A disk that is full, or any other trouble, will show in the backup itself, which tells the user.
      if (!(error instanceof PlatformError && error.code === "exists")) return true;
    }
    const age = clock.now() - ((await files.stat(path))?.modifiedAt ?? 0);
    if (age < stale && age > -wrongClock) return false;
    await files.remove(path);
  }
  return false;
}

/** Lets go of the lock for backups. An account can be open only once, so a lock that is there at its start was left by a run that was cut off. */
export async function releaseBackupLock({ program, storage }: AppState): Promise<void> {
  await program.platform.files.remove(`${storage.root}/backup.lock`).catch(() => {});
}
