/*
 * Checks that the size of a picture is read from its header alone, for files written by hand and
 * by a browser, and that admitPicture holds a picture to the limits of its use. The helpers write
 * just as much of a JPEG, GIF or WebP as the reader looks at.
 */
import { expect, test } from "vitest";
import { bmp, png } from "#test/pictures.ts";
import { openWindow } from "#test/window.ts";
import { admitPicture } from "./picture.ts";
import { readPictureHeader } from "./picture-header.ts";

const hex = (text: string) => Buffer.from(text.replaceAll(" ", ""), "hex");
/**
 * The height comes before the width, so "0002 0003" is 3 wide and 2 high. The length of 0x0b
 * counts itself and all that follows.
 */
const frame = (size: string) => `ffc0 000b 08 ${size} 01 011100`;
const gif = (...frames: string[]) =>
  hex(`474946383961 0200 0300 800000 000000ffffff 21f9 04 00000000 00 ${frames.join("")} 3b`);
/**
 * The place is four words with the low byte first: left, top, width and height.
 */
const gifFrame = (place: string) => `2c ${place} 00 02 02 4401 00`;
/**
 * The chunk starts with the last letter of its type: 20 for a space, 4c for L, 58 for X.
 */
const webp = (chunk: string) => hex(`52494646 00000000 57454250 565038${chunk}`);

// The thumbnail's frame lies within a segment of 15 bytes, which is skipped whole. The GIF's
// second frame starts at 1 and is 16384 wide, which makes 16385, while the height of 3 is still
// the screen's. In the lossy WebP, 03c0 reads as 0xc003, of which the lower 14 bits give 3.
test.each([
  ["a PNG", png(14_000, 3), "png 14000 3"],
  ["a PNG that ends in its header", png(1, 1).subarray(0, 22), undefined],
  ["a JPEG with padding", hex(`ffd8 ffff ffc4 0002 ${frame("0002 0003")}`), "jpeg 3 2"],
  [
    "a JPEG with a thumbnail",
    hex(`ffd8 ffe1 000f ${frame("0001 0001")} ${frame("4000 4000")}`),
    "jpeg 16384 16384",
  ],
  ["a JPEG that hides a frame", hex(`ffd8 ff00 000f ${frame("4000 4000")} ${frame("0001 0001")}`), undefined],
  ["a JPEG that tells its height later", hex(`ffd8 ${frame("0000 0001")}`), undefined],
  ["a GIF", gif(gifFrame("0000 0000 0200 0300")), "gif 2 3"],
  [
    "a GIF that outgrows its screen",
    gif(...["0100", "0040"].map((w) => gifFrame(`0100 0000 ${w} 0100`))),
    "gif 16385 3",
  ],
  ["a GIF with a block of no kind", gif("00", gifFrame("0000 0000 0040 0040")), undefined],
  ["a lossy WebP", webp("20 00000000 000000 9d012a 03c0 0200"), "webp 3 2"],
  ["a lossless WebP", webp("4c 00000000 2f 02400000"), "webp 3 2"],
  ["a WebP with a canvas", webp("58 0a000000 02000000 ffffff 010000"), "webp 16777216 2"],
  ["a BMP whose rows run downwards", bmp(3, -2), "bmp 3 2"],
  ["a BMP that wraps a PNG", bmp(1, 1).with(30, 5), undefined],
  ["a drawing", Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>'), undefined],
  ["nothing", new Uint8Array(), undefined],
])("the header of %s", (_, bytes, told) => {
  const header = readPictureHeader(bytes);
  expect(header && `${header.type.slice(6)} ${header.width} ${header.height}`).toBe(told);
});

// 0x0258 is 600 high and 0x01e0 is 480 wide, exactly the limit; the other two are over it by one.
test("a card takes the JPEG of a shared post, and nothing larger", () => {
  const cards = ["0258 01e0", "0259 01e0", "0258 01e1"].map((size) => hex(`ffd8 ${frame(size)}`));
  expect(cards.map((bytes) => admitPicture(bytes, "card") !== undefined)).toEqual([true, false, false]);
});

// A browser that can't write a type gives a PNG instead, which the comparison of types would
// reveal.
test("what a browser writes is read at its true size", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
  const written = await page.evaluate(async () => {
    const files: [string, number[]][] = [];
    for (const type of ["image/png", "image/jpeg", "image/webp"]) {
      const canvas = new OffscreenCanvas(300, 70);
      canvas.getContext("2d")?.fillRect(0, 0, 300, 70);
      files.push([type, [...new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer())]]);
    }
    return files;
  });
  for (const [type, bytes] of written)
    expect(readPictureHeader(new Uint8Array(bytes))).toEqual({ type, width: 300, height: 70 });
});
