/*
 * Checks that itemOf, when it gets no picture from a PNG, still hands back its bytes without a
 * text chunk put into them.
 */
import { expect, test } from "vitest";
import type { Platform } from "#platform/platform.ts";
import { png } from "#test/pictures.ts";
import { itemOf } from "./file-items.ts";

test("a photo with too many pixels to be shown goes as a file, and still doesn't tell where it was taken", async () => {
  const bare = png(9000, 9000);
  const note = Buffer.from("\0\0\0\x04tEXthome\0\0\0\0", "latin1");
  // The signature (8 bytes) and the header chunk (25) end at 33, so the note becomes the second
  // chunk.
  const photo = new Uint8Array(Buffer.concat([bare.subarray(0, 33), note, bare.subarray(33)]));
  const { bytes, picture } = await itemOf({} as Platform, { name: "panorama.png" }, photo);
  expect([picture, Buffer.compare(bytes, bare)]).toEqual([undefined, 0]);
});
