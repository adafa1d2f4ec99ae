/*
 * Shares a message outside the app as text, as a drawn PNG or as files. canShareMessage decides
 * first whether it may go, and shareMessage asks it again for each member of the album. A refusal
 * ends in a notice through tell, with nothing handed over.
 */
import type { AppState } from "#core/hall.ts";
import {
  handOver,
  shareMediaMessage,
  shareMediaMessages,
  shareText,
  tell,
} from "#features/media/saving/media-actions.ts";
import type { Conversation } from "#records/conversation.ts";
import { canCopy, isSavable, type MediaKind, type Message } from "#records/message.ts";
import type { Place } from "#ui/over/place.ts";
import { shareTextOf } from "./share-text.ts";

const sharedAsFiles: readonly MediaKind[] = ["image", "file", "voice", "video", "sticker", "expression"];

export function canShareMessage({ program }: AppState, message: Message): boolean {
  if (message.viewOnce || message.deleted || message.system) return false;
  // Media kinds depend on isSavable alone; anything else needs both permission to copy and a text
  // to share.
  if (sharedAsFiles.includes(message.mediaKind)) return isSavable(message);
  return canCopy(message) && shareTextOf(message, program.build) !== undefined;
}

/** Hands it to another program, with the rest of its album, or tells why that can't be. */
export async function shareMessage(here: Place, conversation: Conversation, message: Message): Promise<void> {
  const { media, program } = here.app;
  // Comes before canShareMessage, which refuses view-once messages too but would lead to the
  // notice about the sender's permission.
  if (message.viewOnce) return tell(here, "A view-once message cannot be shared.", "info");
  if (!canShareMessage(here.app, message))
    return tell(here, "The person who sent this did not allow sharing it.", "info");
  const text = shareTextOf(message, program.build);
  if (text !== undefined) return shareText(here, text);
  if (message.mediaKind === "expression") return shareReaction(here, conversation, message);
  // Members that may not be shared drop out: an album of three with one deleted goes as two.
  const album = media.albums.albumOf(message).filter((one) => canShareMessage(here.app, one));
  // The downloads run side by side, and all must settle before the hand-over begins.
  await Promise.all(album.map((one) => media.downloads.ensureMediaLocal(conversation, one)));
  if (album.length > 1) await shareMediaMessages(here, album, "");
  else await shareMediaMessage(here, message);
}

async function shareReaction(here: Place, conversation: Conversation, message: Message): Promise<void> {
  const bytes = await here.app.faces.expressions.reactionPng(conversation, message);
  if (bytes) return handOver(here, [{ name: "reaction.png", type: "image/png", bytes }]);
  tell(here, "This reaction's pack is not on this device, so it cannot be drawn to share.", "info");
}
