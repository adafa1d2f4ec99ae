import { day } from "#core/durations.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";

export const keptFor = 7 * day;
/** For envelopes, and as much again for letters. */
const mostKept = 500;
const mostCharacters = 16_000_000;

/**
 * Which of them have to go; that may be the newest. Anybody can send what can't be opened, so those of unknown groups go
 * first, and then the oldest of whichever group and sender takes the most room.
 */
export function givingWay(
  all: readonly EarlyArrival[],
  isOfKnownGroup: (arrival: EarlyArrival) => boolean,
  now: number,
): EarlyArrival[] {
  const staying = new Set(all.filter(({ keptAt }) => now - keptAt <= keptFor));
  while (staying.size > mostKept || sizeOf(staying) > mostCharacters) {
    const unknown = [...staying].filter((arrival) => !isOfKnownGroup(arrival));
    const weigh = staying.size > mostKept ? ({ length }: EarlyArrival[]) => length : sizeOf;
    const [[oldest] = []] = shares(unknown.length > 0 ? unknown : staying).sort(
      (a, b) => weigh(b) - weigh(a),
    );
    staying.delete(oldest as EarlyArrival);
  }
  return all.filter((arrival) => !staying.has(arrival));
}

function shares(arrivals: Iterable<EarlyArrival>): EarlyArrival[][] {
  const byOwner = new Map<string, EarlyArrival[]>();
  for (const arrival of arrivals) {
    // A sender can make up any number of groups.
    const owner = arrival.sender || arrival.group;
    const share = byOwner.get(owner) ?? [];
    share.push(arrival);
    byOwner.set(owner, share);
  }
  return [...byOwner.values()];
}

function sizeOf(arrivals: Iterable<EarlyArrival>): number {
  return [...arrivals].reduce((sum, { size }) => sum + size, 0);
}
