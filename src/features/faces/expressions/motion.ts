type Mover = (now: number) => void;

/** The one clock for all animations in the window. A hidden window has no frames, so nothing moves there. */
export class Motion {
  readonly #movers = new Set<Mover>();
  #turning = false;

  /** Calls `mover` with each frame until the given function is called. `nextFrame` is that of the page. */
  join(mover: Mover, nextFrame: (turn: Mover) => unknown): () => void {
    const turn: Mover = (now) => {
      for (const one of this.#movers) one(now);
      this.#turning = this.#movers.size > 0;
      if (this.#turning) nextFrame(turn);
    };
    this.#movers.add(mover);
    if (!this.#turning) nextFrame(turn);
    this.#turning = true;
    return () => void this.#movers.delete(mover);
  }
}
