import { day, minute } from "#core/durations.ts";

export interface Moment {
  /** By the relay's clock. */
  readonly at: number;
  /** Whoever made the change hasn't said when. Of two at once, the one that comes later stays then. */
  readonly isGuessed?: boolean;
  /** When the relay took it and when it came here, for one that did. */
  readonly takenAt?: number;
  readonly heardAt?: number;
}

/** Of what can be changed from several devices, such as the words of a text. */
export interface Change extends Moment {
  /** What holds from then on. Of two changes made at once the larger one stays. */
  readonly value: string | number;
}

/** A change may claim to be so much later than the relay took it: clocks differ. */
export const leeway = minute;

/** Dated by a clock that was ahead and has been set right since. It would hold against all that is changed until then. */
export function isAhead(at: number, now: number): boolean {
  return at > now + leeway;
}

/**
 * Whether a change holds where `last` held. All who read the two decide alike, whichever comes first, and may hear a change
 * twice.
 */
export function holdsAfter(next: Change, last: Change): boolean {
  if (next.heardAt !== undefined && isAhead(last.at, next.heardAt)) return true;
  return next.at === last.at ? next.isGuessed === true || next.value >= last.value : next.at > last.at;
}

/** A relay may say that it took something so much later than the clock here shows: that one may be wrong. */
const longestLag = day;

/**
 * When a change that has come here was made. If it doesn't say so, it counts from when the relay took it. Nobody may say that it was in
 * the future, or no other would hold after it.
 */
export function madeAt(claimed: number | undefined, relayAt: number | undefined, now: number): Moment {
  const taken = Math.min(relayAt ?? now, now + longestLag);
  const isGuessed = claimed === undefined || isAhead(claimed, taken);
  return { ...(isGuessed ? { at: taken, isGuessed } : { at: claimed }), takenAt: taken, heardAt: now };
}

/** The time of a change that is made here: after the one that it replaces, even if that came from a clock that is ahead. */
export function nextAfter(last: number | undefined, now: number): number {
  return last === undefined ? now : Math.max(now, last + 1);
}

/** When what is under each name was changed last. */
export type ChangeTimes = Map<string, number>;

/** Notes a change of what is under `name`, where `value` holds now. False for one that came too late, and doesn't count. */
export function noteChange(times: ChangeTimes, name: string, next: Change, value: Change["value"]): boolean {
  const at = times.get(name);
  if (at !== undefined && !holdsAfter(next, { at, value })) return false;
  times.set(name, next.at);
  return true;
}

/**
 * Keeps a change that is made here, and shows it unless a later one has come meanwhile. What comes is compared with it from now on,
 * and with the one before when it can't be kept.
 */
export async function keepChange(
  times: ChangeTimes,
  { at, name }: { name: string; at: number },
  keep: () => Promise<unknown>,
  show: () => void,
): Promise<void> {
  const before = times.get(name);
  times.set(name, at);
  const isLast = () => times.get(name) === at;
  try {
    await keep();
  } catch (error) {
    if (isLast() && before === undefined) times.delete(name);
    else if (isLast()) times.set(name, before as number);
    throw error;
  }
  if (isLast()) show();
}
