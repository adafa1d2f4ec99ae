import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Pace } from "#core/pace.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { type Answer, answerOfAll } from "#net/channel/relay-answer.ts";
import { noLimit, type RelayItem, type Terms, type Wake } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { type KnownDevices, lacksKeys, reachesEach, whySingle } from "../peers/devices/device-route.ts";
import type { About } from "../sessions/opening.ts";
import type { GateException } from "./gate.ts";
import { HandOver } from "./hand-over.ts";
import { wrapPv } from "./preview-wrapper.ts";
import type { Posted } from "./roads.ts";

/** A device that should have keys of its own by now is asked about no more often. */
const staleAfter = 10 * minute;
/** For so long, what was to leave at once may still be on its way. */
const underWay = 30_000;
/** From here on it is worth knowing how long a group takes. */
const manyMembers = 8;

/** How an envelope travels. */
export interface SendOptions {
  /** Whether it may wake the device that it is for. */
  wake?: Wake | undefined;
  /** Worth nothing to a peer who isn't there. */
  ephemeral?: boolean | undefined;
  ring?: boolean | undefined;
  ringEnd?: boolean | undefined;
  cid?: string | undefined;
  type?: string;
  /** A sealed preview for the notification. */
  pv?: string | undefined;
  /** Only this device of the peer gets it. */
  onlyDev?: string;
  /** Why it may go to somebody whom the gate would turn away. */
  exception?: GateException | undefined;
  /**
   * Asked right before each encryption, since fetching keys takes time in which the sender may think better of it, and again each
   * time before an envelope leaves that had to wait.
   */
  isWanted?: (() => boolean) | undefined;
  /** The message in it. Once that is taken back or deleted, nothing brings it there any more. */
  about?: About | undefined;
}

/** For what is said beside the outbox. */
export interface SendOnce extends SendOptions {
  /** For how many milliseconds it may wait for a connection. 0 is now or never. */
  readonly late: number;
  /** In a group, only these of its members get it. */
  readonly among?: readonly string[] | undefined;
}

/** Takes an envelope as soon as it is made. `envelope` is the item's ciphertext without the preview beside it. */
type Emit = (item: RelayItem, envelope: string) => void;

interface Encryption extends SendOptions {
  /** How long an envelope of it may leave that begins a session. */
  readonly terms: Terms;
}

interface DeviceKeys {
  readonly identity: Uint8Array;
  readonly signed: Uint8Array;
}

/** Encrypts a body once for each device of a peer, or once for all of them where there is no other way. */
export class FanOut extends Family {
  readonly #handOver = new HandOver(this.app);
  readonly #pace = new Pace(this.app.clock);
  readonly #staleFetches = new OncePer(this.app.clock, staleAfter);
  readonly #heldEphemeral = new Set<string>();

  override joined(): void {
    const { relayChannel } = this.app;
    if (relayChannel) this.app.aside("session_open_fail", this.#handOver.joined(relayChannel));
  }

  /**
   * Done once the envelopes are on their way, so that the next body can follow. Nothing when none is, and nothing is encrypted while
   * there is no connection. For the outbox, which says it again until it has arrived; all others go through `outgoing.sendOnce`.
   */
  async post(
    peer: string,
    body: Uint8Array,
    options: SendOptions = {},
    terms: Terms = { until: noLimit },
  ): Promise<Posted | undefined> {
    const channel = this.app.relayChannel;
    if (!channel || !(await channel.whenCarrying())) return undefined;
    const isWanted = () => channel.carries && options.isWanted?.() !== false;
    const { gate, identity } = this.app;
    const mayLeave = () =>
      this.app.identity === identity &&
      gate.admits(peer, options.exception) &&
      options.isWanted?.() !== false;
    const answers: Promise<Answer>[] = [];
    let again: Posted["again"];
    const emit: Emit = (item, envelope) => {
      answers.push(this.#handOver.deliver(channel, item, envelope));
      again ??= async () => !mayLeave() || this.#handOver.getsThrough(item, envelope);
    };
    const isWhole = await this.#encrypt(peer, body, { ...options, isWanted, terms }, emit);
    if (answers.length === 0) return undefined;
    return { answer: Promise.all(answers).then((all) => (isWhole ? answerOfAll(all) : "later")), again };
  }

  /** What may wait is given to the channel, which keeps it for so long; its answer is "later". */
  async postOnce(peer: string, body: Uint8Array, options: SendOnce): Promise<Posted | undefined> {
    const { relayChannel } = this.app;
    const terms = this.#termsOf(options);
    if (options.late === 0) return this.post(peer, body, options, this.#asFirst(terms));
    if (!relayChannel) return undefined;
    let posted: Posted | undefined;
    await this.#encrypt(peer, body, { ...options, terms }, (item, envelope) => {
      this.#handOver.pass(relayChannel, item, envelope, terms);
      posted = { answer: Promise.resolve("later") };
    });
    return posted;
  }

  /** For the envelope with which a session was begun anew. */
  passRestart(peer: string, envelope: string, device?: string): void {
    const { gate, relayChannel } = this.app;
    if (relayChannel && gate.admits(peer, "repair"))
      this.#handOver.pass(relayChannel, itemOf(peer, envelope, device, {}), envelope, { until: noLimit });
  }

  /** Does what `postOnce` does for the members of a group, whose envelopes go to the relay in one piece. */
  async fanOutMany(
    members: readonly string[],
    body: Uint8Array,
    options: SendOnce,
  ): Promise<Posted | undefined> {
    const { clock, log, relayChannel } = this.app;
    if (!relayChannel || members.length === 0) return undefined;
    if (options.late === 0 && !(await relayChannel.whenCarrying())) return undefined;
    const began = clock.steady();
    const terms = this.#termsOf(options);
    const items: RelayItem[] = [];
    for (const member of members) {
      const how = { ...options, exception: "member", terms: this.#asFirst(terms) } as const;
      await this.#encrypt(member, body, how, (item, envelope) =>
        items.push(...this.#handOver.inOrder(item, envelope)),
      );
    }
    relayChannel.sendBatch(items, terms);
    if (members.length >= manyMembers)
      log("group", "fanout_batch", {
        members: members.length,
        envelopes: items.length,
        ms: Math.round(clock.steady() - began),
        batched: relayChannel.supportsBatch,
      });
    return items.length > 0 ? { answer: Promise.resolve("later") } : undefined;
  }

  #termsOf({ isWanted, late }: SendOnce): Terms {
    return { until: this.app.clock.now() + late, isWanted };
  }

  #asFirst(terms: Terms): Terms {
    return { ...terms, until: Math.max(terms.until, this.app.clock.now() + underWay) };
  }

  /** Never fails. False when it was cut short: a device that could have had an envelope may be without one. */
  async #encrypt(peer: string, body: Uint8Array, given: Encryption, emit: Emit): Promise<boolean> {
    const { diskRoom, ended, gate, identity, log, relayAccountId } = this.app;
    const isWanted = () =>
      this.app.identity === identity && gate.admits(peer, given.exception) && given.isWanted?.() !== false;
    const options = { ...given, isWanted };
    try {
      if (!isWanted() || !(await this.#knowsOwnDevices())) return false;
      if (peer === relayAccountId) await this.#toEach(peer, this.#siblings(), body, options, emit);
      else if (await this.#canSeal(peer)) await this.#toPeer(peer, body, options, emit);
      return isWanted();
    } catch (error) {
      if (!ended.aborted) logError(log, "fanout_fail", error, { to: shortId(peer) });
      diskRoom.noteRefusal(error);
      return false;
    }
  }

  /**
   * Whether the user's own devices are known. Right after a start nobody has asked for them yet. Without them a body would take the session
   * with the whole account, which the peer may have replaced by one with another of the user's devices.
   */
  async #knowsOwnDevices(): Promise<boolean> {
    const { devices } = this.app;
    return devices.ownDevices.length > 0 || (await devices.refreshDevices()) || devices.ownDevices.length > 0;
  }

  /** The keys are fetched here, or the channel would wait for them with everybody's envelopes behind. */
  async #canSeal(peer: string): Promise<boolean> {
    const { log, peerMoves, relayChannel, sealing } = this.app;
    if (peerMoves.rotationFrozen(peer)) {
      log("security", "rot_frozen_send", { peer: shortId(peer) });
      peerMoves.tellFrozen(peer);
      return false;
    }
    const why = await sealing.sealBlocker(peer);
    if (!why || !(relayChannel?.settings.sealedOnly || sealing.mustSeal(peer))) return true;
    log("crypto", "sealed_only_held", { peer: shortId(peer), why });
    return false;
  }

  async #toPeer(peer: string, body: Uint8Array, options: Encryption, emit: Emit): Promise<void> {
    const { devices, log, peerDevices, peerMoves, sessions } = this.app;
    const { ephemeral = false, isWanted, onlyDev } = options;
    await this.#freshenKeys(peer);
    const known = this.#devicesOf(peer);
    const hinted = peerMoves.withRotHint(peer, peerDevices.withDlHint(peer, body, ephemeral), ephemeral);
    const hasOwnKeys = (device: string) =>
      peerDevices.v2PeerWanted(peer) && devices.v2DeviceKeys(peer, device) !== undefined;
    if (reachesEach(known, hasOwnKeys)) {
      const made = await this.#toEach(peer, keysOf(known), hinted, options, emit);
      this.#logEach(peer, known.theirs.length, made, options);
      if (made > 0 || ephemeral || isWanted?.() === false) return;
    }
    const to = shortId(peer);
    if (onlyDev !== undefined) return log("msg", "fanout_only_miss", { to });
    log("msg", "fanout_legacy", { to, ...whySingle(known) });
    await this.#pace.turn();
    const envelope = await sessions.ratchetEncrypt(peer, hinted, encryptionOf(options));
    if (envelope !== undefined) emit(itemOf(peer, envelope, undefined, options), envelope);
  }

  /** Gives how many envelopes it made. A device with which there can't be a session goes without. */
  async #toEach(
    peer: string,
    devices: ReadonlyMap<string, DeviceKeys | undefined>,
    body: Uint8Array,
    options: Encryption,
    emit: Emit,
  ): Promise<number> {
    const { onlyDev } = options;
    const how = encryptionOf(options);
    let made = 0;
    for (const [device, keys] of devices) {
      if (!keys || (onlyDev !== undefined && device !== onlyDev)) continue;
      await this.#pace.turn();
      const envelope = await this.app.sessions.ratchetEncryptToDevice(
        peer,
        device,
        keys.identity,
        keys.signed,
        body,
        how,
      );
      if (envelope === undefined) continue;
      emit(itemOf(peer, envelope, device, options), envelope);
      made++;
    }
    return made;
  }

  #logEach(peer: string, devs: number, made: number, { ephemeral, onlyDev }: SendOptions): void {
    const { log } = this.app;
    const fields = { to: shortId(peer), devs };
    if (made > 0) {
      log("msg", "fanout", {
        ...fields,
        ...(onlyDev !== undefined ? { only: made } : made !== devs && { made }),
        ...(ephemeral && { eph: true }),
      });
    } else if (ephemeral && !this.#heldEphemeral.has(peer)) {
      this.#heldEphemeral.add(peer);
      log("msg", "ephemeral_held", fields);
    }
  }

  #siblings(): Map<string, DeviceKeys | undefined> {
    const { devices } = this.app;
    return new Map(
      devices.siblingDevices().map(({ device_id }) => [device_id, devices.siblingKeys(device_id)]),
    );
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
    const { peerDevices } = this.app;
    const known = this.#devicesOf(peer);
    const wanted = peerDevices.v2PeerWanted(peer);
    if (known.mine < 2 && known.theirs.length < 2 && !wanted) return;
    if (!lacksKeys(known)) {
      if (!wanted || !this.#hasStaleDevice(peer, known) || !this.#staleFetches.take(peer)) return;
    }
    await peerDevices.ensurePeerDeviceBundles(peer);
  }

  /** Whether a peer has a device that says it can have sessions of its own, and whose keys for them aren't known. */
  #hasStaleDevice(peer: string, { theirs }: KnownDevices): boolean {
    const { peerDevices, sealing } = this.app;
    const certified = peerDevices.devicesOf(peer);
    return theirs.some((device) => sealing.hasOwnSessions(peer, device) && !certified?.get(device)?.keys);
  }
}

function encryptionOf({ about, ephemeral, isWanted, terms }: Encryption) {
  return { about, handshake: !ephemeral, isWanted, terms };
}

function keysOf({ theirs, prekeys, ik }: KnownDevices): Map<string, DeviceKeys | undefined> {
  const identity = readBase64(ik);
  return new Map(
    theirs.map((device) => {
      const signed = readBase64(prekeys?.get(device));
      return [device, identity && signed && { identity, signed }];
    }),
  );
}

function itemOf(to: string, envelope: string, dev: string | undefined, options: SendOptions): RelayItem {
  const { type = "seal", wake = "none", ephemeral, ring, ringEnd, cid, pv } = options;
  return {
    to,
    ciphertext: pv === undefined ? envelope : wrapPv(envelope, pv),
    type,
    dev,
    wake,
    ephemeral: ephemeral || undefined,
    ring: ring || undefined,
    ring_end: ringEnd || undefined,
    cid: cid || undefined,
  };
}
