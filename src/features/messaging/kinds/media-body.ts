/*
 * Translates between the map under "media" and a message that carries a file. On the way in,
 * `mediaReading` gives a kind its schema, which checks the map, accepts it if it is of that kind,
 * and hands it to `contentOf`. On the way out, `mediaBody` builds the map from a stored message
 * and from what the upload left in `extras`.
 */
import * as v from "valibot";
import { decodeMediaKey, mediaKeyToWire, rowKeyOfDescriptor } from "#crypto/media/media-key.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { forwardHopsOfWire } from "#records/forward-hops.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { type Json, type Message, permsFromWire } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { forwardWire, msgWire, permsToWire, ttlWire } from "../sending/wire-body.ts";
import type { Content, Occasion, Reading } from "./kind.ts";
import { cutTo, flag, maybe, seconds, upTo } from "./wire-fields.ts";

type FileKind = "image" | "video" | "file" | "voice" | "sticker";

/** Of the poster that travels inside the body of a video. */
export const largestWirePoster = 24_576;

/** The map under "media". Unlike a text, it has its timer and its permissions inside. */
const mediaMap = v.object({
  kind: v.nullish(v.string()),
  text: v.nullish(v.string()),
  blobId: v.nullish(upTo(256)),
  contentType: v.nullish(cutTo(256)),
  name: v.nullish(cutTo(1024)),
  size: v.nullish(v.pipe(v.number(), v.safeInteger(), v.minValue(0))),
  vo: flag,
  ttl: seconds,
  pst: maybe(upTo((largestWirePoster / 3) * 4 + 8)),
  ...v.entriesFromList(["key", "np", "root", "ab"], maybe(upTo(256))),
  ...v.entriesFromList(["v", "n", "ai", "an", "fwdn"], maybe(v.number())),
  ...v.entriesFromList(["sv", "fw", "cp", "fwd"], maybe(v.boolean())),
});

/** How a kind with a file arrives. `words` announce one that is in no album. */
export function mediaReading(kind: FileKind, words: (message: Message, lang: Lang) => string): Reading {
  // An array is turned away first: `v.object` would take it for an object, and since the map needs
  // no field, `[]` would pass as an empty picture.
  return {
    key: "media",
    schema: v.pipe(
      v.object({
        media: v.pipe(
          v.unknown(),
          v.check((map) => !Array.isArray(map)),
          mediaMap,
        ),
      }),
      v.check(({ media }) => mediaKindFrom(media.kind) === kind),
      v.transform(({ media }) => contentOf(media, kind)),
    ),
    // An item of an album announces the whole of it: each of five pictures says "📷 5 photos".
    notice: (message, lang) =>
      message.albumN === undefined
        ? words(message, lang)
        : lang.tx(kind === "video" ? "🎥 {0} videos" : "📷 {0} photos", message.albumN),
  };
}

/** How a kind with a file leaves. Nothing until the relay has its file. */
export function mediaBody(message: Message, { extras = {}, sender, ttl }: Occasion): Json | undefined {
  const { blobId, mediaKey, mediaKind } = message;
  if (!blobId || !mediaKey) return undefined;
  // A stored key that doesn't come apart is sent whole under `key`, and the size then comes from
  // the message.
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

/**
 * A missing or unknown word counts as a picture, so "gif" gives "image". Each map thus fits the
 * schema of exactly one kind.
 */
function mediaKindFrom(word: string | null | undefined): FileKind {
  return (["video", "file", "voice", "sticker"] as const).find((kind) => kind === word) ?? "image";
}

function contentOf(map: v.InferOutput<typeof mediaMap>, kind: FileKind): Content {
  const album = map.vo ? undefined : MediaAlbum.parse(map);
  // `readMessage` spreads these values over those of the outer body, so `ttl` and `perms` from the
  // map win even when they are 0. An empty name becomes undefined, but a size of 0 is kept.
  return {
    text: map.text ?? "",
    viewOnce: map.vo,
    ttl: map.ttl,
    perms: permsFromWire(map),
    forwardHops: forwardHopsOfWire(map),
    blobId: map.blobId || undefined,
    mediaKey: rowKeyOfDescriptor(map) || undefined,
    contentType: map.contentType || undefined,
    mediaName: map.name || undefined,
    mediaSize: map.size ?? undefined,
    albumId: album?.id,
    albumIdx: album?.index,
    albumN: album?.count,
    poster: kind === "video" && !map.vo ? posterOf(map.pst) : undefined,
  };
}

function posterOf(text: string | undefined): Uint8Array | undefined {
  const bytes = readBase64(text);
  // The schema's limit of 32,776 characters is coarse: 24,577 bytes take 32,772 and pass it, so
  // the bytes are counted here. A JPEG starts with ff d8; anything else is dropped, and the video
  // still arrives.
  const fits = bytes && bytes.length >= 4 && bytes.length <= largestWirePoster;
  return fits && bytes[0] === 0xff && bytes[1] === 0xd8 ? bytes : undefined;
}
