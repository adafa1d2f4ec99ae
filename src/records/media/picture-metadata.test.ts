/*
 * Checks that withoutMetadata removes a known text from JPEG, PNG and WebP files while a browser
 * still shows the same pixels, and that it gives nothing for files it can't follow to their end.
 * The helpers build segments and chunks that carry the text, and marked holds one file of each
 * format with them put in. The browser decodes each file before and after, and the digests of the
 * pixels are compared.
 */
import { crc32 } from "node:zlib";
import { expect, test } from "vitest";
import { riff, riffChunk } from "#assets/reactions/animated-webp.js";
import { png, webp } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { openWindow } from "#test/window.ts";
import type { Picture } from "./picture.ts";
import { withoutMetadata } from "./picture-metadata.ts";

/**
 * The bytes of exif below are written for this length: 13 characters and a zero make the count of
 * 0x0e, and the text starts at 0x26, which is 38, behind 8 + 2 + 24 + 4 bytes. Another text needs
 * another count.
 */
const secret = "Taken at home";
const number = (value: number) => Buffer.from(new Uint32Array([value]).buffer).swap32();
/** Two tags: a description, and that the picture is to be turned to the right. */
const exif = Buffer.concat([
  Buffer.from(
    "4d4d002a00000008 0002 010e00020000000e00000026 011200030000000100060000 00000000".replaceAll(" ", ""),
    "hex",
  ),
  Buffer.from(`${secret}\0`),
]);

/**
 * The length counts its own two bytes but not the marker. Its upper byte is fixed at 0, so the
 * content can have 253 characters at most.
 */
function segment(marker: number, content: string): Buffer {
  return Buffer.concat([Buffer.of(0xff, marker, 0, 2 + content.length), Buffer.from(content, "latin1")]);
}

/**
 * The length covers the content alone, hence the 4 taken off for the type, while the checksum
 * covers both.
 */
function pngChunk(type: string, content: Buffer | string): Buffer {
  const body = Buffer.concat([Buffer.from(type), Buffer.from(content)]);
  return Buffer.concat([number(body.length - 4), body, number(crc32(body))]);
}

function inserted(file: Uint8Array, at: number, ...parts: Buffer[]): Uint8Array {
  return new Uint8Array(Buffer.concat([file.subarray(0, at), ...parts, file.subarray(at)]));
}

const camera = sample("from-camera.jpg");
const profile = segment(0xe2, "ICC_PROFILE\0colours");
const adobe = segment(0xee, "Adobe\0d\0\0\0\0\0");
/**
 * The JPEG's parts go in right behind its two opening bytes, and the PNG's at 33, behind the
 * signature of 8 bytes and the first chunk of 25. The profile and the MPF segment share the marker
 * 0xe2, so only their content tells which one stays.
 */
const marked = {
  jpeg: Buffer.concat([
    inserted(
      camera,
      2,
      segment(0xfe, secret),
      segment(0xeb, secret),
      profile,
      adobe,
      segment(0xe2, `MPF\0${secret}`),
    ),
    Buffer.from(`ftyp film ${secret}`),
  ]),
  png: inserted(png(60, 20), 33, pngChunk("tEXt", secret), pngChunk("eXIf", exif), pngChunk("caBX", secret)),
  webp: riff(
    riffChunk("VP8X", Buffer.from("0c000000 3b0000 130000".replaceAll(" ", ""), "hex")),
    Buffer.from(webp(60, 20, [[200, 20, 20]])).subarray(12),
    riffChunk("EXIF", exif),
    riffChunk("XMP ", Buffer.from(secret)),
  ),
};

test("a picture loses its place and the film behind it, and no pixel, colour or turn", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const pixelsOf = (bytes: Uint8Array) =>
    page.evaluate(
      async (file) => {
        // The bitmap is turned as the browser reads the file's orientation, so a turn that got
        // lost would change the size or the pixels.
        const shown = await createImageBitmap(new Blob([new Uint8Array(file)]));
        const pen = new OffscreenCanvas(shown.width, shown.height).getContext("2d");
        pen?.drawImage(shown, 0, 0);
        const pixels = pen?.getImageData(0, 0, shown.width, shown.height).data ?? [];
        const digest = await crypto.subtle.digest("SHA-256", new Uint8Array(pixels));
        return `${shown.width} ${shown.height} ${new Uint8Array(digest).join()}`;
      },
      [...bytes],
    );
  for (const [kind, file] of Object.entries(marked)) {
    // A refused file becomes an empty one here. It would pass the search for the text, but the
    // browser can't decode it, so the test still fails.
    const plain = Buffer.from(withoutMetadata(file as Uint8Array as Picture) ?? []);
    expect([kind, plain.includes(secret)]).toEqual([kind, false]);
    expect(await pixelsOf(plain)).toBe(await pixelsOf(file));
    // A second pass must find nothing more to change.
    expect(withoutMetadata(plain as Uint8Array as Picture)).toEqual(new Uint8Array(plain));
  }
  const kept = Buffer.from(withoutMetadata(marked.jpeg as Uint8Array as Picture) ?? []);
  expect([profile, adobe].map((part) => kept.includes(part))).toEqual([true, true]);
});

test("a JPEG that has lost its end gets one, since browsers show it and don't encode it anew", () => {
  const [whole, cut] = [camera, camera.subarray(0, -2)].map((file) =>
    withoutMetadata(file as Uint8Array as Picture),
  );
  expect(cut).toEqual(whole);
});

/**
 * Nothing before the first of these markers can count as a scan for partsOfJpeg, so a file cut
 * here has no pixels.
 */
const pixelsAt = Buffer.from(camera).indexOf("ffda", "hex");

test.each([
  ["a JPEG that was cut off before its pixels", camera.subarray(0, pixelsAt)],
  ["a JPEG without pixels", Buffer.concat([camera.subarray(0, pixelsAt), camera.subarray(-2)])],
  ["a JPEG whose segment runs beyond its end", inserted(camera, 2, Buffer.of(0xff, 0xe1, 0xff, 0xff))],
  ["a PNG that was cut off", png(60, 20).subarray(0, -1)],
  ["a WebP that was cut off", marked.webp.subarray(0, -1)],
  [
    "a WebP that calls itself empty",
    Buffer.concat([marked.webp.subarray(0, 4), Buffer.of(4, 0, 0, 0), marked.webp.subarray(8)]),
  ],
])("%s isn't passed on as it is", (_, file) => {
  expect(withoutMetadata(file as Uint8Array as Picture)).toBeUndefined();
});
