/*
 * Turns one message, or several of an album, into new sends to another chat. A single message goes
 * through the copies table, which picks the sender by media kind, while an album becomes the items
 * of one batch. Stored media must be on this device: plainCopy makes a plain file of it,
 * plainBytes reads it into memory, and both tell the attendant when it is missing. What is in
 * parts goes from file to file.
 */
import type { AppState } from "#core/hall.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import type { ItemOptions } from "#features/media/sending/sending.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import { decodeContactCard } from "#records/cards/contact-card.ts";
import type { Conversation } from "#records/conversation.ts";
import { audioNoteName } from "#records/media/audio-note.ts";
import { decodeMmRef } from "#records/media/mm-ref.ts";
import type { MediaKind, Message } from "#records/message.ts";
import type { Origin } from "#storage/history/messages/proofs.ts";

export interface Original {
  /** How often it was passed on before. */
  readonly hops: number;
  /**
   * The message whose content is sent. For one filed in a notebook, hops and origin come from the
   * message that it shows instead.
   */
  readonly message: Message;
  readonly origin: Origin | undefined;
}

type CopyOptions = ItemOptions & { fwdHops: number };

/** Gives something truthy when the copy is placed. */
type SendCopy = (app: AppState, to: Conversation, message: Message, how: CopyOptions) => Promise<unknown>;

/**
 * Given out untranslated. forwardAll runs it through lang.tx when it is shown.
 */
const notHere = "This is not on this device yet. Try again in a moment.";

/** How each kind is sent anew. One without a row isn't forwarded. */
const copies: Partial<Record<MediaKind, SendCopy>> = {
  // The perms come from how, where forwardSingle sets them to 0, and not from the message.
  none: ({ outgoing }, to, { linkPreview, text }, { fwdHops, origin, perms }) =>
    outgoing.sendMessage(to, text, { fwdHops, linkPreview, origin, perms }),
  image: picture,
  sticker: picture,
  async voice(app, to, message, how) {
    const { contentType = "audio/mp4", mediaName = "" } = message;
    const path = await plainCopy(app, to, message, how);
    const name = audioNoteName(mediaName, contentType);
    // Without a plain copy this gives undefined, which forwardSingle takes as not placed. The rows
    // below end in the same way.
    return path && app.media.sending.sendVoice(to, path, { ...how, contentType, name });
  },
  async video(app, to, message, how) {
    // Asked before plainCopy, because forwardLarge makes its own copy. One made here as well would
    // have no send to delete it.
    if (isInParts(message)) return forwardLarge(app, to, message, how);
    const path = await plainCopy(app, to, message, how);
    return path && app.media.sending.sendVideo(to, path, { ...how, contentType: message.contentType });
  },
  async file(app, to, message, how) {
    if (isInParts(message)) return forwardLarge(app, to, message, how);
    const { contentType = "application/octet-stream", mediaName = "file" } = message;
    const path = await plainCopy(app, to, message, how);
    return path && app.media.sending.sendFile(to, path, contentType, mediaName, how);
  },
  // A card has no place for a count of hops.
  async contact({ cards }, to, { text }) {
    // A text that doesn't decode as a card sends nothing and counts as not placed.
    const card = decodeContactCard(text);
    return card && cards.sendContactShare(to, card.account, card.label);
  },
  async expression({ faces }, to, { text }) {
    const ref = decodeMmRef(text);
    return ref && faces.expressions.sendExpression(to, ref);
  },
};

/** A picture or a file goes without its caption. */
export async function forwardSingle(
  app: AppState,
  to: Conversation,
  { hops, message, origin }: Original,
  attendant: Attendant,
): Promise<boolean> {
  const { mediaKind } = message;
  // What is armed in a composer is meant for the next message that is written there.
  const how = { ...attendant, fwdHops: hops + 1, origin, perms: 0 };
  // A kind without a row gives undefined through the ?. and ends here like a send that failed,
  // without a notice of its own.
  if (!(await copies[mediaKind]?.(app, to, message, how))) return false;
  if (mediaKind !== "none")
    app.log("msg", "forward", {
      kind: mediaKind === "expression" ? "mm" : mediaKind,
      v: isInParts(message) ? 2 : undefined,
    });
  return true;
}

/**
 * Gives true as soon as one item was sent. A missing item is told to the attendant while the
 * others still go, so true doesn't mean that the album is complete.
 */
export async function forwardAlbum(
  app: AppState,
  to: Conversation,
  originals: readonly Original[],
  attendant: Attendant,
): Promise<boolean> {
  const items: MediaBatchItem[] = [];
  // Each item is awaited in turn, which keeps the order of the originals.
  for (const original of originals) {
    const item = await batchItemOf(app, to, original);
    if (item) items.push(item);
    else attendant.onNotice?.(notHere);
  }
  const messages = originals.map(({ message }) => message);
  // The caption is looked for among the originals, not the items, so it goes along even when the
  // first picture itself is missing. If the one with index 0 isn't among them, the album has no
  // caption.
  const caption = messages.find(({ albumIdx }) => albumIdx === 0)?.text ?? "";
  // One count serves the whole batch, and the highest wins: hops of 0, 2 and 1 give 3. An empty
  // list would give -Infinity, but forwardMessage comes here with two or more.
  const fwdHops = Math.max(...originals.map(({ hops }) => hops)) + 1;
  const { sent } = await app.media.albums.sendMediaBatch(to, items, caption, { ...attendant, fwdHops });
  if (sent.length > 0) app.log("msg", "forward", { kind: "album", n: sent.length });
  return sent.length > 0;
}

async function batchItemOf(
  app: AppState,
  to: Conversation,
  { message, origin }: Original,
): Promise<MediaBatchItem | undefined> {
  const { files } = app.media;
  const { contentType, mediaKind, mediaName: name = "photo.jpg", mediaSize: size = 0 } = message;
  // Checked now, so that a missing file is known before the batch starts. The content itself is
  // read later, when the batch asks for it.
  if (!(await files.hasFile(message))) return undefined;
  if (mediaKind !== "video") {
    // The lock may have closed by the time this runs, hence another wait for the store.
    const readBytes = () => app.storeBoot.whenOpen().then(() => files.mediaBytes(message));
    return { isVideo: false, readBytes, name, contentType: contentType ?? "image/jpeg", size, origin };
  }
  const video = { name: "video.mp4", contentType: contentType ?? "video/mp4", size };
  // With an empty attendant, a file that vanishes after the check above gives undefined without a
  // notice.
  return { isVideo: true, readCopy: () => plainCopy(app, to, message, {}), ...video, origin };
}

/**
 * Serves the rows for images and stickers. What is in parts goes by forwardLarge, the rest as
 * bytes in memory.
 */
async function picture(
  app: AppState,
  to: Conversation,
  message: Message,
  how: CopyOptions,
): Promise<unknown> {
  const { contentType = "image/jpeg", mediaName = "photo.jpg" } = message;
  const kind = message.mediaKind === "sticker" ? "sticker" : "image";
  if (isInParts(message)) {
    // The photo leaves as a file, and those aren't checked on their way.
    const photo = { readBytes: () => app.media.files.mediaBytes(message) };
    // A sticker goes without this question. The attendant's callbacks reach the check within how.
    const mayGo = kind === "sticker" || (await app.safety.sendCheck.mediaMayGo(to, [photo], how));
    return mayGo && forwardLarge(app, to, message, how);
  }
  const bytes = await plainBytes(app, message, how);
  return bytes && app.media.sending.sendImage(to, bytes, contentType, mediaName, { ...how, kind });
}

/** Forwards a large file from file to file, so that it is never in memory. */
async function forwardLarge(
  app: AppState,
  to: Conversation,
  message: Message,
  how: CopyOptions,
): Promise<unknown> {
  // Also decides the name of what has none: "video.mp4" for a video, "file" for anything else.
  const isVideo = message.mediaKind === "video";
  const { contentType = "application/octet-stream", mediaName = isVideo ? "video.mp4" : "file" } = message;
  const path = await plainCopy(app, to, message, how);
  return path && app.media.sending.sendLargeItem(to, path, contentType, mediaName, isVideo, how);
}

/** Makes a plain copy of a file. One that the lock interrupts is made again after it. The send that it is given to deletes it. */
async function plainCopy(
  { media: { files, handovers } }: AppState,
  to: Conversation,
  message: Message,
  { onNotice }: Attendant,
): Promise<string | undefined> {
  const { contentType: type = "", mediaKey: key, mediaPath: sealed, mediaSize: size = 0 } = message;
  // Key, path and file must all be there. If one is lacking, the attendant hears of it and the
  // caller gets undefined.
  if (key && sealed && (await files.hasFile(message)))
    return handovers.copyOf(to, { name: files.copyNameOf(message), type, size, sealed, key });
  onNotice?.(notHere);
  return undefined;
}

/**
 * The counterpart of plainCopy for what is sent from memory, with the same notice and the same
 * undefined when there is nothing to read.
 */
async function plainBytes({ media }: AppState, message: Message, { onNotice }: Attendant) {
  const bytes = (await media.files.hasFile(message)) ? await media.files.mediaBytes(message) : undefined;
  if (!bytes) onNotice?.(notHere);
  return bytes;
}

/**
 * Without a media key the answer is false, and isMediaV2 isn't asked.
 */
function isInParts({ mediaKey }: Message): boolean {
  return mediaKey !== undefined && isMediaV2(mediaKey);
}
