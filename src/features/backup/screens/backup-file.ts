import { logError } from "#platform/log-error.ts";
import type { UserFolder } from "#platform/platform.ts";
import type { Words } from "#ui/language/lang.ts";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { madeOnlyForHere } from "./labels.ts";

const notMade = "Could not create the backup file.";

/** Into a folder that the user chooses. */
export function saveBackupFile(here: Place): Promise<void> {
  return sealInto(here, {
    begin: "Sealing a backup file…",
    choose: () => here.app.media.saving.chooseFolder().catch(() => undefined),
    saved: "Backup saved as {0} ✓",
  });
}

/**
 * Saves a backup for sending where every program looks first, since a file this large can't be handed to one. From there it can be dragged
 * into a mail.
 */
export function sendBackupFile(here: Place): Promise<void> {
  return sealInto(here, {
    begin: "Sealing a backup to send…",
    choose: async () => "downloads",
    saved: "{0} is in your Downloads. Send it with your mail app or any other app.",
    reveals: true,
  });
}

interface Way {
  begin: string;
  choose: () => Promise<UserFolder | undefined>;
  saved: string;
  /** The file manager opens with the file selected. */
  reveals?: true;
}

async function sealInto(here: Place, { begin, choose, reveals, saved }: Way): Promise<void> {
  const { backups, clock, log, program, storage } = here.app;
  const name = `velmura-backup-${sortableWhen(clock.now()).replace(/[ :]/g, "")}.velmura`;
  const failed = (why: Words) => showVelmuraSnack(here, why, { kind: "error" });
  showVelmuraSnack(here, begin);
  const path = await backups.archives.exportBackupToFile({ media: true });
  if (path === undefined) return failed(backups.archives.exportError ?? notMade);
  try {
    // Nobody is there to say where it goes.
    if (here.gone) return failed(notMade);
    const folder = await choose();
    if (!folder) return;
    const place = await program.platform.exports.save(path, folder, name);
    tellOutcome(here, madeOnlyForHere(here.app), [saved, place.replace(/.*[\\/]/, "")]);
    if (reveals) here.app.aside("backup_reveal_fail", program.platform.exports.reveal(place));
  } catch (error) {
    logError(log, "backup_save_fail", error);
    failed("Could not save the file there.");
  } finally {
    await storage.disposeTmp(path);
  }
}
