/*
 * Pins down how a name, a reported type and the first bytes decide what a file counts as.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { contentTypeForExt, extOf, isGifFile, isVideoFile, videoTypeOf } from "./file-types.ts";

// "a.constructor" must find nothing inherited in the lookup, and ".pdf" has no character before
// its dot, so no extension.
test.each([
  ["Letter.DOCX", "DOCX", "application/msword"],
  ["a.tar.gz", "gz", "application/octet-stream"],
  ["a.constructor", "constructor", "application/octet-stream"],
  [".pdf", undefined, "application/octet-stream"],
  ["photo.png.", undefined, "application/octet-stream"],
  ["README", undefined, "application/octet-stream"],
])("the extension and the type of %s", (name, extension, type) => {
  expect([extOf(name), contentTypeForExt(extOf(name))]).toEqual([extension, type]);
});

// In the last row the two answers differ: isVideoFile doesn't list .mpeg, while videoTypeOf falls
// back to video/mp4.
test.each([
  ["clip.MOV", "", true, "video/mp4"],
  ["clip", "video/quicktime", true, "video/quicktime"],
  ["clip.mpeg", "", false, "video/mp4"],
])("whether %s of the type '%s' is a video, and of which type", (name, type, isVideo, sentAs) => {
  expect([isVideoFile({ name, size: 1, type }), videoTypeOf({ name, type })]).toEqual([isVideo, sentAs]);
});

test("a GIF is known by its first bytes, whatever it is called", () => {
  // The bare "GIF" fails because at least four bytes are required.
  expect(["GIF89a", "GIF", "JFIF"].map((start) => isGifFile("x.bin", "", utf8(start)))).toEqual([
    true,
    false,
    false,
  ]);
});
