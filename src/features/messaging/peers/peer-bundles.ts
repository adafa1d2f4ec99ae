import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { AccountGoneException } from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { offerOf, reconcileDevices } from "./devices/reconcile-devices.ts";
import { type LearntBundle, learnBundle } from "./learn-bundle.ts";

/** How often a peer's bundle is fetched while there is no news of it, and how long it serves others. */
const bundlePause = 15_000;
const keymapPause = 10_000;

/** What came of asking for a bundle; "none" when there was no answer, or no question. */
export type Renewal = "changed" | "same" | "none";

interface Answer {
  readonly bundle: LearntBundle | undefined;
  readonly hasChanged: boolean;
}

/** Asks the relay for the keys and devices of peers, and takes over what can be believed of the answer. */
export class PeerBundles {
  readonly #gone = new Set<string>();
  /** Peers whom the relay no longer knows. */
  readonly gone: ReadonlySet<string> = this.#gone;
  readonly #running = new Map<string, Promise<Answer>>();
  readonly #learnt = new RecentMap<{ readonly at: number; readonly bundle: LearntBundle }>(1000);
  readonly #publishedIdKeys = new RecentMap<string | undefined>(1000);
  readonly #fetches: OncePer;
  readonly #keymapRefreshes: OncePer;

  constructor(private readonly app: AppState) {
    this.#fetches = new OncePer(app.clock, bundlePause);
    this.#keymapRefreshes = new OncePer(app.clock, keymapPause);
  }

  /** What the peer's last bundle named, whether or not it was believed. */
  publishedIdKey(peer: string): string | undefined {
    return this.#publishedIdKeys.get(peer);
  }

  /** What was asked without a connection is asked again at once, or a text would go without the peer's devices. */
  joined(): void {
    this.#gone.clear();
    this.#fetches.clear();
    this.#learnt.clear();
  }

  /** Has the next fetch not wait, since there is news of the peer. */
  markStale(peer: string): void {
    this.#fetches.forget(peer);
    this.#learnt.delete(peer);
  }

  /** Settles when no bundle of the peer is on its way any more. */
  async idle(peer: string): Promise<void> {
    await this.#running.get(peer)?.catch(() => {});
  }

  /**
   * The peer's keys, as far as they are believed. What has just been learnt serves whoever comes a moment later, unless there is news
   * of the peer. Fails when the relay doesn't answer.
   */
  async get(peer: string): Promise<LearntBundle | undefined> {
    const known = this.#learnt.get(peer);
    if (known && this.app.clock.steady() - known.at < bundlePause) return known.bundle;
    if (this.#isFutile(peer)) return undefined;
    this.#fetches.note(peer);
    return (await this.#ask(peer)).bundle;
  }

  /** Whether the peer's devices have changed. */
  async renew(peer: string): Promise<Renewal> {
    const { ended, log } = this.app;
    if (!this.#running.has(peer) && (this.#isFutile(peer) || !this.#fetches.take(peer))) return "none";
    try {
      return (await this.#ask(peer)).hasChanged ? "changed" : "same";
    } catch (error) {
      if (!ended.aborted && !(error instanceof AccountGoneException))
        logError(log, "peer_bundles_fail", error);
      return "none";
    }
  }

  /** Which keys the user's own account has, no relay needs to tell. */
  #isFutile(peer: string): boolean {
    return peer === this.app.relayAccountId || this.#gone.has(peer) || !this.app.rows.isOpen;
  }

  /** Whoever comes while a bundle is on its way shares it. */
  #ask(peer: string): Promise<Answer> {
    const running = this.#running.get(peer);
    if (running) return running;
    const asking = this.#fetch(peer).finally(() => this.#running.delete(peer));
    this.#running.set(peer, asking);
    return asking;
  }

  /** The peer's keys and devices have changed, or are heard of for the first time. */
  async refreshKeymap(peer: string, version: number, why: "first" | "moved"): Promise<void> {
    const { contacts, log, peerDevices, relayAccountId } = this.app;
    if (peer === relayAccountId || contacts.isOfficial(peer) || this.#gone.has(peer)) return;
    if (!this.#keymapRefreshes.take(peer)) return;
    this.markStale(peer);
    const renewal = await this.renew(peer);
    // Without an answer, the peer's next sign of life has to bring it up again.
    if (renewal !== "none") peerDevices.noteKeymap(peer, version);
    log("device", "keymap_refresh", { to: shortId(peer), why, changed: renewal === "changed" });
  }

  async #fetch(peer: string): Promise<Answer> {
    const { clock, log, peerDevices, relay } = this.app;
    const published = await relay.fetchBundle(peer).catch((error) => {
      if (error instanceof AccountGoneException) {
        this.#gone.add(peer);
        log("device", "peer_gone", { to: shortId(peer) });
      }
      throw error;
    });
    peerDevices.noteKeymap(peer, published.keymap_v);
    const bundle = await learnBundle(this.app, peer, published);
    this.#publishedIdKeys.set(peer, published.identity_key);
    if (!bundle) return { bundle, hasChanged: false };
    const judged = peerDevices.judge(peer, published, await peerDevices.keysOf(peer));
    const hasNews = judged || published.devices.length > 0;
    const hasChanged = hasNews && this.#reconcile(peer, published, judged);
    this.#learnt.set(peer, { at: clock.steady(), bundle });
    return { bundle, hasChanged };
  }

  /** Sessions are made for the devices whose prekeys are good. Gives whether there are others than before. */
  #reconcile(peer: string, bundle: KeyBundle, judged: boolean): boolean {
    const { log, peerDevices, redrive } = this.app;
    const to = shortId(peer);
    const offer = offerOf(bundle.devices, (...prekey) => peerDevices.adoptPeerDeviceSpk(peer, ...prekey));
    const stored = peerDevices.peerDevices.get(peer) ?? [];
    const vouched = peerDevices.vouchedDevices(peer).map(({ id }) => id);

    if (offer.prekeys.size === 0 && vouched.length === 0) {
      if (judged && stored.length > 0) {
        peerDevices.setPeerDevices(peer, [], new Map());
        log("device", "peer_devlist_reconciled", { to, added: 0, dropped: -1 });
      }
      return false;
    }

    const listed = new Set([...offer.listed, ...vouched]);
    const { records, added, dropped } = reconcileDevices(stored, { ...offer, listed }, bundle.identity_key);
    const changed = added > 0 || dropped.length > 0;
    const prekeys = new Map([...(peerDevices.peerDeviceSpk.get(peer) ?? []), ...offer.prekeys]);
    peerDevices.setPeerDevices(peer, records, prekeys);
    if (changed) {
      // Not waited for: whoever asked for the bundle may stand in the queue of such a session.
      for (const id of dropped) this.app.aside("session_forget_fail", peerDevices.former.letGo(peer, id));
      log("device", "peer_devlist_reconciled", { to, added, dropped: dropped.length });
      redrive.resetRedriveBudget(peer);
    }
    log("device", "peer_bundles_fetched", { to, n: offer.prekeys.size });
    return changed;
  }
}
