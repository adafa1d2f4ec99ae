import { isAhead } from "#records/last-change.ts";

/** What is shown of somebody. */
export interface PresenceInfo {
  readonly online: boolean;
  readonly lastSeen: number | undefined;
}

/** The control "pres". */
export interface PresenceWord {
  readonly on: boolean;
  /**
   * By the relay's clock, and by the sender's own in earlier versions. A word of going offline has none when it would give away the last
   * seen.
   */
  readonly at?: number | undefined;
  /** Whether the sender shares their last seen with the user. */
  readonly ls?: boolean | undefined;
}

/** "Online" holds this long without being repeated, since a window that is closed says nothing more. */
const onlineLasts = 100_000;

/** What the relay and a person's own devices have said of them. All times are by the relay's clock. */
export class PeerPresence {
  #info: PresenceInfo | undefined;
  #sharesLastSeen = false;
  /** When they were last known to be online. */
  #onlineAt = 0;
  /** The time of the last word that was accepted. */
  #wordAt = 0;
  #hasSpoken = false;
  #datesWords = false;
  #saidOffline = false;
  #answersQuestions = true;

  constructor(savedLastSeen: number | undefined) {
    if (savedLastSeen === undefined) return;
    this.#info = { online: false, lastSeen: savedLastSeen };
    this.#sharesLastSeen = true;
    // A peer's last word in an earlier run may have been that they are offline. The relay calls a hidden window online.
    this.#saidOffline = true;
    this.#datesWords = true;
  }

  /** The peer has told of their presence, so the relay needn't be asked. */
  get hasSpoken(): boolean {
    return this.#hasSpoken;
  }

  /** False for builds that are too old to know "presq". They don't date their word of being online. */
  get answersQuestions(): boolean {
    return this.#answersQuestions;
  }

  get lastSeen(): number | undefined {
    return this.#info?.lastSeen;
  }

  /** When they turn offline unless more is heard. */
  get lapsesAt(): number | undefined {
    return this.#info?.online ? this.#onlineAt + onlineLasts + 1 : undefined;
  }

  at(now: number): PresenceInfo | undefined {
    this.#comeBackTo(now);
    const { lapsesAt } = this;
    return lapsesAt !== undefined && now >= lapsesAt ? this.#gone() : this.#info;
  }

  /** Gives whether they count as online. A hidden window stays connected, so their own "offline" outweighs the relay. */
  hearRelay(isConnected: boolean, now: number): boolean {
    const online = isConnected && !(this.#saidOffline && this.#datesWords);
    this.#info = !online && this.#info?.online ? this.#gone() : { online, lastSeen: this.lastSeen };
    if (online) this.#onlineAt = now;
    return online;
  }

  /** Takes what a peer says of their presence. Their own clock may be wrong, so it counts only where the relay says nothing. */
  hearWord({ on, at, ls }: PresenceWord, relayAt: number | undefined, now: number): void {
    this.#comeBackTo(now);
    const time = Math.trunc(Math.min(relayAt ?? at ?? now, now));
    this.#hasSpoken = true;
    this.#datesWords ||= at !== undefined;
    if (on || at !== undefined) this.#answersQuestions = at !== undefined;
    if (ls !== undefined || !on) this.#sharesLastSeen = ls === true;
    if (!this.#sharesLastSeen && this.#info) this.#info = { ...this.#info, lastSeen: undefined };

    if (time < this.#wordAt || (on && now - time > onlineLasts)) return;
    this.#wordAt = time;
    this.#onlineAt = time;
    this.#saidOffline = !on;
    this.#info = on ? { online: true, lastSeen: this.lastSeen } : this.#gone();
  }

  /** Drops times from when the relay's clock was ahead: by them, nothing new would count for hours. */
  #comeBackTo(now: number): void {
    if (isAhead(this.#wordAt, now)) this.#wordAt = 0;
    if (isAhead(this.#onlineAt, now)) this.#onlineAt = now;
    if (this.#info && isAhead(this.#info.lastSeen ?? 0, now))
      this.#info = { ...this.#info, lastSeen: undefined };
  }

  #gone(): PresenceInfo {
    return { online: false, lastSeen: this.#sharesLastSeen ? this.#onlineAt : undefined };
  }
}
