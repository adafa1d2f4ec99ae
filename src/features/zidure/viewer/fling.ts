export interface Moment {
  readonly x: number;
  readonly y: number;
  /** In milliseconds. */
  readonly at: number;
}

/** Pixels a second. */
const usuallyEnough = 400;
/** What came before says nothing of how fast it was let go. */
const lately = 100;

/** Whether a pointer was flung downwards when it was lifted. */
export function isFling(path: readonly Moment[], fastEnough = usuallyEnough): boolean {
  const last = path.at(-1);
  const first = last && path.find(({ at }) => last.at - at <= lately);
  const begun = path[0];
  if (!last || !first || !begun || last.at === first.at) return false;
  const down = last.y - first.y;
  return (down * 1000) / (last.at - first.at) > fastEnough && last.y - begun.y > Math.abs(last.x - begun.x);
}
