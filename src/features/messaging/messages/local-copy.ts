import type { AppState } from "#core/hall.ts";
import { newMediaKey } from "#crypto/media/media.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";
import { kindOf } from "../kinds/message-kinds.ts";

/** Where the copy comes from, and its place among others that were copied together. */
type Filing = Pick<
  Message,
  "filedFromAccount" | "filedFromChat" | "filedFromLabel" | "albumId" | "albumIdx" | "albumN"
>;

/**
 * Makes a message of its own from one of another chat, for a notebook. Whoever asked puts it there. Nothing when there
 * is nothing to copy.
 */
export async function copyMessageForLocalStore(
  app: AppState,
  notebook: Conversation,
  message: Message,
  filing: Filing,
): Promise<Message | undefined> {
  const { mediaKind, text } = message;
  const { copy } = kindOf(message);
  if (copy === "never" || (copy === "text" && !text.trim())) return undefined;
  const file = copy === "file" ? await copyFile(app, notebook, message) : {};
  if (!file) return undefined;
  const more = { mediaKind, ...file, ...filing };
  const copied = newMessage(app.outgoing.newLocalId("m"), true, text, app.clock.now(), more);
  await app.media.posters.copyPoster(message, copied);
  return copied;
}

/** Under a key of its own, so that the copy outlives the message. */
async function copyFile(
  app: AppState,
  notebook: Conversation,
  message: Message,
): Promise<Partial<Message> | undefined> {
  const { log, media, outgoing, program, storage } = app;
  const { contentType, mediaKey, mediaName, mediaPath, mediaSize } = message;
  if (!mediaPath || !mediaKey) return undefined;
  const sealed = storage.sealedBlobPath("media", `focus_${outgoing.newWireId()}.enc`);
  let plain: string | undefined;
  try {
    const file = { name: media.files.copyNameOf(message), type: contentType ?? "", size: mediaSize ?? 0 };
    plain = await media.handovers.copyOf(notebook, { ...file, sealed: mediaPath, key: mediaKey });
    const key = isMediaV2(mediaKey) ? undefined : newMediaKey();
    const copyKey = await program.platform.jobs.sealFile({ plain, sealed, key });
    return { contentType, mediaName, mediaSize, mediaKey: copyKey, mediaPath: sealed };
  } catch (error) {
    logError(log, "focus_copy_fail", error);
    // The user can make room, so they are told.
    if (isFullDisk(error)) throw error;
    return undefined;
  } finally {
    await storage.disposeTmp(plain);
  }
}
