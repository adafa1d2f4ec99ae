import { Family } from "#core/family.ts";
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

/** The control "pres_sync": the policy, the two switches and their time, from another device of the user. */
interface PresenceSync {
  readonly p?: unknown;
  readonly s?: boolean | undefined;
  readonly l?: boolean | undefined;
  readonly at?: number | undefined;
}

/** Who may know that the user is online, and when they last were. It is the same on all their devices. */
export class PresenceSharing extends Family {
  #policy: PresencePolicy = { bits: new Map(), at: 0 };
  /** The ids of the user's devices that were told in this run how it stands. */
  readonly #synced = new Set<string>();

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

  /** From how many people something is hidden. */
  get hiddenCount(): number {
    return this.#policy.bits.size;
  }

  /** The relay tells everybody or nobody. So it has to be silent as soon as one person mustn't know. */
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
    presence.announcer.announceAgain();
    await this.#policyChanged(this.#policy.bits);
  }

  async setShareLastSeen(on: boolean): Promise<void> {
    const { presence, settings } = this.app;
    if (on === settings.shareLastSeen) return;
    await settings.set("shareLastSeen", on);
    presence.announcer.announceAgain();
    await this.#policyChanged(this.#policy.bits);
  }

  async applyPresSync({ p, s, l, at = 0 }: PresenceSync): Promise<void> {
    const { log, presence, settings } = this.app;
    const policy = decodePolicy(JSON.stringify({ p, at }));
    if (policy.at <= this.#policy.at) return;
    // The switches first: the policy's time says that all of it is here.
    await Promise.all([
      s !== undefined && settings.set("sharePresence", s),
      l !== undefined && settings.set("shareLastSeen", l),
    ]);
    // The user may have hidden from somebody meanwhile.
    if (policy.at > this.#policy.at) await this.#adopt(policy);
    presence.announcer.announceAgain();
    log("trust", "pres_sync_in", { n: policy.bits.size });
  }

  /** The channel sends it only when it has changed. */
  tellRelay(): void {
    this.app.relayChannel?.setPresPrivate(this.presPrivate);
  }

  /** Once in each run, after each change and for each new device, which would else tell those from whom the user hides. */
  syncPresSettings(): void {
    const { connection, devices, selfSync, settings } = this.app;
    const { bits, at } = this.#policy;
    const ids = devices.ownDevices.flatMap(({ device_id }) => device_id ?? []);
    if (at === 0 || ids.length < 2 || !connection.channelJoined) return;
    if (ids.every((id) => this.#synced.has(id))) return;
    for (const id of ids) this.#synced.add(id);
    const [p, s, l] = [Object.fromEntries(bits), settings.sharePresence, settings.shareLastSeen];
    this.app.aside("pres_sync_fail", selfSync.selfCtlSent({ op: "pres_sync", p, s, l, at }));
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
    if (bits & hidesOnline) presence.announcer.announceOffline(account);
    else presence.announcer.announceOnline(account);
    log("trust", "pres_policy", { bits });
    await saved;
  }

  /** Its time is later than the last one's, also when that came from a device whose clock is ahead. */
  async #policyChanged(bits: PresencePolicy["bits"]): Promise<void> {
    const saved = this.#adopt({ bits, at: Math.max(this.app.clock.now(), this.#policy.at + 1) });
    this.#synced.clear();
    this.syncPresSettings();
    await saved;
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
