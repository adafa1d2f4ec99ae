/** Frames are so many milliseconds apart. */
export const frameStep = 200;

/**
 * The time of the next frame, in milliseconds, when so much has elapsed and the frame before had this time. One that comes
 * late or early takes the next free place, so that no two have the same.
 */
export function nextFrameTime(elapsed: number, last: number): number {
  const nearest = Math.round(elapsed / frameStep) * frameStep;
  return nearest <= last ? last + frameStep : nearest;
}
