import { minute } from "#core/durations.ts";
import { RecentMap } from "#core/recent-map.ts";

const mostRepeats = 3;
/** An envelope may have been on its way for so long. In milliseconds. */
export const longestWay = minute;

/** Counts how often something goes again to devices that couldn't open it, or that others of their user have had. */
export class Repeats {
  readonly #missingSince = new RecentMap<number>(100);
  /** By device and what it is. */
  readonly #counts = new RecentMap<number>(10_000);

  /** Since when a device has missed what came. What went to it again may not have opened either. */
  missingSince(device: string, since: number): number {
    const first = Math.min(since, this.#missingSince.get(device) ?? since);
    this.#missingSince.set(device, first);
    return first;
  }

  mayGo(device: string, name: string): boolean {
    return (this.#counts.get(`${device}|${name}`) ?? 0) < mostRepeats;
  }

  note(device: string, names: Iterable<string>): void {
    for (const name of names)
      this.#counts.set(`${device}|${name}`, (this.#counts.get(`${device}|${name}`) ?? 0) + 1);
  }
}
