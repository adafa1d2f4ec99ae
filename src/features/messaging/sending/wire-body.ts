import { decodeMediaKey, mediaKeyToWire } from "#crypto/media/media-key.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { linkPreviewToJson } from "#records/link-preview.ts";
import { MediaAlbum } from "#records/media-album.ts";
import { type Json, type Message, noCopy, noForward, noSave } from "#records/message.ts";

/** As it is encrypted: keys keep the order in which they were put in, and what is undefined stays out. */
export function bodyBytes(body: Json): Uint8Array {
  return utf8(JSON.stringify(body));
}

/** When a message was written, and what it answers. */
export function msgWire(message: Message): Json {
  return {
    sts: message.sentAt ?? message.ts,
    reply: message.replyToText,
    rw: message.replyToWire,
  };
}

export function permsToWire(perms: number): Json {
  const allowed = (bit: number) => (perms & bit ? false : undefined);
  return { sv: allowed(noSave), fw: allowed(noForward), cp: allowed(noCopy) };
}

export function ttlWire(seconds: number): Json {
  return { ttl: seconds > 0 ? seconds : undefined };
}

export function forwardWire({ forwardHops }: Message): Json {
  return forwardHops > 0 ? { fwd: true, fwdn: forwardHops } : {};
}

/** `sender` is what tells who wrote it. */
export function textBody(message: Message, sender: Json, ttl: number): Json {
  return {
    mid: message.wireId,
    text: message.text,
    vo: message.viewOnce || undefined,
    reply: message.replyToText,
    rw: message.replyToWire,
    ...forwardWire(message),
    lp: message.linkPreview && linkPreviewToJson(message.linkPreview),
    ...sender,
    ...permsToWire(message.perms),
    ...ttlWire(ttl),
    ...msgWire(message),
  };
}

/** Of a photo, a video, a voice note, a file or a sticker. Nothing until the relay has its file. */
export function mediaBody(message: Message, sender: Json, ttl: number, extras: Json = {}): Json | undefined {
  const { blobId, mediaKey, mediaKind } = message;
  if (!blobId || !mediaKey) return undefined;
  const inParts = decodeMediaKey(mediaKey);
  const media = {
    kind: mediaKind,
    text: message.text || undefined,
    vo: message.viewOnce || undefined,
    ...ttlWire(ttl),
    blobId,
    ...(inParts ? mediaKeyToWire(inParts) : { key: mediaKey }),
    contentType: message.contentType || "application/octet-stream",
    name: message.mediaName || "file",
    size: inParts?.size ?? message.mediaSize ?? 0,
    pst: extras.pst,
    ...permsToWire(message.perms),
    ...forwardWire(message),
    pd: extras.pd,
    ...MediaAlbum.wire(message),
  };
  return { mid: message.wireId, ...sender, ...msgWire(message), media };
}

/** Each of the two layers of an envelope adds a third, and a card, a quote and the keys need room too. */
const mostTextBytes = 500_000;

/** Whether the relay would take a message or an edit with this text. */
export function fitsEnvelope(text: string): boolean {
  return utf8(JSON.stringify(text)).length <= mostTextBytes;
}
