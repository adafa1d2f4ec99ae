import type { Size } from "#ui/elements/bytes-picture.tsx";

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** The content is scaled from its upper left corner, and then moved by `x` and `y`. */
export interface Zoom extends Point {
  readonly scale: number;
}

export const wholeView: Zoom = { scale: 1, x: 0, y: 0 };
export const doubleTapScale = 2.5;
const mostScale = 6;

export function isZoomed({ scale }: Zoom): boolean {
  return scale > 1.01;
}

/** Scales by this factor, within the limits. What lies under the point stays there. */
export function zoomAround({ scale, x, y }: Zoom, factor: number, point: Point): Zoom {
  const next = Math.min(Math.max(scale * factor, 1), mostScale);
  const moved = (at: number, fixed: number) => fixed - ((fixed - at) * next) / scale;
  return { scale: next, x: moved(x, point.x), y: moved(y, point.y) };
}

/** Where a picture lies that is fitted whole into the viewport. */
function galleryContentRect(viewport: Size, content: Size | undefined): Point & Size {
  if (!content || content.width <= 0 || content.height <= 0) return { x: 0, y: 0, ...viewport };
  const fit = Math.min(viewport.width / content.width, viewport.height / content.height);
  const width = content.width * fit;
  const height = content.height * fit;
  return { x: (viewport.width - width) / 2, y: (viewport.height - height) / 2, width, height };
}

/** On each axis, a picture that fits is centred, and a larger one leaves no gap. Nothing when that is so already. */
export function clampGalleryMatrix(zoom: Zoom, viewport: Size, content: Size | undefined): Zoom | undefined {
  if (viewport.width <= 0 || viewport.height <= 0) return undefined;
  const { scale } = zoom;
  const clamp = (at: number, room: number, start: number, length: number) =>
    room >= length * scale
      ? room / 2 - scale * (start + length / 2)
      : Math.min(Math.max(at, room - scale * (start + length)), -scale * start);
  const rect = galleryContentRect(viewport, content);
  const x = clamp(zoom.x, viewport.width, rect.x, rect.width);
  const y = clamp(zoom.y, viewport.height, rect.y, rect.height);
  return Math.abs(x - zoom.x) < 0.01 && Math.abs(y - zoom.y) < 0.01 ? undefined : { scale, x, y };
}
