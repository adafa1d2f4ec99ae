/*
 * Builds small MP4 files box by box and checks the length read from each, including broken ones,
 * then reads one real recording.
 */
import { expect, test } from "vitest";
import { sample } from "#test/samples.ts";
import { mp4Duration } from "./mp4-duration.ts";

/**
 * MP4 numbers are big-endian, while the array has the byte order of the machine, hence the swap.
 */
const words = (...numbers: number[]) => Buffer.from(new Uint32Array(numbers).buffer).swap32();
/**
 * The size is written as given, even if it is wrong: 0, 1 and 4 are cases below.
 */
const sized = (size: number, type: string, ...parts: Buffer[]) =>
  Buffer.concat([words(size), Buffer.from(type), ...parts]);
/**
 * The 8 bytes are the size and the type.
 */
const box = (type: string, ...parts: Buffer[]) => sized(8 + Buffer.concat(parts).length, type, ...parts);
/**
 * Three words come first, so the scale is at byte 12 and the duration at byte 16.
 */
const header = (type: string, scale: number, duration: number) => box(type, words(0, 0, 0, scale, duration));
const movie = box("moov", header("mvhd", 1000, 2500));
const track = box("trak", box("mdia", header("mdhd", 100, 700)));

// In the case of version 1 the duration's high word is 1, so 2^32 / 2^31 gives 2.
test.each([
  ["behind a box with a size of 64 bits", [sized(1, "mdat", words(0, 20, 9)), movie], 2.5],
  ["in a box that runs to the end", [sized(0, "moov", header("mvhd", 10, 30))], 3],
  ["of version 1", [box("moov", box("mvhd", words(1 << 24, 0, 0, 0, 0, 2 ** 31, 1, 0)))], 2],
  ["from the track when the movie has no scale", [box("moov", header("mvhd", 0, 5), track)], 7],
  ["from the track when the movie doesn't know", [box("moov", header("mvhd", 1, 0xffffffff), track)], 7],
  ["from the track when the movie's header is short", [box("moov", box("mvhd", words(0)), track)], 7],
  ["not past a box that is smaller than its header", [sized(4, "free"), movie], undefined],
  ["not from a file that was cut off", [movie.subarray(0, -1)], undefined],
  ["not from a size of 64 bits that was cut off", [sized(1, "moov")], undefined],
])("a length is read %s", (_, boxes, seconds) => {
  expect(mp4Duration(Buffer.concat(boxes))).toBe(seconds);
});

test("a recorded note tells its length", () => {
  expect(mp4Duration(sample("note.m4a"))).toBeCloseTo(4, 0);
});
