import { hour } from "#core/durations.ts";

/** How often sending a message failed while there was a link, and when it failed first. */
export type Fails = readonly [count: number, first: number];

export const mostFails = 6;
const patience = hour;

/** The relay has refused it for good. It counts as if it had failed for ages. */
export const refused: Fails = [mostFails, 1];

/** The relay doesn't know its reader. It counts as if it had failed for ages, until the relay does. */
export const unreached: Fails = [mostFails, 2];

export function isRefused(fails: Fails | undefined): boolean {
  return fails?.[1] === refused[1] || isUnreached(fails);
}

export function isUnreached(fails: Fails | undefined): boolean {
  return fails?.[1] === unreached[1];
}

/** Whether it has failed for good. A few failures in a row don't mean that, nor does one of long ago. */
export function isStuck(fails: Fails | undefined, now: number): boolean {
  return fails !== undefined && fails[0] >= mostFails && now - fails[1] >= patience;
}
