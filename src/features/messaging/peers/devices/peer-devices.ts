import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import type { AccountKeys, DeviceKeys } from "#crypto/devices/device-trust.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { shortId } from "#platform/log-text.ts";
import type { PeerDevice, PeerDeviceList } from "#records/peer.ts";
import { mostDevices } from "#records/wire-names.ts";
import { sessionAddress } from "../../sessions/session-address.ts";
import { PeerBundles } from "../peer-bundles.ts";
import { SenderChecks } from "../sender-checks.ts";
import { DeviceHints } from "./device-hints.ts";

/** Which devices a peer has, and whether the peer vouches for them. All is kept by account, then by device. */
export class PeerDevices extends Family {
  readonly peerDevices = this.app.rows.peerDevices.all;
  /** The signed prekeys in force. */
  readonly peerDeviceSpk = this.app.rows.peerDeviceSpk.all;
  readonly peerDevSeen = this.app.rows.peerDevSeen.all;
  /** The text of each peer's signed list. It gives way to none only when the peer has moved to other keys, and never to an older one. */
  readonly peerDeviceLists = this.app.rows.peerDeviceLists.part(({ msg }) => msg);
  /** The signed prekeys of the devices that this list vouches for. */
  readonly peerUsableDevices = this.app.rows.peerDeviceLists.part(({ usable }) => usable);
  readonly peerDeviceKeys = this.app.rows.peerDeviceLists.part(({ keys }) => keys);
  readonly bundles = new PeerBundles(this.app);
  readonly senderChecks = new SenderChecks(this.app, this.bundles);
  readonly #hints = new DeviceHints(this.app, this.bundles, this.senderChecks);
  /** Peers whom the relay no longer knows, until the next join. */
  readonly gonePeers = this.bundles.gone;

  override joined(): void {
    this.bundles.joined();
  }

  /** Asks the relay for a peer's keys and devices. Gives whether the devices have changed. */
  async ensurePeerDeviceBundles(peer: string): Promise<boolean> {
    return (await this.bundles.renew(peer)) === "changed";
  }

  /** The same without the usual pause, for whoever has reason to think that they have. */
  lookUpAnew(peer: string): Promise<boolean> {
    this.bundles.markStale(peer);
    return this.ensurePeerDeviceBundles(peer);
  }

  /** Whether the peer vouches for a device with this prekey. */
  dlAdmits(peer: string, device: string, spk: string): boolean {
    if (!this.app.devices.deviceListsOn || !this.peerDeviceLists.has(peer)) return true;
    return this.peerUsableDevices.get(peer)?.get(device) === spk;
  }

  /** Those of the peer's devices that its signed list vouches for. Only a newer list takes them away. */
  vouchedDevices(peer: string): PeerDevice[] {
    const usable = this.peerUsableDevices.get(peer);
    return (this.peerDevices.get(peer) ?? []).filter(({ id }) => usable?.has(id));
  }

  /** Whether the prekey may be used. */
  adoptPeerDeviceSpk(peer: string, device: string, spk: string, signature?: string): boolean {
    const { log, peerKeys, rows } = this.app;
    if (!this.dlAdmits(peer, device, spk)) {
      log("security", "dl_refused", { from: shortId(peer), why: "not_usable" });
      this.app.aside("peer_bundles_fail", this.ensurePeerDeviceBundles(peer));
      return false;
    }
    // Those that once showed a good signature for their prekey can't go back to none.
    const signed = rows.peerSignedDevices.get(peer) ?? new Set<string>();
    const claim = { deviceId: device, spk, signature, signingKey: peerKeys.peerSigningKeys.get(peer) };
    const verdict = deviceSpk.judge(claim, { required: signed.has(device) });
    if (verdict === "refused") {
      const why = signature ? "bad_sig" : "stripped";
      log("security", "device_spk_refused", { peer: shortId(peer), dev: shortId(device), why });
      return false;
    }
    if (verdict === "signed" && !signed.has(device))
      rows.peerSignedDevices.set(peer, new Set([...signed, device].slice(-mostDevices)));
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
    const [told, known] = [asInteger(version), this.app.rows.peerKeymaps.get(peer)];
    if (told === undefined || (known !== undefined && known >= told)) return;
    const why = known === undefined ? "first" : "moved";
    this.app.aside("keymap_refresh_fail", this.bundles.refreshKeymap(peer, told, why));
  }

  /** The version rises with every change of a peer's keys and devices. */
  noteKeymap(peer: string, version: number | undefined): void {
    const { peerKeymaps } = this.app.rows;
    if (version !== undefined && version > (peerKeymaps.get(peer) ?? -1)) peerKeymaps.set(peer, version);
  }

  /** The keys by which the peer signs for its devices. */
  async keysOf(peer: string): Promise<AccountKeys> {
    const { peerPqSigningKeys, peerSigningKeys } = this.app.peerKeys;
    return { ed: peerSigningKeys.get(peer), pq: await peerPqSigningKeys.read(peer) };
  }

  /** The ML-KEM key of a device that the peer's list vouches for. */
  async kemKeyOf(peer: string, device: string): Promise<Uint8Array> {
    return fromBase64((await this.app.rows.peerDeviceKems.read(sessionAddress(peer, device))) ?? "");
  }

  /** `certified` has the keys from certificates that were checked just now. */
  setPeerDeviceList(
    peer: string,
    list: PeerDeviceList,
    certified: ReadonlyMap<string, DeviceKeys> = new Map(),
  ): void {
    const { peerDeviceKems, peerDeviceLists } = this.app.rows;
    for (const device of this.peerDeviceKeys.get(peer)?.keys() ?? []) {
      if (!list.keys.has(device)) peerDeviceKems.delete(sessionAddress(peer, device));
    }
    const keys = new Map(list.keys);
    for (const [device, { dkem, ...rest }] of certified) {
      keys.set(device, rest);
      peerDeviceKems.set(sessionAddress(peer, device), dkem);
    }
    const revoked = [...(this.peerUsableDevices.get(peer)?.keys() ?? [])].filter(
      (id) => !list.usable.has(id),
    );
    peerDeviceLists.set(peer, { ...list, keys });
    this.app.groups.rekeying.onPeerDevicesRevoked(peer, revoked);
  }

  /** The peer signs for its devices with other keys from now on, and these have to be shown before anything is sent. */
  peerMoved(peer: string): void {
    const { peerDeviceKems, peerDeviceLists, peerDeviceSpk, peerKeymaps } = this.app.rows;
    for (const device of this.peerDeviceKeys.get(peer)?.keys() ?? [])
      peerDeviceKems.delete(sessionAddress(peer, device));
    peerDeviceLists.delete(peer);
    peerDeviceSpk.delete(peer);
    peerKeymaps.delete(peer);
  }

  /** Those for which sessions are made, with their signed prekeys. */
  setPeerDevices(peer: string, records: readonly PeerDevice[], prekeys: ReadonlyMap<string, string>): void {
    const { profile, rows } = this.app;
    const before = this.peerDevices.get(peer);
    const ids = new Set(records.map(({ id }) => id));
    const theirs = new Map([...prekeys].filter(([id]) => ids.has(id)));
    rows.peerDevices.set(peer, records.length > 0 ? records : undefined);
    rows.peerDeviceSpk.set(peer, theirs.size > 0 ? theirs : undefined);
    if (before && records.some(({ id }) => !before.some((known) => known.id === id))) profile.sendAgain(peer);
  }

  /** Only the first time counts: how long a device has been known tells whether it may speak for the account. */
  noteSeen(peer: string, rows: KeyBundle["devices"], keys: ReadonlyMap<string, DeviceKeys>): void {
    const seen = new Map(this.peerDevSeen.get(peer));
    const t = Math.floor(this.app.clock.now() / 1000);
    for (const { device_id: id, cert } of rows) {
      const text = asText(cert?.msg);
      if (!id || seen.has(id) || text === undefined || shaHex(text) !== keys.get(id)?.ch) continue;
      const parts = deviceCertMsg.parseCert(text);
      if (parts) seen.set(id, { t, dsk: parts.signingKey });
    }
    if (seen.size > 0) this.app.rows.peerDevSeen.set(peer, seen);
  }

  withDlHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    return this.#hints.withDlHint(peer, body, skip);
  }

  onPeerDlHint(peer: string, dls: unknown, dl: unknown): void {
    this.app.aside("dl_hint_fail", this.#hints.onPeerDlHint(peer, dls, dl));
  }

  dlRefusesSender(peer: string, device: string): Promise<boolean | "later"> {
    return this.#hints.dlRefusesSender(peer, device);
  }
}
