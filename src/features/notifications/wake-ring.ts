import { RecentMap } from "#core/recent-map.ts";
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
  /** The user is asked anew to join a call. What they have chosen for it before doesn't count any more. */
  forget?(cid: string): void;
}

/** What the relay says of a call. `offer` grows when the user is asked anew to join a group's call; an older relay leaves it out. */
export interface WakingCall {
  readonly cid: string;
  readonly offer?: number | undefined;
}

/** The one call that rings by the wake line. It outlasts a broken connection, but neither its time nor the line's end. */
export class WakeRing {
  #ringing: (WakingCall & { timeOut: Timer }) | undefined;
  /** The last calls, and whether the user has let them ring and wasn't told yet that they missed them. */
  readonly #rang = new RecentMap<Pick<WakingCall, "offer"> & { wasLetRing: boolean | Promise<boolean> }>(64);
  #declined: WakingCall | undefined;
  #tellRelay: ((call: WakingCall) => void) | undefined;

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

  /** Whether this call doesn't ring already. The relay repeats its word on each new connection. */
  isNew({ cid, offer }: WakingCall): boolean {
    return isCall(cid) && (cid !== this.#ringing?.cid || (offer ?? 0) > (this.#ringing.offer ?? 0));
  }

  /** There is a new connection. The last one may have broken before it took the word. */
  sayThrough(tellRelay: (call: WakingCall) => void): void {
    this.#tellRelay = tellRelay;
    if (this.#declined) tellRelay(this.#declined);
  }

  begin(call: WakingCall): void {
    if (this.lineEnded.aborted) return;
    this.#lower(false);
    this.#declined = undefined;
    const before = this.#rang.get(call.cid);
    if (before && (call.offer ?? 0) > (before.offer ?? 0)) this.ringer.forget?.(call.cid);
    this.#ringing = { ...call, timeOut: this.clock.after(ringLasts, () => this.#lower(false)) };
    this.ringer.raise(call.cid, () => {
      this.#declined = call;
      this.#tellRelay?.(call);
    });
  }

  /** Gives whether that is news: the relay repeats it too. */
  end(cid: string): boolean {
    return (this.#takeLast(cid) ?? false) !== false;
  }

  /** Ends the ringing of a call that the user has let ring, or that has rung while there was no connection. Gives whether that is news. */
  async endMissed(cid: string): Promise<boolean> {
    return isCall(cid) && (await (this.#takeLast(cid) ?? true));
  }

  #takeLast(cid: string): boolean | Promise<boolean> | undefined {
    if (cid === this.#ringing?.cid) this.#lower(true);
    const last = this.#rang.get(cid);
    this.#rang.set(cid, { ...last, wasLetRing: false });
    return last?.wasLetRing;
  }

  #lower(isOver: boolean): void {
    const ringing = this.#ringing;
    if (!ringing) return;
    this.#ringing = undefined;
    ringing.timeOut.stop();
    const { cid, offer } = ringing;
    this.#rang.set(cid, { offer, wasLetRing: this.ringer.lower(cid, isOver) });
  }
}

function isCall(cid: string): boolean {
  return /^[0-9a-f]{16}$/.test(cid);
}
