import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import { Envelope } from "../crypto/envelope.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { orNone } from "../crypto/or-none.ts";
import type { RatchetSession } from "../crypto/session.ts";
import { shortId } from "../platform/log-text.ts";
import { SerialByName } from "../platform/serial.ts";
import { KeptSessions, type SessionChange } from "./kept-sessions.ts";
import { unwrapPv } from "./preview-wrapper.ts";
import { SessionSetUp } from "./session-set-up.ts";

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

/** Under which a session is kept: a peer's account as a whole, or one device of it. */
export function sessionAddress(peer: string, device?: string): string {
  return device === undefined ? peer : `${peer}|${device}`;
}

/** The ratchets, one for each device of each peer, and an older one with the account as a whole. */
export class Sessions extends Family {
  /** When the session of an address was made, if that was in this run. */
  readonly sessionMadeAt = new Map<string, number>();
  /** How often a device was asked to begin anew since it last sent something that opened. */
  readonly rekeyTries = new Map<string, number>();
  readonly #queues = new SerialByName();
  readonly #kept = new KeptSessions(this.app.messageStore);
  readonly #setUp = new SessionSetUp(this.app);

  /** By address, as far as they were used in this run. */
  get liveSessions(): ReadonlyMap<string, RatchetSession> {
    return this.#kept.live;
  }

  /** One action after the other for the same address, so that no two read and write the same session. */
  withRatchet<T>(address: string, action: () => T | Promise<T>): Promise<T> {
    return this.#queues.run(address, action);
  }

  /**
   * Over the account-level session; nothing when there can't be one now. Without `handshake` none is begun for it, so
   * what is sent is never the first message of one.
   */
  ratchetEncrypt(
    peer: string,
    body: Uint8Array,
    options: { handshake?: boolean } = {},
  ): Promise<string | undefined> {
    return this.withRatchet(peer, () => this.ratchetEncryptLocked(peer, body, options));
  }

  /** For whoever already stands in the queue of the address. */
  async ratchetEncryptLocked(
    peer: string,
    body: Uint8Array,
    { handshake = true }: { handshake?: boolean } = {},
  ): Promise<string | undefined> {
    if (!this.app.identity) return undefined;
    const known = await this.#kept.session(peer);
    if (!handshake && (!known || known.pending)) return undefined;
    const better = known && handshake && (await this.#upgraded(peer, known));
    const session = better || known || (await this.#setUp.initiateAccountSession(peer));
    if (!session) return undefined;
    const envelope = session.encrypt(body);
    await this.#kept.keep(peer, better ? { live: better, previous: known } : { live: session });
    return envelope;
  }

  async #upgraded(peer: string, live: RatchetSession): Promise<RatchetSession | undefined> {
    if (!(await this.#setUp.pqUpgradeDue(peer, peer, live))) return undefined;
    const session = await this.#setUp.initiateAccountSession(peer, { upgrade: true });
    if (!session?.postQuantum) return undefined;
    this.app.log("crypto", "pq_upgraded", { peer: shortId(peer) });
    return session;
  }

  async ratchetEncryptToDevice(
    _peer: string,
    _device: string,
    _ik: Uint8Array,
    _spk: Uint8Array,
    _body: Uint8Array,
    _options?: { handshake?: boolean; rekey?: boolean },
  ): Promise<string | undefined> {
    unbuilt();
  }
  /** For whoever already stands in the queue of the address. */
  async ratchetEncryptToDeviceLocked(
    _peer: string,
    _device: string,
    _ik: Uint8Array,
    _spk: Uint8Array,
    _body: Uint8Array,
    _options?: { handshake?: boolean; rekey?: boolean },
  ): Promise<string | undefined> {
    unbuilt();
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
    const { peer, device, address, envelope } = arrival;
    const live = await this.#kept.session(address);
    const previous = live && (await this.#kept.prevSession(address));
    const ek = envelope.prekeyEk;
    if (ek && (live?.originEk === ek || previous?.originEk === ek)) return { why: "repeat" };
    const answer = await this.#setUp.respond(identity, peer, envelope);
    if (answer.why) return answer;
    const { plaintext, session } = answer;
    if (this.#setUp.keepsMine({ peer, device, live }, envelope, plaintext)) {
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
    if (change.live) this.rekeyTries.delete(address);
    return { body };
  }

  async maybeRekey(_peer: string, _device: string): Promise<void> {
    unbuilt();
  }
  async reinitDevice(_peer: string, _device: string): Promise<void> {
    unbuilt();
  }
  postQuantumWith(_peer: string | undefined): boolean | undefined {
    unbuilt();
  }
}

/** An envelope whose turn has come. */
interface Arrival {
  readonly peer: string;
  readonly device: string | undefined;
  readonly address: string;
  readonly envelope: Envelope;
  readonly alongside: OpenOptions["alongside"];
}

/** Nothing for a text that is none. */
function readEnvelope(text: string) {
  return orNone(() => {
    const envelope = Envelope.read(unwrapPv(text));
    return { envelope, first: envelope.type === "pkm", device: envelope.sdev };
  });
}
