import { Family } from "#core/family.ts";
import type { ToldDecision } from "#features/messaging/receiving/book-letter.ts";
import { nextAfter } from "#records/last-change.ts";
import {
  decodePolicy,
  encodePolicy,
  hiddenThing,
  hiddenThings,
  hidesLastSeen,
  hidesOnline,
  migrateHidden,
  type PresencePolicy,
  presenceHiding,
  type SharedPresence,
  sharesLastSeen,
  sharesOnline,
} from "./presence-rules.ts";

/** `t` has the time of each choice, since another device may have made another one meanwhile. `at` is that of the last. */
type PresenceSync = { readonly [Key in keyof SharedPresence]?: SharedPresence[Key] | undefined } & {
  readonly at?: number | undefined;
  readonly t?: Readonly<Record<string, number>> | undefined;
};

/** Who may know that the user is online, and when they last were. It is the same on all their devices. */
export class PresenceSharing extends Family {
  #policy: PresencePolicy = { bits: new Map(), at: 0 };
  override async load(): Promise<void> {
    const { clock, log, secureStore } = this.app;
    const stored = await secureStore.presPolicy.read();
    if (stored !== undefined) {
      this.#policy = decodePolicy(stored);
      return;
    }
    const bits = migrateHidden(await secureStore.presHidden.read());
    if (bits.size === 0) return;
    this.#adopt({ bits, at: clock.now() });
    await this.#save();
    log("trust", "pres_policy_migrated", { n: bits.size });
  }

  /** What was chosen before there was a book has its own time. */
  override storeOpened(): void {
    const { book } = this.app;
    for (const thing of hiddenThings(this.#shared))
      if (!book.last("presence", thing)) book.heard("presence", thing, true, this.#policy.at);
  }

  /** What the book says, for the user's other devices. */
  get toldToDevices() {
    const { book } = this.app;
    const { bits, l, s } = presenceHiding(this.#hiddenByBook);
    const times = [...book.allOf("presence").keys()].map((thing) => [
      thing,
      book.lastTime("presence", thing),
    ]);
    const t: Record<string, number> = Object.fromEntries(times);
    return { op: "pres_sync", p: Object.fromEntries(bits), s, l, at: Math.max(0, ...Object.values(t)), t };
  }

  get #hiddenByBook(): string[] {
    return [...this.app.book.allOf("presence")].flatMap(([thing, isHidden]) => (isHidden ? thing : []));
  }

  get #shared(): SharedPresence {
    const { sharePresence: s, shareLastSeen: l } = this.app.settings;
    return { p: Object.fromEntries(this.#policy.bits), s, l };
  }

  /** From how many people something is hidden. */
  get hiddenCount(): number {
    return this.#policy.bits.size;
  }

  /** The relay tells all friends or nobody. So it has to be silent as soon as one person mustn't know. */
  get presPrivate(): boolean {
    const { blocks, settings } = this.app;
    const hidesFromSomebody = [...this.#policy.bits.values()].some((bits) => bits & hidesOnline);
    return !settings.sharePresence || hidesFromSomebody || blocks.blockedPeers.size > 0;
  }

  sharesOnlineWith(account: string): boolean {
    return sharesOnline(this.#viewer(account));
  }

  sharesLastSeenWith(account: string): boolean {
    return sharesLastSeen(this.#viewer(account));
  }

  presenceHidden(account: string): boolean {
    return (this.#bitsOf(account) & hidesOnline) !== 0;
  }

  lastSeenHidden(account: string): boolean {
    return this.#bitsOf(account) !== 0;
  }

  setPresenceHidden(account: string, hidden: boolean): Promise<void> {
    return this.#setBit(account, hidesOnline, hidden);
  }

  setLastSeenHidden(account: string, hidden: boolean): Promise<void> {
    return this.#setBit(account, hidesLastSeen, hidden);
  }

  async setSharePresence(on: boolean): Promise<void> {
    const { presence, settings } = this.app;
    if (on === settings.sharePresence) return;
    await this.#setForAll("sharePresence", hidesOnline, on);
    if (!on) presence.announcer.hideFromAll();
  }

  async setShareLastSeen(on: boolean): Promise<void> {
    const { presence, settings } = this.app;
    if (on === settings.shareLastSeen) return;
    await this.#setForAll("shareLastSeen", hidesLastSeen, on);
    presence.announcer.announceAgain();
  }

  /** From another device of the user. One that doesn't date each choice has made all of them at once. */
  applyPresSync(
    { at = 0, l = this.#shared.l, p = {}, s = this.#shared.s, t }: PresenceSync,
    relayAt?: number,
  ): Promise<void> {
    const told = hiddenThings({ p, s, l });
    const times = t
      ? Object.entries(t)
      : [...told, ...hiddenThings(this.#shared)].map((thing) => [thing, at] as const);
    const list = times.map(
      ([thing, time]): ToldDecision => ["presence", thing, time, told.has(thing) || null],
    );
    return this.app.book.take({ list }, relayAt);
  }

  /** Has hold here what the book says. All of it counts at once: the user may change some while it is being stored. */
  async follow(): Promise<void> {
    const { log, presence, settings } = this.app;
    const things = this.#hiddenByBook;
    const before = hiddenThings(this.#shared);
    if (things.length === before.size && things.every((thing) => before.has(thing))) return;
    const { bits, l, s } = presenceHiding(things);
    const saved = [settings.set("sharePresence", s), settings.set("shareLastSeen", l)];
    // The policy comes last, since the relay is then told what follows from all three.
    this.#adopt({ bits, at: this.toldToDevices.at });
    saved.push(this.#save());
    presence.announcer.announceAgain();
    log("trust", "pres_sync_in", { n: this.hiddenCount });
    await Promise.all(saved);
  }

  /** The channel sends it only when it has changed. */
  tellRelay(): void {
    this.app.relayChannel?.setPresPrivate(this.presPrivate);
  }

  async #setBit(account: string, bit: number, on: boolean): Promise<void> {
    const { book, log, presence } = this.app;
    const before = this.#bitsOf(account);
    const bits = on ? before | bit : before & ~bit;
    if (bits === before) return;
    const all = new Map(this.#policy.bits);
    if (bits) all.set(account, bits);
    else all.delete(account);
    this.#adopt({ bits: all, at: this.#nextTime });
    const saved = book.decided("presence", hiddenThing(bit, account), on || null, () => this.#save());
    if (bits & hidesOnline) presence.announcer.announceHidden(account);
    else presence.announcer.announceOnline(account);
    log("trust", "pres_policy", { bits });
    await saved;
  }

  async #setForAll(name: "sharePresence" | "shareLastSeen", bit: number, on: boolean): Promise<void> {
    const { book, settings } = this.app;
    await book.decided("presence", hiddenThing(bit), !on || null, async () => {
      await settings.set(name, on);
      this.#adopt({ ...this.#policy, at: this.#nextTime });
      await this.#save();
    });
  }

  get #nextTime(): number {
    return nextAfter(this.#policy.at, this.app.connection.sharedNow);
  }

  /** Takes a policy, which counts at once, so that hiding doesn't wait for the disk. */
  #adopt(policy: PresencePolicy): void {
    this.#policy = policy;
    this.tellRelay();
    this.app.changed();
  }

  #save(): Promise<void> {
    return this.app.secureStore.presPolicy.keep(encodePolicy(this.#policy));
  }

  #bitsOf(account: string): number {
    return this.#policy.bits.get(account) ?? 0;
  }

  #viewer(account: string) {
    const { blocks, requests, settings } = this.app;
    const { sharePresence, shareLastSeen } = settings;
    const blocked = blocks.isBlocked(account);
    const isRequest = requests.isRequest(account);
    return { bits: this.#bitsOf(account), blocked, isRequest, sharePresence, shareLastSeen };
  }
}
