/*
 * Runs media maps through `readMessage`, so that the schemas, the choice of kind and the
 * conversion are tested together. The first table has maps whose odd values are repaired or
 * dropped one by one; the second has values that cost the whole message.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { readMessage } from "./read-message.ts";

/**
 * Starts with the two bytes that `posterOf` looks for, ff and d8; the rest stays zero.
 */
const jpeg = (length: number) => toBase64(new Uint8Array(length).fill(0xff, 0, 1).fill(0xd8, 1, 2));
const album = { ab: "x", ai: 1, an: 5 };

/**
 * The outer `ttl` of 5 is there to be ignored: the case `{}` expects 0, since a media body has its
 * timer inside the map. The poster is compared by its length.
 */
function read(media: unknown) {
  const message = readMessage({ mid: "w", ttl: 5, fw: false, media });
  return typeof message === "string"
    ? message
    : { ...message.fields, ttl: message.ttl, poster: message.poster?.length };
}

test.each([
  [{}, { mediaKind: "image", text: "", mediaKey: undefined, ttl: 0, perms: 0 }],
  [
    { kind: "gif", name: null, contentType: "" },
    { mediaKind: "image", contentType: undefined },
  ],
  [
    { kind: "voice", ttl: 30.7, sv: false, cp: false },
    { mediaKind: "voice", ttl: 30, perms: 5 },
  ],
  [
    { ttl: "9", vo: 1, fwdn: 5000 },
    { ttl: 0, viewOnce: false, forwardHops: 999 },
  ],
  [album, { albumId: "x", albumIdx: 1, albumN: 5 }],
  [
    { ...album, vo: true },
    { viewOnce: true, albumId: undefined },
  ],
  [{ ...album, an: 31 }, { albumId: undefined }],
  [{ kind: "video", pst: jpeg(24_576) }, { poster: 24_576 }],
  [{ kind: "video", pst: jpeg(24_577) }, { poster: undefined }],
  [{ kind: "video", pst: "AAAAAAAA" }, { poster: undefined }],
  [{ kind: "video", pst: jpeg(9), vo: true }, { poster: undefined }],
  [{ kind: "image", pst: jpeg(9) }, { poster: undefined }],
])("a media body is read by what is inside its map: case %#", (media, expected) => {
  expect(read(media)).toMatchObject(expected);
});

test.each([
  { size: "x" },
  { size: 1.5 },
  { kind: 3 },
  { text: {} },
  { blobId: 1 },
  { name: [] },
  "media",
  null,
])("%j becomes no message, and no empty text either", (media) => expect(read(media)).toBe("malformed"));
