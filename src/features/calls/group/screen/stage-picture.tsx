/*
 * Draws the call's tiles onto an offscreen canvas and hands back the raw pixels. The canvas is
 * first set up so that window coordinates land in the right place, and after that the tiles are
 * painted in document order at the positions the browser reports for them.
 */
import type { StageFrame } from "../rings/group-surface.ts";

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

const nameInset = 16;

/**
 * The stage as it lies in the window, whole and on black in a picture of this size. A page can't photograph its elements, so each tile
 * is drawn again: a video, or else the member's picture, and the name.
 */
export function pictureOfStage(stage: HTMLElement, size?: { width: number; height: number }): StageFrame {
  const whole = stage.getBoundingClientRect();
  const { width, height } = size ?? { width: Math.round(whole.width), height: Math.round(whole.height) };
  const canvas = new OffscreenCanvas(width, height);
  const paint = canvas.getContext("2d", { willReadFrequently: true });
  if (!paint) throw new Error("there is nothing to draw on");
  // The smaller ratio keeps the whole stage visible: 800 by 600 into 1280 by 720 gives min(1.6,
  // 1.2) = 1.2, so it is drawn 960 wide with 160 black on either side.
  const scale = Math.min(width / whole.width, height / whole.height);
  paint.fillStyle = "black";
  paint.fillRect(0, 0, width, height);
  paint.translate((width - whole.width * scale) / 2, (height - whole.height * scale) / 2);
  paint.scale(scale, scale);
  // Canvas transforms apply to points in reverse order: the stage's corner moves to zero first,
  // then comes the scale, then the centring.
  paint.translate(-whole.left, -whole.top);
  for (const tile of stage.querySelectorAll<HTMLElement>("[data-tile]")) drawTile(paint, tile);
  return { width, height, rgba: paint.getImageData(0, 0, width, height).data };
}

function drawTile(paint: OffscreenCanvasRenderingContext2D, tile: HTMLElement): void {
  const { backgroundColor, borderRadius, font } = getComputedStyle(tile);
  const box = tile.getBoundingClientRect();
  // Saved before the clip, since a clip can only shrink: without the restore the next tile would
  // be cut to this one's shape.
  paint.save();
  paint.beginPath();
  paint.roundRect(box.left, box.top, box.width, box.height, Number.parseFloat(borderRadius) || 0);
  paint.clip();
  paint.fillStyle = backgroundColor;
  paint.fill();
  const video = tile.querySelector("video");
  const picture = tile.querySelector("img");
  // A video has no width until its first data is there; until then the picture is drawn, if it has
  // loaded.
  if (video && video.videoWidth > 0) drawVideo(paint, video, box);
  else if (picture?.complete && picture.naturalWidth > 0) {
    const { left, top, width, height } = picture.getBoundingClientRect();
    paint.drawImage(picture, left, top, width, height);
  }
  paint.restore();
  // Written after the restore, so that neither the clip nor a mirrored video's flip touches the
  // name.
  paint.font = font;
  paint.fillStyle = "white";
  paint.shadowBlur = 6;
  paint.shadowColor = "black";
  paint.fillText(
    tile.dataset.tile ?? "",
    box.left + nameInset,
    box.bottom - nameInset,
    box.width - 2 * nameInset,
  );
  // The shadow was set outside the saved state and would otherwise spread to the next tile.
  paint.shadowBlur = 0;
}

function drawVideo(paint: OffscreenCanvasRenderingContext2D, video: HTMLVideoElement, box: Box): void {
  const { videoWidth, videoHeight } = video;
  const across = box.width / videoWidth;
  const down = box.height / videoHeight;
  // A 640 by 480 video in a 320 by 180 box has ratios 0.5 and 0.375. "contain" takes 0.375 and
  // draws 240 by 180; otherwise 0.5 gives 320 by 240, and the caller's clip cuts 30 off top and
  // bottom.
  const scale = video.style.objectFit === "contain" ? Math.min(across, down) : Math.max(across, down);
  const width = videoWidth * scale;
  const height = videoHeight * scale;
  // With the origin in the middle of the box, the flip below mirrors the video in place. The
  // caller's restore undoes both.
  paint.translate(box.left + box.width / 2, box.top + box.height / 2);
  if (video.dataset.mirrored === "true") paint.scale(-1, 1);
  paint.drawImage(video, -width / 2, -height / 2, width, height);
}
