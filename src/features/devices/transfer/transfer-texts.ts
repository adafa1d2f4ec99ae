/*
 * Turns the state of a move into the one line that the user reads about it, with a text for each
 * phase and placeholders for sizes, counts and errors.
 */
import { bytesLabel } from "#features/backup/screens/labels.ts";
import type { Words } from "#ui/language/lang.ts";
import type { TransferEngine } from "./transfer-engine.ts";

type Shown = Pick<
  TransferEngine,
  "doneBytes" | "error" | "imported" | "isSender" | "lacksSome" | "phase" | "totalBytes"
>;

export const doneWithLosses =
  "Done, but some messages or files can’t be read on this device any more, so your new device lacks them. Your older backups may have them.";

/** How far a move is. `areWordsThere`: the device that gets everything keeps the words too. */
export function transferLine(shown: Shown, areWordsThere = true): Words {
  const { doneBytes, error, imported = 0, isSender, lacksSome, phase, totalBytes } = shown;
  switch (phase) {
    case "idle":
      return "";
    case "preparing":
      return "Preparing the sealed archive…";
    case "waiting":
      return "Waiting for your other device to accept…";
    case "connecting":
      return "Connecting the two devices…";
    case "transferring":
      // An empty label for the bytes done so far becomes "0 KB", so the line never starts with a
      // gap.
      return ["{0} of {1}", bytesLabel(doneBytes) || "0 KB", bytesLabel(totalBytes)];
    case "verifying":
      return "Checking the archive…";
    case "importing":
      return "Bringing your chats in…";
    case "done":
      // Losses are checked first, on either side: otherwise a sender whose archive lacks messages
      // could still read that the new device has everything.
      if (lacksSome) return doneWithLosses;
      if (!isSender) return ["Done — {0} messages are on this device now.", imported];
      return areWordsThere
        ? "Done — your new device has everything."
        : "Done — your chats are on your new device.";
    case "failed":
      // An engine that failed without a text still gives a full sentence.
      return ["Stopped: {0}", [error ?? "something went wrong"]];
  }
}
