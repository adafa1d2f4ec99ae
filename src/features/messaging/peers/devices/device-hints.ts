import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { shortId } from "#platform/log-text.ts";
import { sessionAddress } from "../../sessions/session-address.ts";
import type { PeerBundles } from "../peer-bundles.ts";
import type { SenderChecks } from "../sender-checks.ts";

/** How long a device that its account doesn't list is turned away without asking again. */
const recheckPause = 60_000;

/** What accounts tell each other of their devices between two bundles, and who is turned away because of it. */
export class DeviceHints {
  /** The number of the own list that each peer was last given whole. */
  readonly #sent = new Map<string, number>();
  readonly #deviceChecks: OncePer;
  readonly #noticed = new Set<string>();

  constructor(
    private readonly app: AppState,
    private readonly bundles: PeerBundles,
    private readonly checks: SenderChecks,
  ) {
    this.#deviceChecks = new OncePer(app.clock, recheckPause);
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
  async onPeerDlHint(peer: string, dls: unknown, dl: unknown): Promise<void> {
    const { peerDevices } = this.app;
    const list = asObject(dl);
    const keys = list && (await peerDevices.keysOf(peer));
    const known = deviceCertMsg.parseList(peerDevices.peerDeviceLists.get(peer) ?? "")?.seq ?? 0;
    const newer = keys && deviceTrust.inband(peer, list, known, keys);
    if (newer) this.#narrow(peer, String(list.msg), newer);
    const told = asInteger(dls) ?? 0;
    if (told <= known) return;
    const usable = peerDevices.peerUsableDevices.get(peer);
    const isComplete = newer?.seq === told && [...newer.certs.keys()].every((id) => usable?.has(id));
    if (!isComplete) this.bundles.markStale(peer);
    this.app.aside("peer_bundles_fail", this.bundles.renew(peer));
  }

  #narrow(peer: string, text: string, list: DeviceListParts): void {
    const { devices, log, peerDevices, sessions } = this.app;
    const before = peerDevices.peerUsableDevices.get(peer) ?? new Map();
    const usable = deviceTrust.narrow(list, before);
    const keys = deviceTrust.narrow(list, peerDevices.peerDeviceKeys.get(peer) ?? new Map());
    peerDevices.setPeerDeviceList(peer, { msg: text, usable, keys });
    // Without waiting for a bundle, which the relay may withhold.
    if (devices.deviceListsOn) {
      const prekeys = peerDevices.peerDeviceSpk.get(peer) ?? new Map();
      peerDevices.setPeerDevices(peer, peerDevices.vouchedDevices(peer), prekeys);
      for (const device of before.keys()) {
        if (!usable.has(device))
          this.app.aside("session_forget_fail", sessions.forget(sessionAddress(peer, device)));
      }
    }
    log("security", "dl_inband", { from: shortId(peer), seq: list.seq, dropped: before.size - usable.size });
  }

  /** Whether an envelope is to be dropped unread, since its sender's account doesn't have the device. */
  async dlRefusesSender(peer: string, device: string): Promise<boolean | "later"> {
    const { devices, log, relayAccountId, sessions } = this.app;
    const holds = () => this.#admits(peer, device);
    if (holds()) return false;
    if (peer !== relayAccountId) {
      // Right after a start, nobody has asked the relay yet whether lists are enforced.
      if (devices.deviceListsOn === undefined && !(await devices.refreshDevices())) return "later";
      if (!devices.deviceListsOn) return false;
    }
    const address = sessionAddress(peer, device);
    if (this.#deviceChecks.isDue(address)) {
      const verdict = await this.checks.check(peer, { name: device, holds });
      if (verdict !== "no") return verdict === "later" && verdict;
      this.#deviceChecks.note(address);
    }
    log("security", "dl_dropped", { from: shortId(peer) });
    this.app.aside("session_forget_fail", sessions.forget(address));
    if (this.#wasRemoved(peer, device)) this.#notice(peer, address);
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

  /** Not one that somebody invented, nor one that the list still names, though its certificate has run out. */
  #wasRemoved(peer: string, device: string): boolean {
    const { peerDeviceLists, peerDevSeen } = this.app.peerDevices;
    const list = deviceCertMsg.parseList(peerDeviceLists.get(peer) ?? "");
    if (list?.revoked.has(device)) return true;
    return peerDevSeen.get(peer)?.has(device) === true && !list?.certs.has(device);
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
