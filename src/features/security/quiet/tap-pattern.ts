import type { DuressStep } from "./duress.ts";

export type Spot = Omit<DuressStep, "taps">;

/** A pattern has at least so many taps, on at most so many spots. */
export const fewestTaps = 3;
const mostSteps = 6;

/** Milliseconds. A later tap on the same spot is a new step, and after a pause a new pattern begins. */
const longestRepeat = 2500;
const longestPause = 6000;

export function tapsOf(steps: readonly DuressStep[]): number {
  return steps.reduce((sum, { taps }) => sum + taps, 0);
}

/** A take with one more tap. While it is recorded, the time between taps doesn't matter. */
export function recorded(steps: readonly DuressStep[], spot: Spot): readonly DuressStep[] {
  return repeated(steps, spot) ?? (steps.length < mostSteps ? [...steps, { ...spot, taps: 1 }] : steps);
}

/** The recent taps with one more, which came `gap` milliseconds after the last. */
export function watched(steps: readonly DuressStep[], spot: Spot, gap: number): readonly DuressStep[] {
  const before = gap > longestPause ? [] : steps;
  return (
    (gap <= longestRepeat && repeated(steps, spot)) || [...before, { ...spot, taps: 1 }].slice(-mostSteps)
  );
}

/** Nothing unless the tap fell on the spot of the last step. */
function repeated(steps: readonly DuressStep[], spot: Spot): DuressStep[] | undefined {
  const last = steps.at(-1);
  return last && sameSpot(last, spot) ? steps.with(-1, { ...last, taps: last.taps + 1 }) : undefined;
}

function sameSpot(one: Spot, other: Spot): boolean {
  return one.surface === other.surface && one.column === other.column && one.row === other.row;
}
