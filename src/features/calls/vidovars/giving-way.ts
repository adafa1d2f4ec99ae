import type { CallSchedule } from "#records/calls/call-schedule.ts";

/** In characters. */
const mostKept = 4_000_000;

/**
 * Which of the calls that others have planned have to go. All that are kept are read with each start, and anybody can send any number of
 * them, with thousands of names in each. So those of strangers go first, and then those of whoever takes the most room, beginning
 * with what was held long ago.
 */
export function givingWay(
  planned: readonly CallSchedule[],
  isStranger: (organiser: string) => boolean,
): CallSchedule[] {
  let size = planned.reduce((sum, schedule) => sum + sizeOf(schedule), 0);
  if (size <= mostKept) return [];
  const shares = new Map<string, { isStranger: boolean; size: number; calls: CallSchedule[] }>();
  for (const schedule of planned.toSorted((one, other) => lastTimeOf(other) - lastTimeOf(one))) {
    const { org } = schedule;
    const share = shares.get(org) ?? { isStranger: isStranger(org), size: 0, calls: [] };
    shares.set(org, share);
    share.calls.push(schedule);
    share.size += sizeOf(schedule);
  }
  const gone: CallSchedule[] = [];
  while (size > mostKept) {
    const largest = [...shares.values()].reduce((one, other) =>
      (one.isStranger === other.isStranger ? one.size >= other.size : one.isStranger) ? one : other,
    );
    const next = largest.calls.pop();
    if (!next) break;
    gone.push(next);
    largest.size -= sizeOf(next);
    size -= sizeOf(next);
    if (largest.calls.length === 0) shares.delete(next.org);
  }
  return gone;
}

/** When a planned call is over for good. One that repeats may have been planned years ago, and go on. */
function lastTimeOf({ at, cancelled, repeat }: CallSchedule): number {
  return cancelled || repeat === "none" ? at : Number.MAX_SAFE_INTEGER;
}

function sizeOf({ agenda, invitees, name }: CallSchedule): number {
  return 300 + name.length + agenda.length + invitees.length * 64;
}
