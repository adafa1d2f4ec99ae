import type { Clock, Timer } from "#platform/clock.ts";

/** A movement of this length turns one page. */
const farEnough = 40;
/** A movement is over after so many milliseconds without an event. */
const pause = 150;

interface Movement {
  /** How long it is so far. */
  far: number;
  /** Its strongest event, and the weakest since then. */
  peak: number;
  low: number;
  /** The movement turns a page. Otherwise the browser scrolls by it. */
  turns: boolean;
}

/** Makes single movements of the events of a wheel or a touchpad: each turns one page, however long it is. */
export class WheelMovement {
  #last: Movement | undefined;
  #end: Timer | undefined;

  constructor(private readonly clock: Clock) {}

  /** Gives whether the movement is one that turns pages, as `mayTurn` says at its beginning, and whether it does so just now. */
  add(delta: number, mayTurn: () => boolean): { turns: boolean; now: boolean } {
    // Not by the time of the events: they wait while the next page is drawn.
    this.#end?.stop();
    this.#end = this.clock.after(pause, () => {
      this.#last = undefined;
    });
    const strength = Math.abs(delta);
    const {
      far: before,
      low,
      peak,
      turns,
    } = this.#ongoing(delta) ?? {
      far: 0,
      low: strength,
      peak: 0,
      turns: mayTurn(),
    };
    const far = before + delta;
    this.#last = {
      far,
      low: strength > peak ? strength : Math.min(low, strength),
      peak: Math.max(peak, strength),
      turns,
    };
    return { turns, now: turns && Math.abs(before) < farEnough && Math.abs(far) >= farEnough };
  }

  /** A touchpad goes on for a second once the finger has left it, and the next movement may begin in that. */
  #ongoing(delta: number): Movement | undefined {
    const last = this.#last;
    if (!last || delta * last.far < 0) return undefined;
    const gathersWay = last.low < last.peak / 4 && Math.abs(delta) > last.low * 2 + 4;
    return gathersWay ? undefined : last;
  }
}
