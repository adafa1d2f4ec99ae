import type { Words } from "#ui/language/lang.ts";
import type { TransferEngine } from "./transfer-engine.ts";

const [kb, mb, gb] = [1024, 1 << 20, 1 << 30];

/** A size as people read it; empty for none. */
export function bytesLabel(bytes: number): string {
  if (bytes <= 0) return "";
  if (bytes < mb) return `${Math.round(bytes / kb)} KB`;
  return bytes < gb ? `${(bytes / mb).toFixed(1)} MB` : `${(bytes / gb).toFixed(2)} GB`;
}

type Shown = Pick<TransferEngine, "doneBytes" | "error" | "imported" | "isSender" | "phase" | "totalBytes">;

/** How far a move is. */
export function transferLine(shown: Shown): Words {
  const { doneBytes, error, imported = 0, isSender, phase, totalBytes } = shown;
  switch (phase) {
    case "idle":
      return "";
    case "preparing":
      return "Preparing the sealed archive…";
    case "waiting":
      return "Waiting for your other phone to accept…";
    case "connecting":
      return "Connecting the two phones…";
    case "transferring":
      return ["{0} of {1}", bytesLabel(doneBytes) || "0 KB", bytesLabel(totalBytes)];
    case "verifying":
      return "Checking the archive…";
    case "importing":
      return "Bringing your chats in…";
    case "done":
      return isSender
        ? "Done — your new phone has everything."
        : ["Done — {0} messages are on this phone now.", imported];
    case "failed":
      return ["Stopped: {0}", error ?? "something went wrong"];
  }
}
