/*
 * Gives a GIF, a PNG and a photo to the app's upload preparation inside a real window, and decodes
 * the results with the browser's own decoders. Only numbers and flags come back, to be compared in
 * one step at the end.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { gif, png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { openWindow } from "#test/window.ts";

vi.setConfig({ testTimeout: 120_000 });

/** Each stays for as many milliseconds. */
const frames = [
  [[255, 0, 0], 100],
  [[0, 255, 0], 250],
  [[0, 0, 255], 100],
] as const;

test("pictures and GIFs of the user's are made fit to go public, and the GIFs still move", async () => {
  const { page } = await openWindow();
  const files = [gif(960, 240, frames), png(10, 10), sample("from-camera.jpg")].map((file) => [...file]);
  const seen = await inWindow(
    page,
    async ({ zidure: { uploads } }, [gif, png, photo]) => {
      // The files cross into the window as plain arrays of numbers and become bytes again here.
      const given = (file: number[] | undefined) => new Uint8Array(file ?? []);
      const clean = await uploads.echoGifClean(given(gif));
      const decoder = new ImageDecoder({ data: given([...(clean ?? [])]), type: "image/gif" });
      // The number of repetitions is read below, and it is certain only once the whole file has
      // been taken in.
      await Promise.all([decoder.tracks.ready, decoder.completed]);
      const frames = [];
      for (let frameIndex = 0; frameIndex < 3; frameIndex++) {
        const { image } = await decoder.decode({ frameIndex });
        // One pixel is enough, because each frame has a single colour.
        const canvas = new OffscreenCanvas(1, 1);
        const pen = canvas.getContext("2d");
        pen?.drawImage(image, 0, 0);
        // Which channel is bright, with room for small shifts of colour: [250, 3, 0] gives [true,
        // false, false], so index 0 for red.
        const colour = [...(pen?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3).map((one) => one > 200);
        frames.push([image.displayWidth, image.displayHeight, image.duration, colour.indexOf(true)]);
      }
      const upright = await createImageBitmap(
        new Blob([(await uploads.prepareEchoImage(given(photo))) as BlobPart]),
      );
      return {
        frames,
        loops: decoder.tracks.selectedTrack?.repetitionCount === Number.POSITIVE_INFINITY,
        notGif: await uploads.echoGifClean(given(png)),
        photo: [upright.width, upright.height],
      };
    },
    files,
  );
  // The GIF goes from 960×240 to 480×120 and keeps its shape. Durations are in microseconds here,
  // so 250 milliseconds read as 250_000.
  expect(seen).toEqual({
    frames: [
      [480, 120, 100_000, 0],
      [480, 120, 250_000, 1],
      [480, 120, 100_000, 2],
    ],
    loops: true,
    notGif: undefined,
    photo: [1200, 1600],
  });
});
