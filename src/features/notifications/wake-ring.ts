import type { Clock, Timer } from "#platform/clock.ts";

/** After so long a caller gives up. */
const ringLasts = 45_000;

/** Shows and sounds a call of which nothing is known but the relay's name for it. */
export interface Ringer {
  /** `declined` tells the account's other devices, which needn't ring on. */
  raise(cid: string, declined: () => void): void;
  /**
   * `isOver` when the caller has ended it. Otherwise its offer may yet be answered, once the account is open. Gives whether
   * the user has let it ring: whoever has answered or declined needn't be told that they missed it.
   */
  lower(cid: string, isOver: boolean): boolean | Promise<boolean>;
}

/** The one call that rings by the wake line. It outlasts a broken connection, but neither its time nor the line's end. */
export class WakeRing {
  #ringing: { cid: string; timeOut: Timer } | undefined;
  /** The last one. Its time may run out here before the relay tells of its end. */
  #rang: { cid: string; wasLetRing: boolean | Promise<boolean> } | undefined;
  #declined: string | undefined;
  #tellRelay: ((cid: string) => void) | undefined;

  constructor(
    private readonly clock: Clock,
    private readonly ringer: Ringer,
    private readonly lineEnded: AbortSignal,
  ) {
    lineEnded.addEventListener("abort", () => this.#lower(false), { once: true });
  }

  get isActive(): boolean {
    return this.#ringing !== undefined;
  }

  /** It is the id of a call, and of another than the one that rings. The relay repeats that one on each new connection. */
  isNew(cid: string): boolean {
    return /^[0-9a-f]{16}$/.test(cid) && cid !== this.#ringing?.cid;
  }

  /** There is a new connection. The last one may have broken before it took the word. */
  sayThrough(tellRelay: (cid: string) => void): void {
    this.#tellRelay = tellRelay;
    if (this.#declined) tellRelay(this.#declined);
  }

  begin(cid: string): void {
    if (this.lineEnded.aborted) return;
    this.#lower(false);
    this.#ringing = { cid, timeOut: this.clock.after(ringLasts, () => this.#lower(false)) };
    this.ringer.raise(cid, () => {
      this.#declined = cid;
      this.#tellRelay?.(cid);
    });
  }

  /** Gives whether it was the last call that has rung. */
  end(cid: string): boolean {
    return this.#takeLast(cid) !== undefined;
  }

  /** The same, but only for a call that the user has let ring. */
  async endMissed(cid: string): Promise<boolean> {
    return (await this.#takeLast(cid)?.wasLetRing) === true;
  }

  #takeLast(cid: string) {
    if (cid === this.#ringing?.cid) this.#lower(true);
    const last = this.#rang;
    if (last?.cid !== cid) return undefined;
    this.#rang = undefined;
    return last;
  }

  #lower(isOver: boolean): void {
    const ringing = this.#ringing;
    if (!ringing) return;
    this.#ringing = undefined;
    ringing.timeOut.stop();
    this.#rang = { cid: ringing.cid, wasLetRing: this.ringer.lower(ringing.cid, isOver) };
  }
}
