/*
 * Words the one line that tells a file's size and how its transfer stands.
 */
import type { MediaState } from "#features/media/receiving/downloads.ts";
import { fmtBytes } from "#features/media/size-text.ts";
import type { Message } from "#records/message.ts";

function heldLabel(size = 0): string {
  return size > 0
    ? `${fmtBytes(size)} · on mobile data — tap to download`
    : "On mobile data — tap to download";
}

/** Below the name of a file. `progress` goes from 0 to 1 while the file is on its way. */
export function fileLine(
  { mine, mediaSize }: Pick<Message, "mine" | "mediaSize">,
  state: MediaState,
  progress?: number,
): string {
  const size = fmtBytes(mediaSize);
  // Compared with undefined because 0 must show as 0%. Standing before the states, it hides them
  // while a transfer runs.
  if (progress !== undefined) {
    // Rounded down, so 0.999 gives 99% and 100% waits until progress reaches 1.
    const percent = Math.floor(Math.min(Math.max(progress * 100, 0), 100));
    return `${mine ? "Sending" : "Downloading"}… ${percent}% · ${size}`;
  }
  if (state === "local") return size;
  if (state === "gone") return "Unavailable · tap to retry";
  if (state === "noRoom") return "No room · tap to make room";
  // An empty size text would leave a stray separator.
  if (state === "offered") return size ? `${size} · tap to download` : "Tap to download";
  return state === "held" ? heldLabel(mediaSize) : `Downloading… ${size}`;
}
