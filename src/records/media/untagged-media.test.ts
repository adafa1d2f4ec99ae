/*
 * Checks that untagged blanks the boxes of an MP4 that can hold the place of a recording, and
 * gives back the very same object when the boxes don't add up or there are none. The helpers write
 * boxes with right or wrong sizes, and the expected files are built from the same parts. Sample
 * tables in an MP4 point to absolute positions in the file, so a box has to be overwritten where
 * it is, not cut out.
 */
import { expect, test } from "vitest";
import { untagged } from "./untagged-media.ts";

const place = "+52.5200+013.4050/";
const number = (value: number) => Buffer.from(new Uint32Array([value]).buffer).swap32();
/**
 * The size is written as given, even when it is wrong. The type is latin1 so that \xa9 stays a
 * single byte.
 */
const sized = (size: number, type: string, ...parts: (Buffer | string)[]) =>
  Buffer.concat([number(size), Buffer.from(type, "latin1"), ...parts.map((part) => Buffer.from(part))]);
const box = (type: string, ...parts: (Buffer | string)[]) =>
  sized(8 + parts.reduce((sum, { length }) => sum + length, 0), type, ...parts);
/** Its size has 64 bits. */
const long = (type: string, content: string) =>
  sized(1, type, number(0), number(16 + content.length), content);

/**
 * The samples contain the letters "udta", which a plain search through the bytes would mistake for
 * a box.
 */
const samples = box("mdat", "udta", "pictures and sound");
const header = box("mvhd", "times");
const tags = box("udta", box("\xa9xyz", number(0x00_12_15_c7), place));
const keys = box("meta", box("keys", "com.apple.quicktime.location.ISO6709"), box("ilst", place));
/**
 * As long as the box it replaces: the header of 8 bytes stays, and zeros fill the rest.
 */
const emptied = ({ length }: Buffer) => box("free", Buffer.alloc(length - 8));
const emptiedLong = sized(1, "free", number(0), number(16 + place.length), Buffer.alloc(place.length));

test.each<[string, before: Buffer[], after: Buffer[]]>([
  ["before the samples", [box("moov", header, tags), samples], [box("moov", header, emptied(tags)), samples]],
  ["behind them", [samples, box("moov", keys, header)], [samples, box("moov", emptied(keys), header)]],
  [
    "in a track",
    [box("moov", box("trak", header, tags, keys), tags)],
    [box("moov", box("trak", header, emptied(tags), emptied(keys)), emptied(tags))],
  ],
  ["at the top", [samples, keys], [samples, emptied(keys)]],
  [
    "with sizes of 64 bits",
    [long("mdat", "udta"), box("moov", long("meta", place), header)],
    [long("mdat", "udta"), box("moov", emptiedLong, header)],
  ],
  [
    "in a box that runs to the end",
    [samples, sized(0, "moov", header, tags)],
    [samples, sized(0, "moov", header, emptied(tags))],
  ],
])("the place is gone %s, and nothing else has moved or changed", (_, before, after) => {
  // As a part of something larger, which must stay as it was.
  const file = Buffer.concat([Buffer.from("around"), ...before]);
  // The view starts 6 bytes into its buffer, so offsets must count from there. The copy shows that
  // the input isn't written to, even where a place was found.
  const copy = Buffer.from(file);
  expect(Buffer.from(untagged(file.subarray(6)))).toEqual(Buffer.concat(after));
  expect(file).toEqual(copy);
});

// A size of 0 runs to the end, so each of the 100,000 boxes holds all those behind it, and a
// descent without a limit would exhaust the stack. Eight bytes of 0xff read as -1 in boxesIn, less
// than any header.
test.each([
  ["tags larger than what they are in", box("moov", header, sized(999, "udta", place), header)],
  ["a size smaller than its own header", box("moov", sized(7, "udta", place))],
  ["a size of 64 bits that was cut off", box("moov", sized(1, "udta", "short"))],
  ["a size beyond all numbers", box("moov", sized(1, "udta", Buffer.alloc(8, 0xff), place))],
  ["a recording that was cut off", Buffer.concat([samples, box("moov", header, tags)]).subarray(0, -1)],
  ["a box that holds itself over and over", Buffer.from("\0\0\0\0moov".repeat(100_000), "latin1")],
  ["another kind of file", Buffer.from("\x1aE\xdf\xa3 webm moov udta", "latin1")],
  ["nothing", Buffer.alloc(0)],
])("a file with %s is left as it is", (_, file) => {
  expect(untagged(file)).toBe(file);
});
