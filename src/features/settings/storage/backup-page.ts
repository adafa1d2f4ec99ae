/*
 * Lays out the settings page for back-ups, moves between devices and contacts files. The first
 * rows hand over to other screens, while the two contacts rows do their work here. Both go through
 * the platform's desk for the file and leave its content to contactsFile, then tell the outcome
 * through say, which copes with a page that was left during the wait.
 */
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { backupSummary, showBackups } from "#features/backup/screens/show-backups.ts";
import { showDeviceSync } from "#features/devices/sync/show-sync.ts";
import { showTransfer } from "#features/devices/transfer/show-transfer.ts";
import { errorKind } from "#platform/log-text.ts";
import type { ChosenFile } from "#platform/platform.ts";
import type { Words } from "#ui/language/lang.ts";
import { type SnackKind, showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";

/** Room for some 100,000 people. A film that was picked by mistake isn't read into memory. */
const largestContactsFile = 16_000_000;

export const backupPage: SettingsPage = {
  title: "Back-Up & Storage",
  rows: [
    {
      run: showBackups,
      icon: "cloudSync",
      title: "Back-up & Restore",
      subtitle: backupSummary,
      // Read from the app's recovery state, so the row is marked for as long as the back-ups need
      // care.
      dot: ({ recovery }) => recovery.backupsNeedCare,
    },
    {
      // This row and the next open the same transfer screen, and only the send flag tells the
      // giving device from the receiving one.
      run: (here) => showTransfer(here, { send: true }),
      icon: "smartphone",
      title: "Send my chats to my new device",
      subtitle: "Move everything — chats and media — straight to a device linked to this identity",
    },
    {
      run: (here) => showTransfer(here, { send: false }),
      icon: "download",
      title: "Get my chats from my old device",
      subtitle: "Ask your old device to send everything here, device to device",
    },
    {
      run: showDeviceSync,
      icon: "sync",
      title: "Sync my devices",
      subtitle: "Give each of your devices the chats and media the other is missing",
    },
    {
      run: exportContacts,
      icon: "contactsOutlined",
      title: "Export contacts",
      subtitle:
        "Save a small file of your :Handles — names and Account IDs only, no messages — to keep or bring to another account",
    },
    {
      run: importContacts,
      icon: "personAdd",
      title: "Import contacts",
      subtitle: "Add the :Handles from a Velmura contacts file; ones you already have are skipped",
    },
  ],
};

async function exportContacts(here: Place): Promise<void> {
  const { contactsFile, log, program } = here.app;
  const file = contactsFile.exportContactsToFile();
  try {
    // A false answer means nothing was handed over, and then no message appears at all. Only a
    // thrown error is told as a failure.
    if (await program.platform.desk.handOver([file]))
      say(here, ["Contacts saved to {0} ✓", file.name], "success");
  } catch (error) {
    // Just the kind of the error goes into the log, while the user reads a fixed sentence.
    log("contact", "export_fail", { err: errorKind(error) });
    say(here, "Could not save the contacts file there.", "error");
  }
}

async function importContacts(here: Place): Promise<void> {
  const { contactsFile, program } = here.app;
  const [file] = await program.platform.desk.chooseFiles({ kinds: [".json"] });
  // No choice leaves file undefined. Leaving the page while choosing also ends it here, but once
  // reading has begun the import runs to its end, wherever the user goes.
  if (!file || here.gone) return;
  const text = file.size > largestContactsFile ? "" : await textOf(file);
  // Compared with undefined, not tested for truth, since an empty text is still a text that was
  // read.
  if (text === undefined) return say(here, "That file could not be read.", "error");
  const counts = await contactsFile.importContactsFromText(text);
  if (!counts) return say(here, "That is not a Velmura contacts file.", "error");
  const { added, problem, skipped } = counts;
  // A problem goes before the counts, so nothing is said about added contacts then.
  if (problem) return say(here, problem, "error");
  // With 3 added and 2 skipped this reads "Added 3 :Handles (2 skipped)."; with 0 added and 5
  // skipped the plain notice below tells of the 5.
  if (added > 0) say(here, ["Added {0} :Handles ({1} skipped).", added, skipped], "success");
  else say(here, ["Nothing new to add — {0} already here or not usable.", skipped], "info");
}

/** Without the byte-order mark that some editors put in front. */
function textOf(file: ChosenFile): Promise<string | undefined> {
  // A failed read and a failed decoding both end as undefined, so the caller needs no try of its
  // own.
  return file
    .read()
    .then((bytes) => fromUtf8(bytes).replace(/^\uFEFF/, ""))
    .catch(() => undefined);
}

/** Tells the user how it went, also when they have left the page meanwhile, since many contacts take their time. */
function say(here: Place, words: Words, kind: SnackKind): void {
  // A place that is gone can't show anything, so a new one is made from the same app, and it too
  // is checked before use.
  const place = here.gone ? new Place(here.app) : here;
  if (!place.gone) showVelmuraSnack(place, words, { kind });
}
