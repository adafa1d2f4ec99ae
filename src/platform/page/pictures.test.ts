import { expect, test } from "vitest";
import { openWindow } from "../../../test/window.ts";

test("a thumbnail shows the middle of a picture and fills its square", async () => {
  const { page } = await openWindow();
  await page.waitForFunction(() => window.velmura);
  const colours = await page.evaluate(async () => {
    const wide = new OffscreenCanvas(300, 100);
    const brush = wide.getContext("2d") as OffscreenCanvasRenderingContext2D;
    for (const [third, colour] of ["red", "lime", "blue"].entries()) {
      brush.fillStyle = colour;
      brush.fillRect(third * 100, 0, 100, 100);
    }
    const picture = new Uint8Array(await (await wide.convertToBlob()).arrayBuffer());
    const thumbnail = await window.velmura?.platform.pictures.thumbnail(picture, 144);
    const shown = await createImageBitmap(new Blob([thumbnail as BlobPart], { type: "image/png" }));
    brush.reset();
    brush.drawImage(shown, 0, 0, 100, 100);
    const at = (x: number, y: number) => [...brush.getImageData(x, y, 1, 1).data].join();
    return [shown.width, shown.height, at(3, 3), at(96, 96), String(thumbnail?.slice(1, 4))];
  });
  expect(colours).toEqual([144, 144, "0,255,0,255", "0,255,0,255", "80,78,71"]);
});
