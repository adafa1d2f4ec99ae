import type { Pinch } from "#ui/gestures/pinch-area.tsx";

/** How a picture lies in the frame of a Vazad. It isn't held at the edges: what it leaves free is the ground. */
export interface Framing {
  /** 1 shows all of it. */
  readonly zoom: number;
  /** How far its middle is from the frame's, in widths of the frame. */
  readonly x: number;
  readonly y: number;
}

export const unframed: Framing = { zoom: 1, x: 0, y: 0 };

const least = 0.5;
const most = 5;

export function isFramed({ x, y, zoom }: Framing): boolean {
  return zoom !== 1 || x !== 0 || y !== 0;
}

/** What lies under the fingers stays there. The step is in pixels, of which the frame is `width` wide. */
export function framedBy(before: Framing, { around, by, factor }: Pinch, width: number): Framing {
  const zoom = Math.min(Math.max(before.zoom * factor, least), most);
  const moved = (at: number, fixed: number, step: number) =>
    (fixed + step) / width + (at - fixed / width) * (zoom / before.zoom);
  return { zoom, x: moved(before.x, around.x, by.x), y: moved(before.y, around.y, by.y) };
}
