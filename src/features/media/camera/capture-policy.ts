import type { CameraFacts, OpenCamera, Rectangle } from "#platform/platform.ts";
import type { Size } from "#ui/elements/bytes-picture.tsx";

export const audioBitRate = 128_000;

/** What the zoom button goes through, ascending. */
export function zoomSteps({ min, max }: OpenCamera["zoomRange"]): number[] {
  return [...(min <= 0.75 ? [Math.max(min, 0.5)] : []), 1, ...(max >= 2 ? [2] : [])];
}

export function nextZoomStep(steps: readonly number[], zoom: number): number {
  return steps.find((step) => step > zoom + 0.05) ?? steps[0] ?? 1;
}

export function zoomLabel(zoom: number): string {
  return `${Math.round(zoom * 10) / 10}x`;
}

/** The first camera that faces this way, or -1. */
export function primaryCameraIndex(
  cameras: readonly CameraFacts[],
  direction: CameraFacts["direction"],
): number {
  return cameras.findIndex((camera) => camera.direction === direction);
}

/** The first camera that faces the other way, or else the next one. */
export function flipTargetIndex(cameras: readonly CameraFacts[], current: number): number {
  const direction = cameras[current]?.direction;
  if (!direction) return current;
  const opposite =
    direction === "external" ? -1 : primaryCameraIndex(cameras, direction === "front" ? "back" : "front");
  return opposite >= 0 ? opposite : (current + 1) % cameras.length;
}

/** In bits per second: what fills the size limit in that time, within what looks good. */
export function videoBitrate(seconds: number, mostBytes: number): number {
  return Math.min(Math.max(Math.round((0.9 * mostBytes * 8) / Math.max(seconds, 1)), 4_000_000), 16_000_000);
}

/** How many milliseconds of video and sound fit the size limit. */
export function sizeCapDuration(mostBytes: number, bitRate: number): number {
  return Math.max(0, Math.floor(((0.95 * mostBytes * 8) / (bitRate + audioBitRate)) * 1000));
}

/**
 * The middle of a picture that is seen while it covers the view. Nothing when that is all of it. A photo is a frame of the
 * preview and lies as that does, so the view is never turned to match it.
 */
export function coverCrop(image: Size, view: Size): Rectangle | undefined {
  if (Math.min(image.width, image.height, view.width, view.height) <= 0) return undefined;
  const aspect = view.width / view.height;
  if (Math.abs(image.width / image.height - aspect) < 0.005) return undefined;
  const width = Math.min(Math.max(Math.round(image.height * aspect), 1), image.width);
  const height = Math.min(Math.max(Math.round(image.width / aspect), 1), image.height);
  return {
    x: Math.floor((image.width - width) / 2),
    y: Math.floor((image.height - height) / 2),
    width,
    height,
  };
}
