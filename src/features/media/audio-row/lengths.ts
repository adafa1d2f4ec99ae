import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Serial } from "#core/serial.ts";
import { mp4Duration } from "./mp4-duration.ts";

/** The ways to learn the length of one sound, in the order in which they are tried. */
export interface LengthProbe {
  readonly loadBytes?: (() => Promise<Uint8Array | undefined>) | undefined;
  askPlayer(): Promise<number>;
}

const playersTime = 3000;

/** How long sounds are, in seconds, so that a list can say so before any is played. */
export class AudioLengths extends Family {
  /** 0 for one that couldn't be read. It isn't tried again. */
  readonly #known = this.untilLock(new RecentMap<number>(10_000));
  /** So only one file is open at a time, however many rows are drawn. */
  readonly #probes = new Serial();

  /** 0 while it isn't known. */
  lengthOf(key: string): number {
    return this.#known.get(key) ?? 0;
  }

  note(key: string, seconds: number): void {
    this.#known.set(key, seconds);
    this.app.changed();
  }

  /** Never fails. Does nothing if the signal fires before its turn. */
  probeLength(key: string, probe: LengthProbe, unwanted: AbortSignal): Promise<void> {
    return this.#probes.run(async () => {
      if (unwanted.aborted || this.#known.has(key)) return;
      const bytes = await probe.loadBytes?.().catch(() => undefined);
      const length = (bytes && mp4Duration(bytes)) ?? (await this.#askPlayer(probe));
      // The player of a row that has gone can't answer, which says nothing about the file.
      if (length > 0 || !(unwanted.aborted || this.#known.has(key))) this.note(key, length);
    });
  }

  #askPlayer(probe: LengthProbe): Promise<number> {
    return this.app.clock.within(playersTime, () => probe.askPlayer()).catch(() => 0);
  }
}
