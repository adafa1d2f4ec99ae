/** A frame key, with who made it. */
export interface HeldKey {
  readonly from: string;
  readonly generation: number;
  readonly key: Uint8Array;
  /** Counts what has come or was made here. */
  readonly order: number;
}

/**
 * Which key to send with. The keyholder's latest one counts, even if its number is low: whoever joins late and becomes keyholder
 * begins to count anew. Until it has come, the highest number counts, and of equal ones that of the smaller id. A key that
 * is older than the one in force never returns, since somebody who has left may know it.
 */
export function keyToUse(
  inForce: HeldKey | undefined,
  keys: Iterable<HeldKey>,
  keyholder: string | undefined,
): HeldKey | undefined {
  const newer = [...keys].filter(({ order }) => order > (inForce?.order ?? -1));
  const theirs = newer.find(({ from }) => from === keyholder);
  if (theirs || inForce?.from === keyholder) return theirs ?? inForce;
  return newer.reduce((best, next) => (isAhead(next, best) ? next : best), inForce);
}

function isAhead(next: HeldKey, best: HeldKey | undefined): boolean {
  if (!best || next.generation !== best.generation) return next.generation > (best?.generation ?? -1);
  return next.from < best.from;
}
