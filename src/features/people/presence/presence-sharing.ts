import { Family } from "#core/family.ts";
import { nextAfter } from "#records/last-change.ts";
import {
  decodePolicy,
  encodePolicy,
  hidesLastSeen,
  hidesOnline,
  migrateHidden,
  type PresencePolicy,
  sharesLastSeen,
  sharesOnline,
} from "./presence-rules.ts";

/** What is hidden from whom, and the two switches. They travel together, in the control "pres_sync". */
interface SharedPresence {
  readonly p: Readonly<Record<string, number | null>>;
  readonly s: boolean;
  readonly l: boolean;
}
type PresenceSync = { readonly [Key in keyof SharedPresence | "at"]?: unknown };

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
    await this.#adopt({ bits, at: clock.now() });
    log("trust", "pres_policy_migrated", { n: bits.size });
  }

  /** What was chosen before there was a book has its own time. */
  override storeOpened(): void {
    const { book } = this.app;
    if (this.#policy.at > 0 && !book.last("presence", ""))
      book.heard("presence", "", this.shared, this.#policy.at);
  }

  /** What the user's other devices are told. */
  get shared() {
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
    await settings.set("sharePresence", on);
    if (!on) presence.announcer.hideFromAll();
    await this.#policyChanged(this.#policy.bits);
  }

  async setShareLastSeen(on: boolean): Promise<void> {
    const { presence, settings } = this.app;
    if (on === settings.shareLastSeen) return;
    await settings.set("shareLastSeen", on);
    presence.announcer.announceAgain();
    await this.#policyChanged(this.#policy.bits);
  }

  /** From another device of the user. */
  applyPresSync(
    { at = 0, ...told }: PresenceSync & { at?: number | undefined },
    relayAt?: number,
  ): Promise<void> {
    const { p = {}, s = this.shared.s, l = this.shared.l } = told;
    return this.app.book.take({ list: [["presence", "", at, { p, s, l }]] }, relayAt);
  }

  /** As another device of the user has it. All of it counts at once: the user may change some while it is being stored. */
  async follow({ p, s, l }: SharedPresence, at: number): Promise<void> {
    const { log, presence, settings } = this.app;
    const policy = decodePolicy(JSON.stringify({ p, at }));
    // The policy comes last, since the relay is then told what follows from all three.
    const saved = [settings.set("sharePresence", s), settings.set("shareLastSeen", l), this.#adopt(policy)];
    presence.announcer.announceAgain();
    log("trust", "pres_sync_in", { n: policy.bits.size });
    await Promise.all(saved);
  }

  /** The channel sends it only when it has changed. */
  tellRelay(): void {
    this.app.relayChannel?.setPresPrivate(this.presPrivate);
  }

  async #setBit(account: string, bit: number, on: boolean): Promise<void> {
    const { log, presence } = this.app;
    const before = this.#bitsOf(account);
    const bits = on ? before | bit : before & ~bit;
    if (bits === before) return;
    const all = new Map(this.#policy.bits);
    if (bits) all.set(account, bits);
    else all.delete(account);
    const saved = this.#policyChanged(all);
    if (bits & hidesOnline) presence.announcer.announceHidden(account);
    else presence.announcer.announceOnline(account);
    log("trust", "pres_policy", { bits });
    await saved;
  }

  async #policyChanged(bits: PresencePolicy["bits"]): Promise<void> {
    const { book, connection } = this.app;
    const saved = this.#adopt({ bits, at: nextAfter(this.#policy.at, connection.sharedNow) });
    await Promise.all([saved, book.decided("presence", "", this.shared)]);
  }

  /** It counts at once, so that hiding doesn't wait for the disk. */
  #adopt(policy: PresencePolicy): Promise<void> {
    this.#policy = policy;
    this.tellRelay();
    this.app.changed();
    return this.app.secureStore.presPolicy.keep(encodePolicy(policy));
  }

  #bitsOf(account: string): number {
    return this.#policy.bits.get(account) ?? 0;
  }

  #viewer(account: string) {
    const { blocks, requests, settings } = this.app;
    const { sharePresence, shareLastSeen } = settings;
    const [blocked, isRequest] = [blocks.isBlocked(account), requests.isRequest(account)];
    return { bits: this.#bitsOf(account), blocked, isRequest, sharePresence, shareLastSeen };
  }
}
