import type { Rectangle } from "#platform/platform.ts";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import type { Pinch } from "#ui/gestures/pinch-area.tsx";
import type { Point } from "../viewer/zoom.ts";

const mostZoom = 8;

/** How a picture lies behind a frame, which it always covers. */
export interface Placement {
  readonly image: Size;
  readonly frame: Size;
  /** 1 just covers the frame. */
  readonly zoom: number;
  /** Of the picture's upper left corner from the frame's, so never positive. */
  readonly offset: Point;
}

export function centred(image: Size, frame: Size): Placement {
  const scale = coverScale(image, frame);
  const offset = { x: (frame.width - image.width * scale) / 2, y: (frame.height - image.height * scale) / 2 };
  return clampOffset({ image, frame, zoom: 1, offset });
}

/** What lies under the fingers stays under them, unless that would uncover the frame. */
export function pinched(before: Placement, { factor, around, by }: Pinch): Placement {
  const { frame, offset } = before;
  const zoom = Math.min(Math.max(before.zoom * factor, 1), mostZoom);
  const scaled = (at: number, fixed: number) => fixed - ((fixed - at) * zoom) / before.zoom;
  const x = scaled(offset.x, frame.width / 2 + around.x) + by.x;
  const y = scaled(offset.y, frame.height / 2 + around.y) + by.y;
  return clampOffset({ ...before, zoom, offset: { x, y } });
}

/** Keeps the part of the picture that is shown when its frame becomes larger or smaller. */
export function resized(before: Placement, frame: Size): Placement {
  const by = frame.width / before.frame.width;
  const { x, y } = before.offset;
  return clampOffset({ ...before, frame, offset: { x: x * by, y: y * by } });
}

/** What lies inside the frame, in the picture's own pixels. */
export function rectOf(placement: Placement): Rectangle {
  const { frame, image, offset } = placement;
  const scale = scaleOf(placement);
  const x = Math.abs(offset.x) / scale;
  const y = Math.abs(offset.y) / scale;
  const width = Math.min(frame.width / scale, image.width - x);
  const height = Math.min(frame.height / scale, image.height - y);
  return { x, y, width, height };
}

/** Pixels of the page for each pixel of the picture. */
export function scaleOf({ frame, image, zoom }: Placement): number {
  return coverScale(image, frame) * zoom;
}

function coverScale(image: Size, frame: Size): number {
  return Math.max(frame.width / image.width, frame.height / image.height);
}

function clampOffset(placement: Placement): Placement {
  const { frame, image, offset } = placement;
  const scale = scaleOf(placement);
  const x = Math.min(Math.max(offset.x, frame.width - image.width * scale), 0);
  const y = Math.min(Math.max(offset.y, frame.height - image.height * scale), 0);
  return { ...placement, offset: { x, y } };
}
