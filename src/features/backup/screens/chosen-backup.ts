import type { AppState } from "#core/hall.ts";
import type { ChosenFile } from "#platform/platform.ts";

/** Streams the user's file into Velmura's folder first, since only what is there can be read without a window. */
export async function importChosenFile(app: AppState, file: ChosenFile): Promise<number | undefined> {
  const { backups, program, storage } = app;
  const copy = await storage.newScratchFile(file.name);
  try {
    await program.platform.files.copyIn(copy, file, { signal: app.ended });
    return await backups.restore.importBackupFromFile(copy);
  } finally {
    await storage.disposeTmp(copy);
  }
}
