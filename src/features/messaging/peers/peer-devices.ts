import { Family } from "#core/family.ts";
import { asInteger, asMap, asObject, asText } from "#core/json.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { type AccountKeys, type DeviceKeys, readDeviceKeys } from "#crypto/devices/device-trust.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { shortId } from "#platform/log-text.ts";
import { DeviceHints } from "./device-hints.ts";
import { PeerBundles } from "./peer-bundles.ts";
import { isPeerDevice, type PeerDevice } from "./reconcile-devices.ts";

/** The signing key of a device, and since when it is known here, in seconds. */
export interface DeviceSeen {
  readonly t: number;
  readonly dsk: string;
}

/** Which devices a peer has, and whether the peer vouches for them. All is kept by account, then by device. */
export class PeerDevices extends Family {
  peerDevices = new Map<string, readonly PeerDevice[]>();
  /** The signed prekeys in force. */
  peerDeviceSpk = new Map<string, Map<string, string>>();
  /** Those that once showed a good signature for their prekey. They can't go back to none. */
  peerSignedDevices = new Map<string, Set<string>>();
  peerDevSeen = new Map<string, Map<string, DeviceSeen>>();
  /** They rise with every change of a peer's keys and devices. */
  peerKeymapVersions = new Map<string, number>();
  /** The text of each peer's signed list. It never gives way to none, or to an older one. */
  peerDeviceLists = new Map<string, string>();
  /** The signed prekeys of the devices that this list vouches for. */
  peerUsableDevices = new Map<string, ReadonlyMap<string, string>>();
  peerDeviceKeys = new Map<string, ReadonlyMap<string, DeviceKeys>>();
  /** Peers whom the relay no longer knows, until the next join. */
  readonly gonePeers = new Set<string>();
  readonly #bundles = new PeerBundles(this.app);
  readonly #hints = new DeviceHints(this.app, this.#bundles);

  override async load(): Promise<void> {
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

  override joined(): void {
    this.gonePeers.clear();
  }

  /** Asks the relay for a peer's keys and devices. Gives whether the devices have changed. */
  async ensurePeerDeviceBundles(peer: string): Promise<boolean> {
    return (await this.#bundles.renew(peer)) === "changed";
  }

  /** There is news of the peer, so the next fetch of its bundle doesn't wait. */
  markBundleStale(peer: string): void {
    this.#bundles.markStale(peer);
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
      this.app.aside("peer_bundles_fail", this.ensurePeerDeviceBundles(peer));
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
      this.peerSignedDevices.set(peer, new Set([...signed, device].sort()));
      this.app.aside("peer_devices_fail", secureStore.peerSignedDevices.save(this.peerSignedDevices));
    }
    return true;
  }

  /** Whether the devices of this peer are to have sessions of their own. */
  v2PeerWanted(peer: string): boolean {
    const { contacts, devices, relayAccountId, sealing } = this.app;
    if (!devices.sessionV2On || peer === relayAccountId || contacts.isOfficial(peer)) return false;
    return (sealing.x3v2Devs.get(peer)?.size ?? 0) > 0;
  }

  /** For what a peer's presence tells. */
  onPeerKeymapVersion(peer: string, version: unknown): void {
    const [told, known] = [asInteger(version), this.peerKeymapVersions.get(peer)];
    if (told === undefined || (known !== undefined && known >= told)) return;
    const why = known === undefined ? "first" : "moved";
    this.app.aside("keymap_refresh_fail", this.#bundles.refreshKeymap(peer, told, why));
  }

  async noteKeymap(peer: string, version: number | undefined): Promise<void> {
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
    this.app.aside("peer_devices_fail", this.savePeerDeviceLists());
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

  /** Only the first time counts: how long a device has been known tells whether it may speak for the account. */
  noteSeen(peer: string, rows: KeyBundle["devices"], keys: ReadonlyMap<string, DeviceKeys>): void {
    const seen = this.peerDevSeen.get(peer) ?? new Map<string, DeviceSeen>();
    const before = seen.size;
    const t = Math.floor(this.app.clock.now() / 1000);
    for (const { device_id: id, cert } of rows) {
      const text = asText(cert?.msg);
      if (!id || seen.has(id) || text === undefined || shaHex(text) !== keys.get(id)?.ch) continue;
      const parts = deviceCertMsg.parseCert(text);
      if (parts) seen.set(id, { t, dsk: parts.signingKey });
    }
    if (seen.size === before) return;
    this.peerDevSeen.set(peer, seen);
    const stored = [...this.peerDevSeen].map(([id, devices]) => [id, Object.fromEntries(devices)] as const);
    this.app.aside("peer_devices_fail", this.app.secureStore.peerDevSeen.save(new Map(stored)));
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

  #listRow(peer: string) {
    return {
      msg: this.peerDeviceLists.get(peer),
      usable: Object.fromEntries(this.peerUsableDevices.get(peer) ?? []),
      keys: Object.fromEntries(this.peerDeviceKeys.get(peer) ?? []),
    };
  }
}

function readSeen(value: unknown): DeviceSeen | undefined {
  const { t, dsk } = asObject(value) ?? {};
  return typeof t === "number" && typeof dsk === "string" ? { t, dsk } : undefined;
}
