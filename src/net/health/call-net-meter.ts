/** What a call knows of its connection at one moment. */
export interface CallNetReading {
  /** Packets of the incoming sound since the call began. */
  readonly lost?: number | undefined;
  readonly received?: number | undefined;
  /** In seconds, there and back. */
  readonly roundTrip?: number | undefined;
  /** The share of packets that the other side misses, from 0 to 1. */
  readonly remoteLoss?: number | undefined;
  /** When the other side's report of that came, in milliseconds. */
  readonly reportedAt?: number | undefined;
}

const mostLoss = 0.08;
const longestRoundTrip = 0.6;
const fewestPackets = 10;

/** Tells whether the network of a call is poor. It takes two readings in a row to change its mind. */
export class CallNetMeter {
  poor = false;
  #last: Pick<CallNetReading, "lost" | "received"> = {};
  #bad = 0;
  #good = 0;

  feed(reading: CallNetReading): boolean {
    const { roundTrip, remoteLoss } = reading;
    const loss = this.#lossSince(reading);
    if (loss === undefined && remoteLoss === undefined && roundTrip === undefined) return this.poor;
    const isBad =
      (loss ?? 0) > mostLoss || (remoteLoss ?? 0) > mostLoss || (roundTrip ?? 0) > longestRoundTrip;
    this.#bad = isBad ? this.#bad + 1 : 0;
    this.#good = isBad ? 0 : this.#good + 1;
    if (this.#bad >= 2) this.poor = true;
    if (this.#good >= 2) this.poor = false;
    return this.poor;
  }

  /** Another call begins. */
  reset(): void {
    this.poor = false;
    this.#last = {};
    this.#bad = 0;
    this.#good = 0;
  }

  /** Nothing when too few packets came to tell. */
  #lossSince({ lost, received }: CallNetReading): number | undefined {
    const before = this.#last;
    this.#last = { lost: lost ?? before.lost, received: received ?? before.received };
    if (lost === undefined || received === undefined) return undefined;
    if (before.lost === undefined || before.received === undefined) return undefined;
    const nowLost = Math.max(0, lost - before.lost);
    const packets = nowLost + Math.max(0, received - before.received);
    return packets < fewestPackets ? undefined : nowLost / packets;
  }
}
