/*
 * Paints one moment of a call: a dark ground, the remote picture over all of it, then the local
 * one in a rounded box at the top right. Either picture may be absent. Both are cropped to their
 * box by the same helper, which restores the canvas state it changes.
 */
import type { FilmSize } from "../../call-tape.ts";

interface Shown {
  readonly remote: ImageBitmap | undefined;
  readonly local: ImageBitmap | undefined;
  readonly mirrorLocal: boolean;
}

interface Box extends FilmSize {
  readonly left: number;
  readonly top: number;
}

/** Draws both sides of a call: one large, and the own camera in a corner. */
export function drawCall(
  paint: OffscreenCanvasRenderingContext2D,
  size: FilmSize,
  { local, mirrorLocal, remote }: Shown,
): void {
  const { height, width } = size;
  paint.imageSmoothingQuality = "medium";
  paint.fillStyle = "#101010";
  paint.fillRect(0, 0, width, height);
  if (remote) cover(paint, remote, { left: 0, top: 0, width, height });
  if (!local) return;
  const side = 0.26 * width;
  // At 1280 by 720 the side is 332.8, so the box starts at 896 and 28.8 and is 443.7 high.
  const inset = { left: 0.96 * width - side, top: 0.04 * height, width: side, height: (side * 4) / 3 };
  const edge = new Path2D();
  edge.roundRect(inset.left, inset.top, inset.width, inset.height, 0.1 * side);
  paint.save();
  paint.clip(edge);
  cover(paint, local, inset, mirrorLocal);
  // Ends the clipping first, or the outer half of the border would be cut off.
  paint.restore();
  paint.lineWidth = 2;
  paint.strokeStyle = "#ffffff66";
  paint.stroke(edge);
}

/** Fills the box with the middle of the picture. */
function cover(
  paint: OffscreenCanvasRenderingContext2D,
  picture: ImageBitmap,
  box: Box,
  mirrored = false,
): void {
  // The larger ratio leaves no gap: 640 by 480 in 1280 by 720 gives 2, so 640 by 360 is read, from
  // 60 down.
  const scale = Math.max(box.width / picture.width, box.height / picture.height);
  const width = box.width / scale;
  const height = box.height / scale;
  const left = (picture.width - width) / 2;
  const top = (picture.height - height) / 2;
  paint.save();
  paint.translate(box.left + box.width / 2, box.top + box.height / 2);
  if (mirrored) paint.scale(-1, 1);
  paint.drawImage(
    picture,
    ...([left, top, width, height] as const),
    ...([-box.width / 2, -box.height / 2, box.width, box.height] as const),
  );
  paint.restore();
}
