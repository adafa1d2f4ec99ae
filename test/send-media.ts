import { randomBytes, randomUUID } from "node:crypto";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import type { ItemOptions, PictureOptions, VoiceOptions } from "#features/media/sending/sending.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { chatOf } from "./friends.ts";
import type { Phone } from "./phone.ts";
import { png } from "./pictures.ts";

/** As the composer sends them. */
const armed = { perms: "armed" } as const;

/** Another phone, or any chat of the sender's. */
type To = Phone | Conversation;

interface Item {
  /** A picture is a black PNG unless these are given. All else is noise, which no player opens. */
  bytes?: Uint8Array;
  type?: string;
  name?: string;
}

/** Bytes that are found nowhere else. */
export function noise(length = 2000): Uint8Array {
  return new Uint8Array(randomBytes(length));
}

/** A plain file in the account's "tmp", as the composer leaves one. */
export async function plainFile({ app, platform }: Phone, bytes: Uint8Array): Promise<string> {
  const path = `${app.storage.dirFor("tmp")}/${randomUUID()}`;
  await platform.files.write(path, bytes);
  return path;
}

/**
 * These send an item, wait for what comes of it at once, and give the sender's message:
 *
 *     await sendPicture(a, b, { caption: "the sea", viewOnce: true });
 *     await sendLarge(a, b, { bytes: noise(9 << 20), isVideo: true });
 */
export function sendPicture(from: Phone, to: To, item: Item & PictureOptions = {}): Promise<Message> {
  const { bytes = png(400, 300), type = "image/png", name = "photo.png", ...options } = item;
  return sent(
    from,
    from.app.media.sending.sendImage(chat(from, to), bytes, type, name, { ...armed, ...options }),
  );
}

export function sendFile(from: Phone, to: To, item: Item & ItemOptions = {}): Promise<Message> {
  const { bytes = noise(), type = "application/pdf", name = "Report.pdf", ...options } = item;
  return sent(
    from,
    from.app.media.sending.sendFile(chat(from, to), bytes, type, name, { ...armed, ...options }),
  );
}

export async function sendVoice(from: Phone, to: To, item: Item & VoiceOptions = {}): Promise<Message> {
  const { bytes = noise(), type: contentType, ...options } = item;
  const path = await plainFile(from, bytes);
  return sent(
    from,
    from.app.media.sending.sendVoice(chat(from, to), path, { ...armed, contentType, ...options }),
  );
}

export async function sendVideo(from: Phone, to: To, item: Item & PictureOptions = {}): Promise<Message> {
  const { bytes = noise(), type: contentType, ...options } = item;
  const path = await plainFile(from, bytes);
  return sent(
    from,
    from.app.media.sending.sendVideo(chat(from, to), path, { ...armed, contentType, ...options }),
  );
}

/** In parts, whatever its size. The relay asks for parts of 4 MiB. */
export async function sendLarge(
  from: Phone,
  to: To,
  { isVideo = false, ...item }: Item & ItemOptions & { isVideo?: boolean } = {},
): Promise<Message> {
  const usual = isVideo
    ? { type: "video/mp4", name: "Film.mp4" }
    : { type: "application/zip", name: "All.zip" };
  const { bytes = noise(5 << 20), type, name, ...options } = { ...usual, ...item };
  const path = await plainFile(from, bytes);
  return sent(
    from,
    from.app.media.sending.sendLargeItem(chat(from, to), path, type, name, isVideo, { ...armed, ...options }),
  );
}

/** Pictures that were chosen together: these, or so many, each a little wider than the one before. */
export async function sendAlbum(
  from: Phone,
  to: To,
  pictures: number | Uint8Array[],
  caption = "",
): Promise<Message[]> {
  const all =
    typeof pictures === "number" ? Array.from({ length: pictures }, (_, at) => png(400 + at, 300)) : pictures;
  await from.app.media.albums.sendMediaBatch(chat(from, to), all.map(batchPicture), caption, armed);
  const messages = chat(from, to).messages.filter(({ mine }) => mine);
  await from.clock.settle();
  return messages.slice(-all.length);
}

export function batchPicture(bytes: Uint8Array): MediaBatchItem {
  const readBytes = async () => bytes;
  return { isVideo: false, name: "photo.png", contentType: "image/png", size: bytes.length, readBytes };
}

function chat(from: Phone, to: To): Conversation {
  return "contact" in to ? to : chatOf(from, to);
}

async function sent({ app, clock }: Phone, sending: Promise<Message | undefined>): Promise<Message> {
  const message = await sending;
  if (!message) throw new Error(`not sent: ${app.media.sending.sendNotice}`);
  await clock.settle();
  return message;
}
