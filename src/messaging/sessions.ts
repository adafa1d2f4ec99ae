import { Family } from "../app/family.ts";
import { Envelope } from "../crypto/envelope.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { orNone } from "../crypto/or-none.ts";
import type { RatchetSession } from "../crypto/session.ts";
import { shortId } from "../platform/log-text.ts";
import { SerialByName } from "../platform/serial.ts";
import { KeptSessions, type SessionChange } from "./kept-sessions.ts";
import { unwrapPv } from "./preview-wrapper.ts";
import { sessionAddress } from "./session-address.ts";
import { type FirstEnvelope, SessionAnswers } from "./session-answers.ts";
import { SessionRepair } from "./session-repair.ts";
import { type PeerDeviceKeys, SessionSetUp } from "./session-set-up.ts";

/** The body of an envelope, or why there is none. */
export type Opened =
  | { body: Uint8Array; why?: undefined }
  | {
      body?: undefined;
      /**
       * "repeat": it was opened before. "no_session": its first message may still be on its way. "later": it can be
       * opened once this account has moved to its new words. "refused": its sender isn't who it says. "failed": any
       * other reason.
       */
      why: "repeat" | "no_session" | "later" | "refused" | "failed";
    };

export interface OpenOptions {
  /** Asked when the envelope's turn has come: a copy of it may have been opened while it waited. */
  wasOpened?: () => boolean;
  /** Rows for the sessions table, written in one transaction with the session's next state. */
  alongside?: (body: Uint8Array) => ReadonlyMap<string, string>;
}

export interface EncryptOptions {
  /** Without it no session is begun, so what is sent is never the first message of one. */
  handshake?: boolean;
}

/** A session to write with, and the one that it takes the place of. */
interface Chosen {
  readonly live?: RatchetSession | undefined;
  readonly previous?: RatchetSession | undefined;
}

/** The ratchets, one for each device of each peer, and an older one with the account as a whole. */
export class Sessions extends Family {
  /** When the session of an address was made, if that was in this run. */
  readonly sessionMadeAt = new Map<string, number>();
  readonly #queues = new SerialByName();
  readonly #kept = new KeptSessions(this.app.messageStore);
  readonly #setUp = new SessionSetUp(this.app);
  readonly #answers = new SessionAnswers(this.app);
  readonly #repair = new SessionRepair(this.app);

  joined(): void {
    this.#repair.startAnew();
  }

  /** By address, as far as they were used in this run. */
  get liveSessions(): ReadonlyMap<string, RatchetSession> {
    return this.#kept.live;
  }

  /** Addresses of devices that couldn't show that they are their account's. */
  get untrustedSetup(): Set<string> {
    return this.#answers.untrustedSetup;
  }

  /** When a certified session with a device was given up, by address. For a day the device gets none. */
  get v2FallbackAt(): ReadonlyMap<string, number> {
    return this.#repair.v2FallbackAt;
  }

  /** One action after the other for the same address, so that no two read and write the same session. */
  withRatchet<T>(address: string, action: () => T | Promise<T>): Promise<T> {
    return this.#queues.run(address, action);
  }

  /** Over the account-level session; nothing when there can't be one now. */
  ratchetEncrypt(peer: string, body: Uint8Array, options?: EncryptOptions): Promise<string | undefined> {
    return this.withRatchet(peer, () => this.ratchetEncryptLocked(peer, body, options));
  }

  /** For whoever already stands in the queue of the address. */
  async ratchetEncryptLocked(
    peer: string,
    body: Uint8Array,
    { handshake = true }: EncryptOptions = {},
  ): Promise<string | undefined> {
    if (!this.app.identity) return undefined;
    const live = await this.#kept.session(peer);
    if (!handshake) return this.#encryptUnder({ peer }, begun(live), body);
    const better = live && (await this.#setUp.upgradeAccount(peer, live));
    if (better) return this.#encryptUnder({ peer }, { live: better, previous: live }, body);
    const session = live ?? (await this.#setUp.initiateAccountSession(peer));
    return this.#encryptUnder({ peer }, { live: session }, body);
  }

  /** `identity` is the peer's identity key, `signed` the device's signed prekey. */
  ratchetEncryptToDevice(
    peer: string,
    device: string,
    identity: Uint8Array,
    signed: Uint8Array,
    body: Uint8Array,
    options?: EncryptOptions & { rekey?: boolean },
  ): Promise<string | undefined> {
    return this.withRatchet(sessionAddress(peer, device), () =>
      this.ratchetEncryptToDeviceLocked(peer, device, identity, signed, body, options),
    );
  }

  async ratchetEncryptToDeviceLocked(
    peer: string,
    device: string,
    identity: Uint8Array,
    signed: Uint8Array,
    body: Uint8Array,
    { handshake = true, rekey = false }: EncryptOptions & { rekey?: boolean } = {},
  ): Promise<string | undefined> {
    if (!this.app.identity) return undefined;
    const address = sessionAddress(peer, device);
    const change = handshake
      ? await this.#deviceSession(address, { peer, device, identity, signed })
      : begun(await this.#kept.session(address));
    if (rekey) change.live?.markRekey();
    return this.#encryptUnder({ peer, device }, change, body);
  }

  /** The best session that there can be with a device now. */
  async #deviceSession(address: string, keys: PeerDeviceKeys): Promise<Chosen> {
    const { log } = this.app;
    const { peer, device } = keys;
    const live = await this.#kept.session(address);
    if (live?.x3dhVersion === 2) return { live };
    const certified = await this.#setUp.initiateV2(peer, device);
    if (certified) {
      const upgrade = live !== undefined || this.#kept.previous.has(address);
      log("crypto", "x3v2_out", { peer: shortId(peer), upgrade });
      return this.#adopt(address, certified, live);
    }
    if (!live) return this.#adopt(address, await this.#setUp.initiateDevice(keys), undefined);
    const better = await this.#setUp.upgradeDevice(address, keys, live);
    return better ? this.#adopt(address, better, live) : { live };
  }

  #adopt(address: string, live: RatchetSession | undefined, previous: RatchetSession | undefined): Chosen {
    if (live) this.sessionMadeAt.set(address, this.app.clock.now());
    return previous ? { live, previous } : { live };
  }

  async #encryptUnder(
    { peer, device }: { peer: string; device?: string },
    { live, previous }: Chosen,
    body: Uint8Array,
  ): Promise<string | undefined> {
    if (!live) return undefined;
    const { devices, outgoing } = this.app;
    const sdev = device === undefined ? undefined : devices.deviceId;
    const envelope = live.encrypt(await outgoing.stampEnvelope(body, peer), { sdev });
    await this.#kept.keep(sessionAddress(peer, device), previous ? { live, previous } : { live });
    return envelope;
  }

  /** Fails only when the session's next state couldn't be kept: then the envelope has to come again. */
  async ratchetDecrypt(peer: string, text: string, options: OpenOptions = {}): Promise<Opened> {
    const read = readEnvelope(text);
    if (!read) return { why: "failed" };
    const address = sessionAddress(peer, read.device);
    const arrival = { ...read, peer, address, alongside: options.alongside };
    return this.withRatchet(address, () => {
      const { identity } = this.app;
      if (!identity) return { why: "later" };
      if (options.wasOpened?.()) return { why: "repeat" };
      return read.first ? this.#answer(identity, arrival) : this.#read(arrival);
    });
  }

  /** The first envelope of a session that the peer began. */
  async #answer(identity: VelmuraIdentity, arrival: Arrival): Promise<Opened> {
    const { address, envelope } = arrival;
    const live = await this.#kept.session(address);
    const previous = live && (await this.#kept.prevSession(address));
    const ek = envelope.prekeyEk;
    if (ek && (live?.originEk === ek || previous?.originEk === ek)) return { why: "repeat" };
    const answer = await this.#answers.answer(identity, arrival);
    if (answer.why) return answer;
    const { plaintext, session } = answer;
    if (this.#answers.keepsMine(arrival, live, plaintext)) {
      return this.#keepOpened(arrival, plaintext, { previous: session });
    }
    this.sessionMadeAt.set(address, this.app.clock.now());
    return this.#keepOpened(arrival, plaintext, { live: session, ...(live && { previous: live }) });
  }

  async #read(arrival: Arrival): Promise<Opened> {
    const { peer, device, address, envelope } = arrival;
    const from = { from: shortId(peer) };
    const live = await this.#kept.session(address);
    if (!live) {
      if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "no_session" });
      return { why: "no_session" };
    }
    const body = orNone(() => live.decrypt(envelope));
    if (body) {
      // The peer has what this side sent last, so nothing of the session before can still come.
      const over = this.#kept.previous.has(address) ? { previous: null } : {};
      return this.#keepOpened(arrival, body, { live, ...over });
    }
    const previous = await this.#kept.prevSession(address);
    const late = previous && orNone(() => previous.decrypt(envelope));
    if (late) {
      this.app.log("crypto", "prev_session_opened", from);
      return this.#keepOpened(arrival, late, { previous });
    }
    if ([live, previous].some((session) => session && orNone(() => session.hasOpened(envelope)))) {
      return { why: "repeat" };
    }
    if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "desync" });
    return { why: "failed" };
  }

  async #keepOpened(
    { address, alongside }: Arrival,
    body: Uint8Array,
    change: SessionChange,
  ): Promise<Opened> {
    await this.#kept.keep(address, change, alongside?.(body));
    this.#repair.opened(address, { inUse: Boolean(change.live) });
    return { body };
  }

  /** Takes a session out of use; it still opens what is on its way. Only for whoever stands in the address's queue. */
  async retire(address: string): Promise<RatchetSession | undefined> {
    const live = await this.#kept.session(address);
    if (live) await this.#kept.keep(address, { live: null, previous: live });
    return live;
  }

  /** Leaves nothing of an address; gives whether there was a session in use. */
  forget(address: string): Promise<boolean> {
    return this.withRatchet(address, async () => {
      const used = this.#kept.live.has(address);
      this.#repair.forget(address);
      await this.#kept.keep(address, { live: null, previous: null });
      return used;
    });
  }

  /** For an envelope that was "failed": its device is asked to begin anew, and more than that when it goes on. */
  envelopeFailed(peer: string, envelope: string, relayAt: number | undefined): Promise<void> {
    return this.#repair.failed(peer, envelope, relayAt);
  }

  maybeRekey(peer: string, device: string): Promise<void> {
    return this.#repair.maybeRekey(peer, device);
  }

  reinitDevice(peer: string, device: string): Promise<void> {
    return this.#repair.reinitDevice(peer, device);
  }

  /** Whether all sessions with the peer that were used in this run are post-quantum; nothing when there was none. */
  postQuantumWith(peer: string | undefined): boolean | undefined {
    if (peer === undefined) return undefined;
    const theirs = [...this.liveSessions].filter(
      ([address]) => address === peer || address.startsWith(`${peer}|`),
    );
    return theirs.length > 0 ? theirs.every(([, session]) => session.postQuantum) : undefined;
  }
}

/** An envelope whose turn has come. */
interface Arrival extends FirstEnvelope {
  readonly alongside: OpenOptions["alongside"];
}

/** A session that the peer knows of by now, since it has sent its first message. */
function begun(live: RatchetSession | undefined): Chosen {
  return live?.pending ? {} : { live };
}

/** Nothing for a text that is none. */
function readEnvelope(text: string) {
  return orNone(() => {
    const envelope = Envelope.read(unwrapPv(text));
    return { envelope, first: envelope.type === "pkm", device: envelope.sdev };
  });
}
