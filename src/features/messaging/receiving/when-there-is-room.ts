import type { AppState } from "#core/hall.ts";
import { isFullDisk } from "#platform/platform.ts";

const pause = 10_000;

/**
 * Tries a write again and again while the disk is full and the history open. Its caller stands in a sender's queue, so
 * nothing of that sender overtakes meanwhile: an edit that came before its text would be dropped.
 */
export async function whenThereIsRoom<T>(
  { clock, diskRoom, log, storeBoot }: AppState,
  write: () => Promise<T>,
): Promise<T> {
  for (let tries = 0; ; tries++) {
    try {
      return await write();
    } catch (error) {
      if (!isFullDisk(error)) throw error;
      diskRoom.noteRefusal(error);
      if (tries === 0) log("error", "inbound_disk_full");
      await clock.sleep(pause);
      storeBoot.expectOpen();
    }
  }
}
