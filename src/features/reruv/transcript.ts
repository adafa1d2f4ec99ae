/*
 * Turns a notebook's entries into text: its name, then a stamped line with a sender for each entry
 * that may be copied.
 */
import type { Build } from "#build";
import { transcriptLine } from "#features/messaging/chats/chat-transcript.ts";
import { kindOf, preview } from "#features/messaging/kinds/message-kinds.ts";
import { shareTextOf } from "#features/sharing/share-text.ts";
import { canCopy, type Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { plainClock } from "#ui/language/time-labels.ts";

/** A notebook as plain text. What may not be copied is left out, and counted in the last line. */
export function focusTranscript(name: string, entries: readonly Message[], build: Build): string {
  const lines = entries
    .filter(canCopy)
    .map((entry) => transcriptLine(stamp(entry.ts), entry.filedFromLabel ?? "You", contentOf(entry, build)));
  // Taken before any notice is pushed, since those lines would count as entries. Four entries with
  // one withheld give 4 - 3 = 1.
  const withheld = entries.length - lines.length;
  if (withheld === 1) lines.push("", "One item is left out — the person who sent it did not allow copying.");
  if (withheld > 1)
    lines.push("", `${withheld} items are left out — the people who sent them did not allow copying.`);
  return [name, "", ...lines, ""].join("\n");
}

function contentOf(entry: Message, build: Build): string {
  // Such a kind keeps data in its text, a payment for example, which has to be worded first.
  const text = kindOf(entry).text === "data" ? shareTextOf(entry, build) : entry.text.trim();
  // The first that isn't empty wins: a file without text gives its name, and without a name its
  // preview.
  return text || withoutBidi(entry.mediaName) || preview(entry);
}

/** "05/03/2026 09:07" */
function stamp(time: number): string {
  const date = new Date(time);
  const [day, month] = [date.getDate(), date.getMonth() + 1].map((part) => String(part).padStart(2, "0"));
  return `${day}/${month}/${date.getFullYear()} ${plainClock(time)}`;
}
