/*
 * Checks the blanking of notes on tiny hand-built boxes, and then on a real clip.
 */
import { expect, test } from "vitest";
import { sample } from "#test/samples.ts";
import { withoutCameraNotes } from "./camera-notes.ts";

/**
 * The size counts its own 4 bytes and the 4 of the type: `box("udta", "x")` says 9.
 */
const box = (type: string, ...parts: (string | Buffer)[]): Buffer => {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  const size = Buffer.alloc(4);
  size.writeUInt32BE(8 + content.length);
  return Buffer.concat([size, Buffer.from(type), content]);
};
/**
 * Nine zeros, as long as the note "+48+11/.." that they replace.
 */
const nothing = Buffer.alloc(9);

// Rows that give `undefined` for `after` fall back to `before`, so they expect the bytes
// unchanged. In the third row one byte is cut off, so the inner box claims 9 bytes and has 8.
test.each([
  ["of the movie", [box("moov", box("udta", "+48+11/.."), "")], [box("moov", box("free", nothing))]],
  [
    "of a track, between others",
    [
      box("mdat", "meta"),
      box("moov", box("trak", box("tkhd"), box("meta", "+48+11/.."), box("mdia", "udta"))),
    ],
    [box("mdat", "meta"), box("moov", box("trak", box("tkhd"), box("free", nothing), box("mdia", "udta")))],
  ],
  ["but none whose size doesn't add up", [box("moov", box("udta", "x").subarray(0, -1))], undefined],
  ["and nothing in what is no MP4", [Buffer.from("udta")], undefined],
])("the notes are blanked %s", (_, before, after = before) => {
  const file = new Uint8Array(Buffer.concat(before));
  // A copy from before the call, to show that the input itself isn't written to.
  const given = file.slice();
  expect(Buffer.from(withoutCameraNotes(file))).toEqual(Buffer.concat(after));
  expect(file).toEqual(given);
});

test("a video keeps its length and loses its title", () => {
  const clip = sample("clip.mp4");
  const clean = withoutCameraNotes(clip);
  const has = (bytes: Uint8Array) => Buffer.from(bytes).includes("Filmed at home");
  expect([has(clip), has(clean), clean.length]).toEqual([true, false, clip.length]);
});
