import type { AppState } from "#core/hall.ts";
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Conversation } from "#records/conversation.ts";
import { type DisplayRow, MediaAlbum } from "#records/media/media-album.ts";
import { reactionLabel } from "#records/reactions.ts";
import { isExpired } from "#records/relay-retention.ts";
import { clockTime, formatTime } from "#ui/language/time-labels.ts";
import { statusName } from "../bubble/message-status-icon.tsx";

const longest = 2000;

/** What a row is called by ear: "Mara, Are you there?, 👍, 5:33 PM". */
export function rowName(
  app: AppState,
  chat: Conversation,
  { album, message }: Pick<DisplayRow, "album" | "message">,
): string {
  const { chatHistory, clock, contacts, program } = app;
  const { deleted, mine, status, system } = message;
  // The rest of a long letter is read in its bubble.
  const words = shownWords(app, chat, message).slice(0, longest);
  if (system) return words;
  const now = clock.now();
  const written = chatHistory.orderTime(message);
  // Of today's the clock is enough, and both say that.
  const time = new Set([formatTime(written, now, program.lang), clockTime(written, program.lang)]);
  const reactions = deleted ? "" : reactionLabel(album ?? [message]);
  const parts = [contacts.spokenWriter(chat, message), words, ...(reactions ? [reactions] : []), ...time];
  if (mine && !deleted) {
    const reached = album ? MediaAlbum.combinedStatus(album) : status;
    parts.push(program.lang.tx(statusName(reached, isExpired(chat, message, now))));
  }
  return parts.join(", ");
}
