import { Family } from "#core/family.ts";
import { asInteger, asObject, asText } from "#core/json.ts";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import {
  type AccountKeys,
  type DeviceKeys,
  type DeviceRow,
  deviceTrust,
  type SignedText,
} from "#crypto/devices/device-trust.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { shortId } from "#platform/log-text.ts";
import type { CertifiedKeys, PeerDevice, PeerDeviceList } from "#records/peer.ts";
import { mostDevices } from "#records/wire-names.ts";
import { sessionAddress } from "../../sessions/session-address.ts";
import { PeerBundles, type Renewal } from "../peer-bundles.ts";
import { SenderChecks } from "../sender-checks.ts";
import { bringUpToDate } from "./bring-up-to-date.ts";
import { DeviceHints } from "./device-hints.ts";
import { FormerDevices } from "./former-devices.ts";

/** A device for which its account has signed. */
export interface SpeakingDevice {
  /** The signed prekey that its certificate names. */
  readonly spk: string;
  readonly keys: CertifiedKeys | undefined;
  /** Its certificate has run out: until it has a new one it is written to, and not read. */
  readonly hasLapsed: boolean;
}

/** Which devices an account has, and whether it vouches for them. All is kept by account, then by device. */
export class PeerDevices extends Family {
  readonly peerDevices = this.app.rows.peerDevices.all;
  /** The signed prekeys in force. */
  readonly peerDeviceSpk = this.app.rows.peerDeviceSpk.all;
  readonly peerDevSeen = this.app.rows.peerDevSeen.all;
  /**
   * The text of each account's signed list, that of the user's own among them. It gives way to none only when a peer has moved to other
   * keys, and never to an older one.
   */
  readonly peerDeviceLists = this.app.rows.peerDeviceLists.part(({ msg }) => msg);
  readonly former = new FormerDevices(this.app);
  readonly bundles = new PeerBundles(this.app);
  readonly senderChecks = new SenderChecks(this.app, this.bundles);
  readonly #hints = new DeviceHints(this.app, this.bundles, this.senderChecks);
  /** Peers whom the relay no longer knows, until the next join. */
  readonly gonePeers = this.bundles.gone;

  override load(): void {
    this.former.watch();
  }

  override joined(): void {
    this.bundles.joined();
  }

  /** Asks the relay for a peer's keys and devices. Gives whether the devices have changed. */
  async ensurePeerDeviceBundles(peer: string): Promise<boolean> {
    return (await this.bundles.renew(peer)) === "changed";
  }

  /** Asks the relay for a peer's keys and devices without the usual pause, for whoever has reason to think that they have changed. */
  lookUpAnew(peer: string): Promise<Renewal> {
    this.bundles.markStale(peer);
    return this.bundles.renew(peer);
  }

  /**
   * Which devices speak for an account: those for which it has signed. Nothing while no signed list of it was ever seen. From then on it
   * counts, whatever the relay says.
   */
  devicesOf(account: string): ReadonlyMap<string, SpeakingDevice> | undefined {
    const list = this.app.rows.peerDeviceLists.get(account);
    if (!list) return undefined;
    const { keys, lapsed, usable } = list;
    const deviceOf = (id: string, spk: string) => ({ spk, keys: keys.get(id), hasLapsed: lapsed.has(id) });
    return new Map([...usable].map(([id, spk]) => [id, deviceOf(id, spk)]));
  }

  /** Whether one of the account's devices gives such wire ids: they end with the device. */
  hasGiven(account: string, wire: string): boolean {
    return [...(this.devicesOf(account)?.keys() ?? [])].some((device) => wire.endsWith(`-${device}`));
  }

  /**
   * Whether the user has sent it, on a device that they have or had. Whoever found a lost one may have told the others of texts that the user
   * never wrote.
   */
  isFromUser(wire: string): boolean {
    const { relayAccountId: me = "" } = this.app;
    const { lost, revoked = new Map() } = this.signedListOf(me) ?? {};
    const hasWritten = (device: string) => wire.endsWith(`-${device}`) && !lost?.has(device);
    return this.hasGiven(me, wire) || [...revoked.keys()].some(hasWritten);
  }

  /** What an account's signed list says of its devices. */
  signedListOf(account: string): DeviceListParts | undefined {
    return deviceCertMsg.parseList(this.peerDeviceLists.get(account) ?? "");
  }

  /** Whether the peer vouches for a device with this prekey. */
  dlAdmits(peer: string, device: string, spk: string): boolean {
    const devices = this.devicesOf(peer);
    return !devices || devices.get(device)?.spk === spk;
  }

  /** The peer's devices for which its signed list vouches. Only a newer list takes them away. */
  vouchedDevices(peer: string): PeerDevice[] {
    const devices = this.devicesOf(peer);
    return (this.peerDevices.get(peer) ?? []).filter(({ id }) => devices?.has(id));
  }

  /** Whether the prekey may be used. */
  adoptPeerDeviceSpk(peer: string, device: string, spk: string, signature?: string): boolean {
    const { log, peerKeys, rows } = this.app;
    if (!this.dlAdmits(peer, device, spk)) {
      log("security", "dl_refused", { from: shortId(peer), why: "not_usable" });
      this.app.aside("peer_bundles_fail", this.ensurePeerDeviceBundles(peer));
      return false;
    }
    // Devices that once showed a good signature for their prekey can't go back to none.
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
    const { contacts, devices, relayAccountId, rows, sealing, sessions } = this.app;
    if (peer === relayAccountId || contacts.isOfficial(peer) || !sessions.certified.isPossible(peer))
      return false;
    if (sessions.certified.isPromised(peer) || rows.certifiedOnly.has(peer)) return true;
    return devices.sessionV2On && sealing.hasOwnSessions(peer);
  }

  /** Takes the version of a peer's keys, as their presence tells it. */
  onPeerKeymapVersion(peer: string, version: unknown): void {
    const told = asInteger(version);
    const known = this.app.rows.peerKeymaps.get(peer);
    if (told === undefined || (known !== undefined && known >= told)) return;
    const why = known === undefined ? "first" : "moved";
    this.app.aside("keymap_refresh_fail", this.bundles.refreshKeymap(peer, told, why));
  }

  /** The version rises with every change of a peer's keys and devices. */
  noteKeymap(peer: string, version: number | undefined): void {
    const { peerKeymaps } = this.app.rows;
    if (version !== undefined && version > (peerKeymaps.get(peer) ?? -1)) peerKeymaps.set(peer, version);
  }

  /** The keys by which an account signs for its devices. */
  async keysOf(account: string): Promise<AccountKeys> {
    const { identity, peerKeys, relayAccountId } = this.app;
    const { peerPqSigningKeys, peerSigningKeys } = peerKeys;
    if (account !== relayAccountId)
      return { ed: peerSigningKeys.get(account), pq: await peerPqSigningKeys.read(account) };
    const pq = identity && (await peerKeys.myPqSigPub(identity));
    return { ed: identity && toBase64(identity.signingPub), pq: pq && toBase64(pq) };
  }

  /**
   * Takes an account's signed list and what the relay says of its devices, as far as it has signed for them. False when it has never
   * shown a list.
   */
  judge(
    account: string,
    { devices, device_list: list }: { devices: readonly DeviceRow[]; device_list?: SignedText | undefined },
    keys: AccountKeys,
  ): boolean {
    const { clock, log, peerMoves, relayAccountId, rows } = this.app;
    const own = account === relayAccountId;
    const pinned = this.peerDeviceLists.get(account);
    const result = deviceTrust.evaluate({
      account,
      list,
      devices,
      keys,
      pinned,
      own,
      datesReturns: own || rows.certifiedOnly.has(account),
      now: Math.floor(clock.now() / 1000),
    });
    const from = shortId(account);
    if (result.why) {
      log("security", "dl_list_refused", { from, why: result.why });
      peerMoves.look(account);
    }
    const { lapsed, list: inForce, listText: msg, verdicts } = result;
    if (!inForce || msg === undefined) return false;
    const certified = new Map([
      ...result.keys,
      ...Array.from(lapsed, ([id, { keys }]) => [id, keys] as const),
    ]);
    this.#noteSeen(account, devices, certified);
    const before = this.app.rows.peerDeviceLists.get(account);
    // What the relay withholds or garbles takes no device away: only a newer list does, or the end of a certificate.
    const stillNamed = <T>(known: ReadonlyMap<string, T> = new Map()) =>
      [...deviceTrust.narrow(inForce, known)].filter(
        ([id]) => verdicts.get(id) !== "expired" || lapsed.has(id),
      );
    const usable = new Map([
      ...stillNamed(before?.usable),
      ...result.spks,
      ...Array.from(lapsed, ([id, { spk }]) => [id, spk] as const),
    ]);
    const over = [...lapsed.keys(), ...(before?.lapsed ?? [])].filter(
      (id) => usable.has(id) && !result.spks.has(id),
    );
    const known = new Map(stillNamed(before?.keys));
    this.setPeerDeviceList(account, { msg, usable, keys: known, lapsed: new Set(over) }, certified);
    // What these have written has waited for that.
    if ([...(before?.lapsed ?? [])].some((id) => result.spks.has(id))) this.app.connection.lookAgain();
    log("security", "dl_check", {
      from,
      seq: inForce.seq,
      usable: result.spks.size,
      refused: verdicts.size,
      why: [...new Set(verdicts.values())].sort().join() || undefined,
    });
    return true;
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
    const before = peerDeviceLists.get(peer);
    for (const device of before?.keys.keys() ?? []) {
      if (!list.keys.has(device)) peerDeviceKems.delete(sessionAddress(peer, device));
    }
    const keys = new Map(list.keys);
    for (const [device, { dkem, ...rest }] of certified) {
      keys.set(device, rest);
      peerDeviceKems.set(sessionAddress(peer, device), dkem);
    }
    const revoked = [...(before?.usable.keys() ?? [])].filter((id) => !list.usable.has(id));
    peerDeviceLists.set(peer, { ...list, keys });
    const signed = deviceCertMsg.parseList(list.msg);
    if (signed && list.msg !== before?.msg)
      this.former.follow(peer, deviceCertMsg.parseList(before?.msg ?? ""), signed);
    this.app.groups.rekeying.onPeerDevicesRevoked(peer, revoked);
  }

  /** The peer signs for its devices with other keys from now on, and these have to be shown before anything is sent. */
  peerMoved(peer: string): void {
    const { peerDeviceKems, peerDeviceLists, peerDeviceSpk, peerKeymaps } = this.app.rows;
    for (const device of peerDeviceLists.get(peer)?.keys.keys() ?? [])
      peerDeviceKems.delete(sessionAddress(peer, device));
    peerDeviceLists.delete(peer);
    peerDeviceSpk.delete(peer);
    peerKeymaps.delete(peer);
  }

  /** Notes the devices of a peer for which sessions are made, with their signed prekeys. */
  setPeerDevices(peer: string, records: readonly PeerDevice[], prekeys: ReadonlyMap<string, string>): void {
    const { contacts, groups, profile, rows, sealing, storeBoot } = this.app;
    const before = this.peerDevices.get(peer);
    const ids = new Set(records.map(({ id }) => id));
    const theirs = new Map([...prekeys].filter(([id]) => ids.has(id)));
    rows.peerDevices.set(peer, records.length > 0 ? records : undefined);
    rows.peerDeviceSpk.set(peer, theirs.size > 0 ? theirs : undefined);
    const added = records.filter(({ id }) => before && !before.some((known) => known.id === id));
    if (added.length === 0) return;
    profile.sendAgain(peer);
    if (rows.sealAnnounced.has(peer)) this.app.aside("seal_announce_fail", sealing.announceSealedAgain(peer));
    if (contacts.hasContact(peer)) this.app.aside("group_told_fail", groups.states.tellAgain(peer));
    for (const { id } of added) {
      const joinedAt = (this.peerDevSeen.get(peer)?.get(id)?.issuedAt ?? 0) * 1000;
      const bringing = storeBoot.whileOpen(() => bringUpToDate(this.app, peer, id, joinedAt, joinedAt));
      this.app.aside("redrive_fail", bringing);
    }
  }

  /** Of `t`, only the first time counts: how long a device has been known tells whether it may speak for the account. */
  #noteSeen(peer: string, rows: readonly DeviceRow[], keys: ReadonlyMap<string, DeviceKeys>): void {
    const seen = new Map(this.peerDevSeen.get(peer));
    const t = Math.floor(this.app.clock.now() / 1000);
    for (const { device_id: id, cert } of rows) {
      const text = asText(asObject(cert)?.msg);
      if (typeof id !== "string" || !id || text === undefined || shaHex(text) !== keys.get(id)?.ch) continue;
      const parts = deviceCertMsg.parseCert(text);
      if (parts) seen.set(id, { t, dsk: parts.signingKey, ...seen.get(id), issuedAt: parts.issuedAt });
    }
    if (seen.size > 0) this.app.rows.peerDevSeen.set(peer, seen);
  }

  withDlHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    return this.#hints.withDlHint(peer, body, skip);
  }

  noteRead(peer: string): void {
    this.#hints.noteRead(peer);
  }

  async onPeerDlHint(peer: string, dls: unknown, dl: unknown): Promise<void> {
    await this.app.aside("dl_hint_fail", this.#hints.onPeerDlHint(peer, dls, dl));
  }

  dlRefusesSender(peer: string, device: string, relayAt?: number): Promise<boolean | "later"> {
    return this.#hints.dlRefusesSender(peer, device, relayAt);
  }
}
