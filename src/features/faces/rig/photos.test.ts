/*
 * Runs the photo functions in a real window, on a drawn face instead of a photograph. The page
 * draws the pictures, calls `landmarks` and `cut`, and hands back plain values, which are then
 * checked outside it. One mask fits the face and another is a pixel too large, to see both a cut
 * and a refusal.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { Picture } from "#records/media/picture.ts";
import { inWindow } from "#test/at-home.ts";
import { openWindow } from "#test/window.ts";
import { FaceRig } from "./face-rig.ts";

const drawing = readFileSync(join(programFolder, "test/samples/face.svg"), "utf8");

test("a face is found on a photo, and cut out of it as a cartoon", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
  const { found, none, colours, alphas, wrongMask } = await inWindow(
    page,
    async ({ program }, svg) => {
      const { facePhotos } = program.platform;
      const side = 256;
      // Gives the bytes of an encoded picture, as a file would, not the canvas itself.
      const photoOf = async (paint: (pen: OffscreenCanvasRenderingContext2D) => void, size = side) => {
        const canvas = new OffscreenCanvas(size, size);
        const pen = canvas.getContext("2d");
        if (pen) paint(pen);
        return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()) as Picture;
      };
      const image = new Image();
      // Encoded, as a bare "#" in the drawing would end the data address.
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const face = await photoOf((pen) => pen.drawImage(image, 0, 0, side, side));
      // White on the left half and black on the right, the colour a new pen fills with.
      const mask = (size?: number) =>
        photoOf((pen) => {
          pen.fillRect(0, 0, side, side);
          pen.fillStyle = "white";
          pen.fillRect(0, 0, side / 2, side);
        }, size);
      const cut = await facePhotos.cut(face, { mask: await mask(), toon: true, longest: 128 });
      const pen = new OffscreenCanvas(cut.width, cut.height).getContext("2d");
      pen?.drawImage(cut, 0, 0);
      const { data = [] } = pen?.getImageData(0, 0, cut.width, cut.height) ?? {};
      // One list of red, green, blue and alpha for each pixel, row by row, so the first
      // `cut.width` of them are the top row.
      const pixels = Array.from({ length: data.length / 4 }, (_, at) => [...data.slice(at * 4, at * 4 + 4)]);
      const options = { mask: await mask(side + 1), toon: false, longest: 128 };
      return {
        found: await facePhotos.landmarks(face),
        none: await facePhotos.landmarks(await mask()),
        colours: new Set(pixels.filter((one) => one[3] === 255).map(String)).size,
        alphas: [0, cut.width - 1].map((x) => pixels[x]?.[3]),
        wrongMask: await facePhotos.cut(face, options).catch(({ code }) => code),
      };
    },
    drawing,
  );
  // The points come back in pixels of the photo, whose edge is 256.
  const rig = FaceRig.fromMlKit(found, 256);
  // Where the drawing has its eyes and its chin.
  const away = [rig?.eyeR, rig?.eyeL, rig?.points[8]].map((point, index) => {
    const [x = 0, y = 0] =
      [
        [102, 115],
        [153, 115],
        [128, 210],
      ][index] ?? [];
    // A point that is missing counts as 0,0, which is over 100 pixels from each of these places
    // and so fails the test.
    return Math.hypot((point?.x ?? 0) - x, (point?.y ?? 0) - y);
  });
  expect(Math.max(...away)).toBeLessThan(10);
  expect(none).toBe(undefined);
  // A cartoon has few flat colours. Only opaque pixels count, or the blended edge of the mask
  // would add its own.
  expect(colours).toBeLessThan(40);
  // The top left corner lies under the white of the mask and stays opaque, the top right one under
  // the black and vanishes.
  expect([alphas, wrongMask]).toEqual([[255, 0], "damaged"]);
});
