/*
 * Scales clear pictures through the platform of a real window, and checks the size and the first
 * pixel of what comes back.
 */
import { expect, test } from "vitest";
import type { Picture } from "#records/media/picture.ts";
import { inWindow } from "#test/at-home.ts";
import { openWindow } from "#test/window.ts";

test("a scaled picture keeps its shape, is never enlarged, and never turns black", {
  timeout: 120_000,
}, async () => {
  const { page } = await openWindow();
  const seen = await inWindow(page, async ({ program: { platform } }) => {
    async function scaleClear(width: number, height: number, type: "image/jpeg" | "image/webp") {
      const clear = new OffscreenCanvas(width, height);
      const pen = clear.getContext("2d");
      const png = new Uint8Array(await (await clear.convertToBlob()).arrayBuffer()) as Uint8Array as Picture;
      const { bytes } = await platform.pictures.scaled(png, { longest: 100, quality: 88, type });
      const shown = await createImageBitmap(new Blob([bytes as BlobPart]));
      // The canvas is still clear here, so the pixel read from it shows the picture's own
      // transparency.
      pen?.drawImage(shown, 0, 0);
      return [shown.width, shown.height, pen?.getImageData(0, 0, 1, 1).data.join()];
    }
    const text = new TextEncoder().encode("no picture") as Uint8Array as Picture;
    return [
      await scaleClear(300, 400, "image/jpeg"),
      await scaleClear(40, 30, "image/webp"),
      await scaleClear(1000, 1, "image/webp"),
      await platform.pictures
        .scaled(text, { longest: 9, quality: 9, type: "image/jpeg" })
        .catch(({ code }) => code),
    ];
  });
  // 300 by 400 shrinks by 100 / 400 to 75 by 100, and JPEG, which has no transparency, gets white.
  // 40 by 30 stays. 1000 by 1 would become 0.1 high, and keeps one line.
  expect(seen).toEqual([[75, 100, "255,255,255,255"], [40, 30, "0,0,0,0"], [100, 1, "0,0,0,0"], "damaged"]);
});
