import type { Platform } from "#platform/platform.ts";
import { stampOf } from "../backup-names.ts";

/**
 * Lends a small file to the check of a new place, which has to send it like a backup: a place that takes less would pass, and then fail
 * each week. Its name is new each time, since not every server lets Velmura delete the last one.
 */
export async function withTestFile(
  { clock, files }: Platform,
  send: (path: string, name: string) => Promise<void>,
): Promise<void> {
  const path = `${files.support}/write-test`;
  await files.write(path, new Uint8Array(1));
  try {
    await send(path, `velmura-write-test-${stampOf(clock.now())}`);
  } finally {
    await files.remove(path);
  }
}
