import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, asText, readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { RecentMap } from "#core/recent-map.ts";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { shortId } from "#platform/log-text.ts";
import { asWritten } from "#ui/language/lang-pack.ts";
import { sessionAddress } from "../../sessions/session-address.ts";
import type { PeerBundles } from "../peer-bundles.ts";
import type { SenderChecks } from "../sender-checks.ts";

/** How long a device that its account doesn't list is turned away without asking again. */
const recheckPause = minute;

/** What accounts tell each other of their devices between two bundles, and who is turned away because of it. */
export class DeviceHints {
  /** The number of the own list that each peer was last given whole, and of the last one that has arrived. */
  readonly #given = new Map<string, number>();
  readonly #arrived = new Map<string, number>();
  readonly #deviceChecks: OncePer;
  readonly #noticed = new Set<string>();
  /** Since when devices of the user write of which the relay doesn't know. */
  readonly #newcomers = new RecentMap<number>(100);

  constructor(
    private readonly app: AppState,
    private readonly bundles: PeerBundles,
    private readonly checks: SenderChecks,
  ) {
    this.#deviceChecks = new OncePer(app.clock, recheckPause);
  }

  /** The peer has opened a message. That they write is no sign of it: the first ones may have been for nobody. */
  noteRead(peer: string): void {
    const given = this.#given.get(peer);
    if (given !== undefined) this.#arrived.set(peer, given);
  }

  /** The body with the number of this account's device list, and the list itself for whoever may not have had it. */
  withDlHint(peer: string, body: Uint8Array, skip: boolean): Uint8Array {
    const { devices, relayAccountId } = this.app;
    const { seq, msg, sig_ed, sig_pq } = devices.ownDeviceList ?? {};
    const dls = asInteger(seq) ?? 0;
    if (skip || dls <= 0 || peer === relayAccountId) return body;
    const fields = orNone(() => readJsonObject(fromUtf8(body)));
    if (!fields || "dls" in fields || "v" in fields) return body;
    const isNews = this.#arrived.get(peer) !== dls;
    if (isNews) this.#given.set(peer, dls);
    const dl = isNews ? { msg, sig_ed, sig_pq: sig_pq ?? undefined } : undefined;
    return utf8(JSON.stringify({ ...fields, dls, dl }));
  }

  /**
   * What the body of a peer's message says of the peer's devices. A list that comes this way never adds one. Settles once it counts: what the
   * peer's devices have sent after that message is judged by it.
   */
  async onPeerDlHint(peer: string, dls: unknown, dl: unknown): Promise<void> {
    const { peerDevices, peerKeys } = this.app;
    const list = asObject(dl);
    const keys = list && (await peerDevices.keysOf(peer));
    const before = peerDevices.signedListOf(peer);
    const known = before?.seq ?? 0;
    const newer = keys && deviceTrust.inband(peer, list, before, keys);
    if (newer) this.#narrow(peer, String(list.msg), newer);
    // What comes with a message is its writer's own list.
    const parts = deviceCertMsg.parseList(asText(list?.msg) ?? "");
    if (list && parts?.account === peer.toLowerCase())
      this.app.aside("signkey_check_fail", peerKeys.judgeSigningKey(peer, list, parts));
    const told = asInteger(dls) ?? 0;
    if (told <= known) return;
    const usable = peerDevices.devicesOf(peer);
    // A device answers no session that is begun with a certificate which it has never had.
    const isKnown = ([id, cert]: [string, string]) => usable?.get(id)?.keys?.ch === cert;
    const isComplete = newer?.seq === told && [...newer.certs].every(isKnown);
    if (!isComplete) this.bundles.markStale(peer);
    this.app.aside("peer_bundles_fail", this.bundles.renew(peer));
  }

  #narrow(peer: string, text: string, list: DeviceListParts): void {
    const { log, peerDevices, rows } = this.app;
    const before = rows.peerDeviceLists.get(peer);
    const usable = deviceTrust.narrow(list, before?.usable ?? new Map());
    const keys = deviceTrust.narrow(list, before?.keys ?? new Map());
    const lapsed = new Set([...(before?.lapsed ?? [])].filter((id) => usable.has(id)));
    peerDevices.setPeerDeviceList(peer, { msg: text, usable, keys, lapsed });
    // Without waiting for a bundle, which the relay may withhold.
    const prekeys = peerDevices.peerDeviceSpk.get(peer) ?? new Map();
    peerDevices.setPeerDevices(peer, peerDevices.vouchedDevices(peer), prekeys);
    const dropped = [...(before?.usable.keys() ?? [])].filter((device) => !usable.has(device));
    log("security", "dl_inband", { from: shortId(peer), seq: list.seq, dropped: dropped.length });
  }

  /** Whether an envelope is to be dropped unread, since its sender's account didn't have the device when the relay took it. */
  async dlRefusesSender(peer: string, device: string, relayAt?: number): Promise<boolean | "later"> {
    const { connection, log, peerDevices } = this.app;
    const holds = () => this.#admits(peer, device) || peerDevices.former.counts(peer, device, relayAt);
    if (holds()) return false;
    const address = sessionAddress(peer, device);
    if (this.#deviceChecks.isDue(address)) {
      const verdict = await this.checks.check(peer, { name: device, holds });
      if (verdict !== "no") return verdict === "later" && verdict;
      // A new device of the user may have written before the relay knew of it.
      if (peer === this.app.relayAccountId && this.#isNewcomer(device)) return "later";
      // What is turned away never comes again. A certificate that has run out is renewed at once, or only seems to have run out.
      const isListed = peerDevices.signedListOf(peer)?.certs.has(device);
      const hasLapsed = peerDevices.devicesOf(peer)?.get(device)?.hasLapsed;
      if (hasLapsed || (connection.isClockFarAhead && isListed)) return "later";
      this.#deviceChecks.note(address);
    }
    log("security", "dl_dropped", { from: shortId(peer) });
    this.app.aside("session_forget_fail", peerDevices.former.letGo(peer, device));
    if (this.#wasThere(peer, device)) this.#notice(peer, address);
    return true;
  }

  /**
   * Whether a device may be one that has just come: so it may be for a minute, unless it was removed before. All that it writes until then
   * waits.
   */
  #isNewcomer(device: string): boolean {
    const { clock, peerDevices, relayAccountId = "" } = this.app;
    if (peerDevices.signedListOf(relayAccountId)?.revoked.has(device)) return false;
    const since = this.#newcomers.get(device) ?? clock.steady();
    this.#newcomers.set(device, since);
    return clock.steady() - since < recheckPause;
  }

  /**
   * Whether a device may be written to. One of the user's own that was removed is turned away before a device with the words can take it
   * off the list.
   */
  #admits(peer: string, device: string): boolean {
    const { devices, peerDevices, relayAccountId } = this.app;
    const isHere = peer !== relayAccountId || devices.speaksNow(device);
    const signed = peerDevices.devicesOf(peer);
    return isHere && (!signed || signed.get(device)?.hasLapsed === false);
  }

  /**
   * Whether a device was on the account before. Not one that somebody invented, nor one that the list still names, though its certificate
   * has run out.
   */
  #wasThere(peer: string, device: string): boolean {
    const { peerDevices } = this.app;
    const list = peerDevices.signedListOf(peer);
    const isGone = peerDevices.peerDevSeen.get(peer)?.has(device) === true && !list?.certs.has(device);
    return isGone || list?.revoked.has(device) === true;
  }

  #notice(peer: string, address: string): void {
    const { contacts, conversations, outgoing } = this.app;
    const conversation = conversations.byAccount(peer);
    if (!conversation || this.#noticed.has(address)) return;
    this.#noticed.add(address);
    const name = asWritten(contacts.plainName(conversation.contact));
    outgoing.insertSystemNotice(
      conversation,
      `A device ${name} removed from their account tried to write to you. Nothing it sent was shown.`,
    );
    this.app.changed(conversation);
  }
}
