import { Family } from "../app/family.ts";
import { deviceCertMsg } from "../crypto/device-cert.ts";
import { deviceSpk } from "../crypto/device-spk.ts";
import { type AccountKeys, type DeviceKeys, deviceTrust, readDeviceKeys } from "../crypto/device-trust.ts";
import { asInteger, asMap, asObject, asText } from "../crypto/encoding.ts";
import { shaHex } from "../crypto/primitives.ts";
import type { KeyBundle } from "../net/api/key-calls.ts";
import { AccountGoneException } from "../net/api/relay-errors.ts";
import { logError } from "../platform/log-error.ts";
import { shortId } from "../platform/log-text.ts";
import { DeviceHints } from "./device-hints.ts";
import { learnBundle } from "./learn-bundle.ts";
import { isPeerDevice, offerOf, type PeerDevice, reconcileDevices } from "./reconcile-devices.ts";
import { sessionAddress } from "./session-address.ts";

/** How often a peer's bundle is fetched while there is no news of it. */
const bundlePause = 15_000;
const keymapPause = 10_000;

/** What came of asking for a bundle; "none" when there was no answer, or no question. */
type Renewal = "changed" | "same" | "none";

/** The signing key of a device, and since when it is known here, in seconds. */
export interface DeviceSeen {
  readonly t: number;
  readonly dsk: string;
}

/** Which devices a peer has, and whether the peer vouches for them. All is kept by account, then by device. */
export class PeerDevices extends Family {
  readonly peerDevices = new Map<string, readonly PeerDevice[]>();
  /** The signed prekeys in force. */
  peerDeviceSpk = new Map<string, Map<string, string>>();
  /** Those that once showed a good signature for their prekey. They can't go back to none. */
  peerSignedDevices = new Map<string, Set<string>>();
  readonly peerDevSeen = new Map<string, Map<string, DeviceSeen>>();
  /** They rise with every change of a peer's keys and devices. */
  peerKeymapVersions = new Map<string, number>();
  /** The text of each peer's signed list. It never gives way to none, or to an older one. */
  readonly peerDeviceLists = new Map<string, string>();
  /** The signed prekeys of the devices that this list vouches for. */
  readonly peerUsableDevices = new Map<string, ReadonlyMap<string, string>>();
  readonly peerDeviceKeys = new Map<string, ReadonlyMap<string, DeviceKeys>>();
  /** Peers whom the relay no longer knows, until the next join. */
  readonly gonePeers = new Set<string>();
  /** Whoever has news of a peer takes its entry out, so that the next fetch doesn't wait. */
  readonly bundleFetchAt = new Map<string, number>();
  /** On their way now. */
  readonly bundleFetchRunning = new Map<string, Promise<Renewal>>();
  readonly #keymapRefreshAt = new Map<string, number>();
  readonly #hints = new DeviceHints(this.app);

  async load(): Promise<void> {
    const { secureStore } = this.app;
    for (const [peer, rows] of await secureStore.peerDevices.read()) {
      this.peerDevices.set(peer, rows.filter(isPeerDevice));
    }
    this.peerDeviceSpk = await secureStore.peerDeviceSpk.read();
    this.peerSignedDevices = await secureStore.peerSignedDevices.read();
    this.peerKeymapVersions = await secureStore.peerKeymaps.read();
    for (const [peer, seen] of await secureStore.peerDevSeen.read()) {
      this.peerDevSeen.set(peer, asMap(seen, readSeen));
    }
    for (const [peer, { msg, usable, keys }] of await secureStore.peerDeviceLists.read()) {
      if (typeof msg !== "string") continue;
      this.peerDeviceLists.set(peer, msg);
      this.peerUsableDevices.set(peer, asMap(usable, asText));
      this.peerDeviceKeys.set(peer, asMap(keys, readDeviceKeys));
    }
  }

  joined(): void {
    this.gonePeers.clear();
  }

  /** Asks the relay for a peer's keys and devices. Gives whether the devices have changed. */
  async ensurePeerDeviceBundles(peer: string): Promise<boolean> {
    return (await this.#renew(peer)) === "changed";
  }

  /** Whoever comes while a bundle is on its way shares it. */
  #renew(peer: string): Promise<Renewal> {
    const running = this.bundleFetchRunning.get(peer);
    if (running) return running;
    const now = this.app.clock.now();
    const early = now - (this.bundleFetchAt.get(peer) ?? 0) < bundlePause;
    if (early || this.gonePeers.has(peer)) return Promise.resolve("none");
    this.bundleFetchAt.set(peer, now);
    const renewal = this.#fetch(peer).finally(() => this.bundleFetchRunning.delete(peer));
    this.bundleFetchRunning.set(peer, renewal);
    return renewal;
  }

  async #fetch(peer: string): Promise<Renewal> {
    const { ended, log, relay } = this.app;
    try {
      const bundle = await relay.fetchBundle(peer);
      await this.#noteKeymap(peer, bundle.keymap_v);
      await learnBundle(this.app, peer, bundle);
      const judged = this.#judge(peer, bundle);
      return bundle.devices.length > 0 && (await this.#reconcile(peer, bundle, judged)) ? "changed" : "same";
    } catch (error) {
      if (error instanceof AccountGoneException) {
        this.gonePeers.add(peer);
        log("device", "peer_gone", { to: shortId(peer) });
      } else if (!ended.aborted) {
        logError(log, "peer_bundles_fail", error);
      }
      return "none";
    }
  }

  /** Takes the peer's signed list and what it says of the devices; false when there has never been one. */
  #judge(peer: string, { devices, device_list: list }: KeyBundle): boolean {
    const { log } = this.app;
    const now = Math.floor(this.app.clock.now() / 1000);
    const pinned = this.peerDeviceLists.get(peer);
    const result = deviceTrust.evaluate({
      account: peer,
      list,
      devices,
      pinned,
      keys: this.keysOf(peer),
      now,
    });
    const from = shortId(peer);
    if (result.why) log("security", "dl_list_refused", { from, why: result.why });
    if (!result.list || result.listText === undefined) return false;

    this.#noteSeen(peer, devices, result.keys, now);
    this.setPeerDeviceList(peer, result.listText, result.spks, result.keys);
    log("security", "dl_check", {
      from,
      seq: result.list.seq,
      usable: result.spks.size,
      refused: result.verdicts.size,
      why: [...new Set(result.verdicts.values())].sort().join() || undefined,
      on: this.app.devices.deviceListsOn,
    });
    return true;
  }

  /** Sessions are made for the devices whose prekeys are good. */
  async #reconcile(peer: string, bundle: KeyBundle, judged: boolean): Promise<boolean> {
    const { devices, log, outbox } = this.app;
    const to = shortId(peer);
    const offer = offerOf(bundle.devices, (...prekey) => this.adoptPeerDeviceSpk(peer, ...prekey));
    const kept = [...(this.peerDeviceSpk.get(peer) ?? [])].filter(([id]) => offer.listed.has(id));
    this.peerDeviceSpk.set(peer, new Map([...kept, ...offer.prekeys]));
    const stored = this.peerDevices.get(peer) ?? [];

    if (offer.prekeys.size === 0) {
      if (judged && devices.deviceListsOn && stored.length > 0) {
        this.peerDevices.delete(peer);
        this.peerDeviceSpk.delete(peer);
        log("device", "peer_devlist_reconciled", { to, added: 0, dropped: -1 });
      }
      await this.savePeerDevices();
      return false;
    }

    const { records, added, dropped } = reconcileDevices(stored, offer, bundle.identity_key);
    const changed = added > 0 || dropped.length > 0;
    if (changed) {
      this.peerDevices.set(peer, records);
      // Not waited for: whoever asked for the bundle may stand in the queue of such a session.
      for (const id of dropped) this.app.aside("session_forget", this.#forgetSession(peer, id));
      log("device", "peer_devlist_reconciled", { to, added, dropped: dropped.length });
      outbox.resetRedriveBudget(peer);
    }
    await this.savePeerDevices();
    log("device", "peer_bundles_fetched", { to, n: offer.prekeys.size });
    return changed;
  }

  async #forgetSession(peer: string, device: string): Promise<void> {
    const { log, sessions } = this.app;
    const had = await sessions.forget(sessionAddress(peer, device));
    if (had) log("device", "peer_session_dropped", { to: shortId(peer) });
  }

  /** Whether the peer vouches for a device with this prekey. */
  dlAdmits(peer: string, device: string, spk: string): boolean {
    if (!this.app.devices.deviceListsOn || !this.peerDeviceLists.has(peer)) return true;
    return this.peerUsableDevices.get(peer)?.get(device) === spk;
  }

  /** Whether the prekey may be used. */
  adoptPeerDeviceSpk(peer: string, device: string, spk: string, signature?: string): boolean {
    const { log, peerKeys, secureStore } = this.app;
    if (!this.dlAdmits(peer, device, spk)) {
      log("security", "dl_refused", { from: shortId(peer), why: "not_usable" });
      this.app.aside("peer_bundles", this.ensurePeerDeviceBundles(peer));
      return false;
    }
    const signed = this.peerSignedDevices.get(peer) ?? new Set();
    const claim = { deviceId: device, spk, signature, signingKey: peerKeys.peerSigningKeys.get(peer) };
    const verdict = deviceSpk.judge(claim, { required: signed.has(device) });
    if (verdict === "refused") {
      const why = signature ? "bad_sig" : "stripped";
      log("security", "device_spk_refused", { peer: shortId(peer), dev: shortId(device), why });
      return false;
    }
    if (verdict === "signed" && !signed.has(device)) {
      this.peerSignedDevices.set(peer, signed.add(device));
      const sorted = [...this.peerSignedDevices].map(([id, ids]) => [id, new Set([...ids].sort())] as const);
      this.app.aside("peer_devices_save", secureStore.peerSignedDevices.save(new Map(sorted)));
    }
    return true;
  }

  /** Whether the devices of this peer are to have sessions of their own. */
  v2PeerWanted(peer: string): boolean {
    const { contacts, devices, relayAccountId, sealing } = this.app;
    if (!devices.sessionV2On || peer === relayAccountId || contacts.isOfficial(peer)) return false;
    return (sealing.x3v2Devs.get(peer)?.size ?? 0) > 0;
  }

  /** A peer's presence tells of it. */
  onPeerKeymapVersion(peer: string, version: unknown): void {
    const [told, known] = [asInteger(version), this.peerKeymapVersions.get(peer)];
    if (told === undefined || (known !== undefined && known >= told)) return;
    this.app.aside(
      "keymap_refresh",
      this.#refreshKeymap(peer, told, known === undefined ? "first" : "moved"),
    );
  }

  async #refreshKeymap(peer: string, version: number, why: "first" | "moved"): Promise<void> {
    const { clock, contacts, log, relayAccountId } = this.app;
    if (peer === relayAccountId || contacts.isOfficial(peer) || this.gonePeers.has(peer)) return;
    const now = clock.now();
    if (now - (this.#keymapRefreshAt.get(peer) ?? 0) < keymapPause) return;
    this.#keymapRefreshAt.set(peer, now);
    this.bundleFetchAt.delete(peer);
    const renewal = await this.#renew(peer);
    // Else the peer's next sign of life has to bring it up again.
    if (renewal !== "none") await this.#noteKeymap(peer, version);
    log("device", "keymap_refresh", { to: shortId(peer), why, changed: renewal === "changed" });
  }

  async #noteKeymap(peer: string, version: number | undefined): Promise<void> {
    if (version === undefined || version <= (this.peerKeymapVersions.get(peer) ?? -1)) return;
    this.peerKeymapVersions.set(peer, version);
    await this.app.secureStore.peerKeymaps.save(this.peerKeymapVersions);
  }

  /** The keys by which the peer signs for its devices. */
  keysOf(peer: string): AccountKeys {
    const { peerPqSigningKeys, peerSigningKeys } = this.app.peerKeys;
    return { ed: peerSigningKeys.get(peer), pq: peerPqSigningKeys.get(peer) };
  }

  setPeerDeviceList(
    peer: string,
    text: string,
    usable: ReadonlyMap<string, string>,
    keys: ReadonlyMap<string, DeviceKeys>,
  ): void {
    const before = JSON.stringify(this.#listRow(peer));
    this.peerDeviceLists.set(peer, text);
    this.peerUsableDevices.set(peer, usable);
    this.peerDeviceKeys.set(peer, keys);
    if (JSON.stringify(this.#listRow(peer)) === before) return;
    this.app.aside("peer_lists_save", this.savePeerDeviceLists());
  }

  savePeerDeviceLists(): Promise<void> {
    const rows = [...this.peerDeviceLists.keys()].map((peer) => [peer, this.#listRow(peer)] as const);
    return this.app.secureStore.peerDeviceLists.save(new Map(rows));
  }

  /** Keeps `peerDevices` and `peerDeviceSpk` as they are by now. */
  async savePeerDevices(): Promise<void> {
    const { secureStore } = this.app;
    await secureStore.peerDevices.save(this.peerDevices);
    await secureStore.peerDeviceSpk.save(this.peerDeviceSpk);
  }

  #listRow(peer: string) {
    return {
      msg: this.peerDeviceLists.get(peer),
      usable: Object.fromEntries(this.peerUsableDevices.get(peer) ?? []),
      keys: Object.fromEntries(this.peerDeviceKeys.get(peer) ?? []),
    };
  }

  /** Only the first time counts: how long a device has been known tells whether it may speak for the account. */
  #noteSeen(
    peer: string,
    rows: KeyBundle["devices"],
    keys: ReadonlyMap<string, DeviceKeys>,
    t: number,
  ): void {
    const seen = this.peerDevSeen.get(peer) ?? new Map<string, DeviceSeen>();
    const before = seen.size;
    for (const { device_id: id, cert } of rows) {
      const text = asText(cert?.msg);
      if (!id || seen.has(id) || text === undefined || shaHex(text) !== keys.get(id)?.ch) continue;
      const parts = deviceCertMsg.parseCert(text);
      if (parts) seen.set(id, { t, dsk: parts.signingKey });
    }
    if (seen.size === before) return;
    this.peerDevSeen.set(peer, seen);
    const stored = [...this.peerDevSeen].map(([id, devices]) => [id, Object.fromEntries(devices)] as const);
    this.app.aside("peer_devices_save", this.app.secureStore.peerDevSeen.save(new Map(stored)));
  }

  withDlHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    return this.#hints.withDlHint(peer, body, skip);
  }

  onPeerDlHint(peer: string, dls: unknown, dl: unknown): void {
    this.#hints.onPeerDlHint(peer, dls, dl);
  }

  dlRefusesSender(peer: string, device: string): Promise<boolean> {
    return this.#hints.dlRefusesSender(peer, device);
  }
}

function readSeen(value: unknown): DeviceSeen | undefined {
  const { t, dsk } = asObject(value) ?? {};
  return typeof t === "number" && typeof dsk === "string" ? { t, dsk } : undefined;
}
