import type { AppState } from "#core/hall.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import type { RelayItem } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { type KnownDevices, lacksKeys, reachesEach, whySingle } from "../peers/device-route.ts";
import type { EnvelopeOptions } from "./outgoing.ts";
import { wrapPv } from "./preview-wrapper.ts";

/** A device that should have keys of its own by now is asked about no more often. */
const staleAfter = 600_000;
/** From here on it is worth knowing how long a group takes. */
const manyMembers = 8;

/** Encrypts a body once for each device of a peer, or once for all of them where there is no other way. */
export class FanOut {
  #staleAt = new Map<string, number>();
  #heldEphemeral = new Set<string>();

  constructor(private readonly app: AppState) {}

  async send(peer: string, body: Uint8Array, options: EnvelopeOptions): Promise<boolean> {
    const { contacts, log, peerDevices, relayChannel, sealing } = this.app;
    const { ephemeral = false } = options;
    if (!relayChannel) return false;
    if (relayChannel.settings.sealedOnly && !contacts.isOfficial(peer)) {
      const why = await sealing.sealBlocker(peer);
      if (why) {
        log("crypto", "sealed_only_held", { peer: shortId(peer), why });
        return false;
      }
    }
    await this.#freshenKeys(peer);
    const known = this.#devicesOf(peer);
    const hinted = peerDevices.withDlHint(peer, body, ephemeral);
    const hasOwnKeys = (device: string) =>
      peerDevices.v2PeerWanted(peer) && this.app.devices.v2DeviceKeys(peer, device) !== undefined;
    if (reachesEach(known, hasOwnKeys)) {
      if (await this.#sendToEach(peer, known, hinted, options)) return true;
      if (ephemeral) return false;
    }
    return this.#sendToAccount(peer, known, hinted, options);
  }

  /** Groups go to the relay in one piece. */
  async sendToMany(members: readonly string[], body: Uint8Array, options: EnvelopeOptions): Promise<boolean> {
    const { clock, log, relayChannel } = this.app;
    if (!relayChannel || members.length === 0) return false;
    const began = clock.steady();
    const collect: RelayItem[] = [];
    let reached = false;
    for (const member of members) {
      try {
        if (await this.send(member, body, { ...options, collect })) reached = true;
      } catch (error) {
        // The envelopes for the others are made already, and their sessions have gone on.
        logError(log, "fanout_member_fail", error, { to: shortId(member) });
      }
    }
    relayChannel.sendBatch(collect);
    if (members.length >= manyMembers)
      log("group", "fanout_batch", {
        members: members.length,
        envelopes: collect.length,
        ms: Math.round(clock.steady() - began),
        batched: relayChannel.supportsBatch,
      });
    return reached;
  }

  #devicesOf(peer: string): KnownDevices {
    const { devices, peerDevices, peerKeys } = this.app;
    return {
      theirs: (peerDevices.peerDevices.get(peer) ?? []).map(({ id }) => id),
      prekeys: peerDevices.peerDeviceSpk.get(peer),
      ik: peerKeys.peerIdKeys.get(peer),
      mine: devices.ownDevices.length,
      myId: devices.deviceId,
    };
  }

  /** Asks the relay for the peer's keys where some are missing. */
  async #freshenKeys(peer: string): Promise<void> {
    const { clock, peerDevices } = this.app;
    const known = this.#devicesOf(peer);
    const wanted = peerDevices.v2PeerWanted(peer);
    if (known.mine < 2 && known.theirs.length < 2 && !wanted) return;
    if (!lacksKeys(known)) {
      const isDue = clock.now() - (this.#staleAt.get(peer) ?? 0) > staleAfter;
      if (!wanted || !isDue || !this.#hasStaleDevice(peer, known)) return;
      this.#staleAt.set(peer, clock.now());
    }
    await peerDevices.ensurePeerDeviceBundles(peer);
  }

  /** One that says it can have sessions of its own, and whose keys for them aren't known. */
  #hasStaleDevice(peer: string, { theirs }: KnownDevices): boolean {
    const announced = this.app.sealing.x3v2Devs.get(peer);
    const keys = this.app.peerDevices.peerDeviceKeys.get(peer);
    return theirs.some((device) => announced?.has(device) && !keys?.has(device));
  }

  async #sendToEach(
    peer: string,
    { theirs, prekeys, ik = "" }: KnownDevices,
    body: Uint8Array,
    options: EnvelopeOptions,
  ): Promise<boolean> {
    const { log, sessions } = this.app;
    const { ephemeral = false, onlyDev } = options;
    let made = 0;
    for (const device of theirs) {
      if (onlyDev !== undefined && device !== onlyDev) continue;
      try {
        const spk = fromBase64(prekeys?.get(device) ?? "");
        const keys = [fromBase64(ik), spk] as const;
        const ciphertext = await sessions.ratchetEncryptToDevice(peer, device, ...keys, body, {
          handshake: !ephemeral,
        });
        if (ciphertext === undefined) continue;
        this.#emit(peer, ciphertext, device, options);
        made++;
      } catch (error) {
        logError(log, "fanout_device_fail", error, { to: shortId(peer) });
      }
    }
    const fields = { to: shortId(peer), devs: theirs.length };
    if (made > 0) {
      log("msg", "fanout", {
        ...fields,
        ...(onlyDev !== undefined ? { only: made } : made !== theirs.length && { made }),
        ...(ephemeral && { eph: true }),
      });
    } else if (ephemeral && !this.#heldEphemeral.has(peer)) {
      this.#heldEphemeral.add(peer);
      log("msg", "ephemeral_held", fields);
    }
    return made > 0;
  }

  async #sendToAccount(
    peer: string,
    known: KnownDevices,
    body: Uint8Array,
    options: EnvelopeOptions,
  ): Promise<boolean> {
    const { log, sessions } = this.app;
    const to = shortId(peer);
    if (options.onlyDev !== undefined) {
      log("msg", "fanout_only_miss", { to });
      return false;
    }
    log("msg", "fanout_legacy", { to, ...whySingle(known) });
    const ciphertext = await sessions.ratchetEncrypt(peer, body, { handshake: !options.ephemeral });
    if (ciphertext === undefined) return false;
    this.#emit(peer, ciphertext, undefined, options);
    return true;
  }

  #emit(to: string, ciphertext: string, dev: string | undefined, options: EnvelopeOptions): void {
    const { type = "seal", wake = "none", ephemeral, ring, ringEnd, cid, pv, collect } = options;
    const item: RelayItem = {
      to,
      ciphertext: pv === undefined ? ciphertext : wrapPv(ciphertext, pv),
      type,
      dev,
      wake,
      ephemeral: ephemeral || undefined,
      ring: ring || undefined,
      ring_end: ringEnd || undefined,
      cid: cid || undefined,
    };
    if (collect) collect.push(item);
    else this.app.relayChannel?.sendBatch([item]);
  }
}
