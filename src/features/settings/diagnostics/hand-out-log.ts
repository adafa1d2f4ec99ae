/*
 * Hands the event log out of the app, either as text on the clipboard or as a named file. Both
 * ways wait for the platform and then tell the user what came of it through `say`, which checks
 * that the place is still there.
 */
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export async function copyLog(here: Place): Promise<void> {
  const { desk, eventLog } = here.app.program.platform;
  try {
    await desk.copy(await eventLog.export());
    say(here, "Diagnostics copied to clipboard");
  } catch (error) {
    say(here, ["Copy failed — {0}", reasonOf(error)]);
  }
}

export async function shareLog(here: Place): Promise<void> {
  const { desk, eventLog, files } = here.app.program.platform;
  const path = await eventLog.saveToFile();
  // Without a path there is nothing to read, so it ends before the file is named.
  if (!path) return say(here, "Could not prepare file");
  try {
    // A file that is handed over has no subject, so its name says what it is.
    const name = `Velmura diagnostics (${await eventLog.sessionId()}).txt`;
    const how = await desk.handOver([{ name, type: "text/plain", bytes: await files.read(path) }]);
    // Only a saved file is announced; any other outcome of the handing over passes without a word.
    if (how === "saved") say(here, "Saved to Downloads");
  } catch (error) {
    say(here, ["Share failed — {0}", reasonOf(error)]);
  }
}

function say(here: Place, words: Words): void {
  // The user may have left during the waits above, and then nothing is shown.
  if (!here.gone) showVelmuraSnack(here, words);
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
