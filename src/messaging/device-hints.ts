import type { AppState } from "../app/app-state.ts";
import { type DeviceListParts, deviceCertMsg } from "../crypto/device-cert.ts";
import { deviceTrust } from "../crypto/device-trust.ts";
import { asInteger, asObject, fromUtf8, readJsonObject, utf8 } from "../crypto/encoding.ts";
import { orNone } from "../crypto/or-none.ts";
import { shortId } from "../platform/log-text.ts";
import { sessionAddress } from "./session-address.ts";

/** How long a device that its account doesn't list is turned away without asking again. */
const recheckPause = 60_000;
/** An envelope that nobody has opened may be anybody's, and can't have the relay asked more often for a peer. */
const peerPause = 15_000;

/** What accounts tell each other of their devices between two bundles, and who is turned away because of it. */
export class DeviceHints {
  /** The number of the own list that each peer was last given whole. */
  readonly #sent = new Map<string, number>();
  /** When a device, or any device of a peer, was last asked about. */
  readonly #recheckedAt = new Map<string, number>();
  readonly #noticed = new Set<string>();

  constructor(private readonly app: AppState) {}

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
    if (!isComplete) peerDevices.bundleFetchAt.delete(peer);
    this.app.aside("peer_bundles_fail", peerDevices.ensurePeerDeviceBundles(peer));
  }

  #narrow(peer: string, text: string, list: DeviceListParts): void {
    const { log, peerDevices } = this.app;
    const before = peerDevices.peerUsableDevices.get(peer) ?? new Map();
    const usable = deviceTrust.narrow(list, before);
    const keys = deviceTrust.narrow(list, peerDevices.peerDeviceKeys.get(peer) ?? new Map());
    peerDevices.setPeerDeviceList(peer, text, usable, keys);
    log("security", "dl_inband", { from: shortId(peer), seq: list.seq, dropped: before.size - usable.size });
  }

  /** Whether an envelope is to be dropped unread, since its sender's account doesn't list the device. */
  async dlRefusesSender(peer: string, device: string): Promise<boolean> {
    const { log, peerDevices, sessions } = this.app;
    if (this.#admits(peer, device)) return false;
    await peerDevices.bundleFetchRunning.get(peer);
    if (this.#admits(peer, device)) return false;
    const address = sessionAddress(peer, device);
    if (this.#mayRecheck(peer, address)) {
      peerDevices.bundleFetchAt.delete(peer);
      await peerDevices.ensurePeerDeviceBundles(peer);
      if (this.#admits(peer, device)) return false;
    }
    log("security", "dl_dropped", { from: shortId(peer) });
    this.app.aside("session_forget_fail", sessions.forget(address));
    // Anybody can invent a device and a sender, so only one that was there is worth a word.
    if (this.#wasKnown(peer, device)) this.#notice(peer, address);
    return true;
  }

  #admits(peer: string, device: string): boolean {
    const { devices, peerDevices } = this.app;
    if (!devices.deviceListsOn || !peerDevices.peerDeviceLists.has(peer)) return true;
    return peerDevices.peerUsableDevices.get(peer)?.has(device) === true;
  }

  #wasKnown(peer: string, device: string): boolean {
    const { peerDeviceLists, peerDevSeen } = this.app.peerDevices;
    const list = deviceCertMsg.parseList(peerDeviceLists.get(peer) ?? "");
    return list?.revoked.has(device) || peerDevSeen.get(peer)?.has(device) || false;
  }

  #mayRecheck(peer: string, address: string): boolean {
    const now = this.app.clock.now();
    const since = (name: string) => now - (this.#recheckedAt.get(name) ?? 0);
    if (since(address) <= recheckPause || since(peer) <= peerPause) return false;
    this.#recheckedAt.set(address, now).set(peer, now);
    return true;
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
