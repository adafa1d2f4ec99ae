import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { shortId } from "#platform/log-text.ts";
import { sessionAddress } from "../sessions/session-address.ts";
import type { PeerBundles } from "./peer-bundles.ts";

/** How long a device that its account doesn't list is turned away without asking again. */
const recheckPause = 60_000;
/** An envelope that nobody has opened may be anybody's, and can't have the relay asked more often for a peer. */
const peerPause = 15_000;

/** What accounts tell each other of their devices between two bundles, and who is turned away because of it. */
export class DeviceHints {
  /** The number of the own list that each peer was last given whole. */
  readonly #sent = new Map<string, number>();
  readonly #deviceChecks: OncePer;
  readonly #peerChecks: OncePer;
  readonly #noticed = new Set<string>();

  constructor(
    private readonly app: AppState,
    private readonly bundles: PeerBundles,
  ) {
    this.#deviceChecks = new OncePer(app.clock, recheckPause);
    this.#peerChecks = new OncePer(app.clock, peerPause);
  }

  /** The body with the number of this account's device list, and the list itself for whoever hasn't had it. */
  withDlHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    const { contacts, devices, relayAccountId } = this.app;
    const { seq, msg, sig_ed, sig_pq } = devices.ownDeviceList ?? {};
    const dls = asInteger(seq) ?? 0;
    if (skip || dls <= 0 || peer === relayAccountId || contacts.isOfficial(peer)) return body;
    const fields = orNone(() => readJsonObject(fromUtf8(body)));
    if (!fields || "dls" in fields || "v" in fields) return body;
    const isNews = this.#sent.get(peer) !== dls;
    this.#sent.set(peer, dls);
    const dl = isNews ? { msg, sig_ed, sig_pq: sig_pq ?? undefined } : undefined;
    return utf8(JSON.stringify({ ...fields, dls, dl }));
  }

  /** What the body of a peer's message says of the peer's devices. A list that comes this way never adds one. */
  onPeerDlHint(peer: string, dls: unknown, dl: unknown): void {
    const { peerDevices } = this.app;
    const known = deviceCertMsg.parseList(peerDevices.peerDeviceLists.get(peer) ?? "")?.seq ?? 0;
    const list = asObject(dl);
    const newer = list && deviceTrust.inband(peer, list, known, peerDevices.keysOf(peer));
    if (newer) this.#narrow(peer, String(list.msg), newer);
    const told = asInteger(dls) ?? 0;
    if (told <= known) return;
    const usable = peerDevices.peerUsableDevices.get(peer);
    const isComplete = newer?.seq === told && [...newer.certs.keys()].every((id) => usable?.has(id));
    if (!isComplete) this.bundles.markStale(peer);
    this.app.aside("peer_bundles_fail", this.bundles.renew(peer));
  }

  #narrow(peer: string, text: string, list: DeviceListParts): void {
    const { log, peerDevices } = this.app;
    const before = peerDevices.peerUsableDevices.get(peer) ?? new Map();
    const usable = deviceTrust.narrow(list, before);
    const keys = deviceTrust.narrow(list, peerDevices.peerDeviceKeys.get(peer) ?? new Map());
    peerDevices.setPeerDeviceList(peer, { msg: text, usable, keys });
    log("security", "dl_inband", { from: shortId(peer), seq: list.seq, dropped: before.size - usable.size });
  }

  /**
   * Whether an envelope is to be dropped unread, since its sender's account doesn't have the device. Fails when nobody
   * can tell now: then it has to come again.
   */
  async dlRefusesSender(peer: string, device: string): Promise<boolean> {
    const { log, sessions } = this.app;
    if (this.#admits(peer, device) || !(await this.#counts(peer))) return false;
    await this.bundles.idle(peer);
    if (this.#admits(peer, device)) return false;
    const address = sessionAddress(peer, device);
    if (this.#deviceChecks.isDue(address) && this.#peerChecks.isDue(peer)) {
      answered(await this.#ask(peer));
      this.#deviceChecks.note(address);
      this.#peerChecks.note(peer);
      if (this.#admits(peer, device)) return false;
    }
    log("security", "dl_dropped", { from: shortId(peer) });
    this.app.aside("session_forget_fail", sessions.forget(address));
    // Anybody can invent a device and a sender, so only one that was there is worth a word.
    if (this.#wasKnown(peer, device)) this.#notice(peer, address);
    return true;
  }

  /** The account's own devices are those that the relay has: it knows of a newcomer before the list does. */
  #admits(peer: string, device: string): boolean {
    const { devices, peerDevices, relayAccountId } = this.app;
    if (peer === relayAccountId) {
      return devices.ownDevices.some(({ device_id, blocked }) => device_id === device && !blocked);
    }
    return (
      !peerDevices.peerDeviceLists.has(peer) || peerDevices.peerUsableDevices.get(peer)?.has(device) === true
    );
  }

  /** Whether devices that an account doesn't have are turned away. Right after a start, nobody has asked yet. */
  async #counts(peer: string): Promise<boolean> {
    const { devices, relayAccountId } = this.app;
    if (peer === relayAccountId) return true;
    if (devices.deviceListsOn === undefined) answered(await devices.refreshDevices());
    return devices.deviceListsOn === true;
  }

  /** Gives whether the relay has told anew which devices an account has. */
  async #ask(peer: string): Promise<boolean> {
    const { devices, peerDevices, relayAccountId } = this.app;
    if (peer === relayAccountId) return devices.refreshDevices();
    this.bundles.markStale(peer);
    return (await this.bundles.renew(peer)) !== "none" || peerDevices.gonePeers.has(peer);
  }

  #wasKnown(peer: string, device: string): boolean {
    const { peerDeviceLists, peerDevSeen } = this.app.peerDevices;
    const list = deviceCertMsg.parseList(peerDeviceLists.get(peer) ?? "");
    return list?.revoked.has(device) || peerDevSeen.get(peer)?.has(device) || false;
  }

  #notice(peer: string, address: string): void {
    const { conversations, outgoing, program } = this.app;
    const conversation = conversations.byAccount(peer);
    if (!conversation || this.#noticed.has(address)) return;
    this.#noticed.add(address);
    const text = "A device {0} removed from their account tried to write to you. Nothing it sent was shown.";
    outgoing.insertSystemNotice(conversation, program.lang.tx(text, conversation.contact.nickname));
    this.app.changed(conversation);
  }
}

function answered(hasAnswered: boolean): void {
  if (!hasAnswered) throw new Error("the relay doesn't say which devices there are");
}
