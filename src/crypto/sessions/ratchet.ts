import { JsonObject } from "#core/json-object.ts";
import { fromBase64, toBase64 } from "../primitives/encoding.ts";
import { mlKem768 } from "../primitives/post-quantum.ts";
import {
  concatBytes,
  hkdf,
  hmacSha256,
  type KeyPair,
  randomBytes,
  x25519Pair,
  x25519Shared,
} from "../primitives/primitives.ts";
import { MessageCipher, type RatchetHeader, type RatchetMessage } from "./ratchet-message.ts";

const maxGap = 1_000;
/** To follow a chain so far takes a second. */
const longestLeap = 100_000;
const maxSkipped = 2_000;
const messageStep = new Uint8Array([1]);
const chainStep = new Uint8Array([2]);

/**
 * All that a ratchet knows, in the form in which it is stored: keys are base64. It is never changed in place,
 * so a message that doesn't open leaves no trace.
 */
export interface RatchetState {
  readonly dhs_priv: string;
  readonly dhs_pub: string;
  /** The peer's ratchet key. */
  readonly dhr: string | null;
  /** The root key, and those of the sending and the receiving chain. */
  readonly rk: string;
  readonly cks: string | null;
  readonly ckr: string | null;
  /** The next numbers to send and to receive, and the length of the previous sending chain. */
  readonly ns: number;
  readonly nr: number;
  readonly pn: number;
  /** Keys of messages that were overtaken, oldest first. */
  readonly skipped: readonly SkippedKey[];
  /** When it is there, an ML-KEM-768 secret enters each turn beside the X25519 one. */
  readonly pq?: 768 | undefined;
  readonly pqs_pub?: string | undefined;
  readonly pqs_sec?: string | undefined;
  /** The peer's ML-KEM key, and what was encapsulated to it. */
  readonly pqr?: string | undefined;
  readonly pqct?: string | undefined;
}

interface SkippedKey {
  readonly k: string;
  readonly mk: string;
}

/** Gives each message of a session a key of its own, and forgets the keys behind it. */
export class DoubleRatchet {
  readonly #sending = new MessageCipher();
  readonly #receiving = new MessageCipher();

  private constructor(private state: RatchetState) {}

  /** For the side that starts, which can write at once. */
  static initSender(sharedKey: Uint8Array, theirKey: Uint8Array, { pq }: { pq: boolean }): DoubleRatchet {
    const own = x25519Pair();
    const [rk, cks] = nextRoot(pq, sharedKey, x25519Shared(own.secret, theirKey));
    const state = { ...fresh(pq, own, rk), dhr: toBase64(theirKey), cks: toBase64(cks) };
    return new DoubleRatchet(pq ? { ...state, ...newKemPair() } : state);
  }

  /** For the side that answers, with the prekey that the other one used. It can write once it has read. */
  static initReceiver(sharedKey: Uint8Array, own: KeyPair, { pq }: { pq: boolean }): DoubleRatchet {
    return new DoubleRatchet(fresh(pq, own, sharedKey));
  }

  static fromJson(value: unknown): DoubleRatchet {
    const json = new JsonObject(value);
    const pq = json.integerOrNone("pq");
    if (pq !== undefined && pq !== 768) {
      throw new Error(`pq_unavailable: stored session needs ML-KEM-${pq}`);
    }
    return new DoubleRatchet({
      dhs_priv: json.base64("dhs_priv"),
      dhs_pub: json.base64("dhs_pub"),
      dhr: json.base64OrNone("dhr") ?? null,
      rk: json.base64("rk"),
      cks: json.base64OrNone("cks") ?? null,
      ckr: json.base64OrNone("ckr") ?? null,
      ns: json.integer("ns"),
      nr: json.integer("nr"),
      pn: json.integer("pn"),
      skipped: json.list("skipped").map((entry) => ({ k: entry.text("k"), mk: entry.base64("mk") })),
      pq,
      pqs_pub: json.base64OrNone("pqs_pub"),
      pqs_sec: json.base64OrNone("pqs_sec"),
      pqr: json.base64OrNone("pqr"),
      pqct: json.base64OrNone("pqct"),
    });
  }

  toJson(): RatchetState {
    return this.state;
  }

  get postQuantum(): boolean {
    return this.state.pq !== undefined;
  }

  /** Whether the peer has written yet. */
  get hasHeard(): boolean {
    return this.state.ckr !== null;
  }

  encrypt(plain: Uint8Array): RatchetMessage {
    const { cks, dhs_pub: dh, pn, ns: n, pqs_pub: pqk, pqct } = this.state;
    if (cks === null) throw new Error("no sending chain yet");
    const [key, next] = nextKey(fromBase64(cks));
    const message = this.#sending.seal(key, { dh, pn, n, pqk, pqct }, plain);
    this.state = { ...this.state, cks: toBase64(next), ns: n + 1 };
    return message;
  }

  /** If the message is of this session, more are missing before it than `decrypt` passes without `leaps`. */
  isFarAhead({ h }: RatchetMessage): boolean {
    const { dhr, nr } = this.state;
    const gaps = h.dh === dhr ? [h.n - nr] : [h.pn - nr, h.n];
    return Math.max(...gaps) > maxGap;
  }

  decrypt(message: RatchetMessage, { leaps = false } = {}): Uint8Array {
    const { h } = message;
    const name = nameOf(h.dh, h.n);
    const late = this.state.skipped.find(({ k }) => k === name);
    if (late) {
      const plain = this.#receiving.open(fromBase64(late.mk), message);
      this.state = { ...this.state, skipped: this.state.skipped.filter((entry) => entry !== late) };
      return plain;
    }

    const longest = leaps ? longestLeap : maxGap;
    const chain = h.dh === this.state.dhr ? this.state : turn(skip(this.state, h.pn, longest), h);
    const reached = skip(chain, h.n, longest);
    if (reached.ckr === null) throw new Error("no receiving chain yet");
    const [key, next] = nextKey(fromBase64(reached.ckr));
    const plain = this.#receiving.open(key, message);
    this.state = { ...reached, ckr: toBase64(next), nr: reached.nr + 1 };
    return plain;
  }
}

function fresh(pq: boolean, own: KeyPair, rootKey: Uint8Array): RatchetState {
  return {
    dhs_priv: toBase64(own.secret),
    dhs_pub: toBase64(own.pub),
    dhr: null,
    rk: toBase64(rootKey),
    cks: null,
    ckr: null,
    ns: 0,
    nr: 0,
    pn: 0,
    skipped: [],
    ...(pq && { pq: 768 }),
  };
}

/** Stores the keys of the messages before `until` that haven't arrived yet. */
function skip(state: RatchetState, until: number, longest: number): RatchetState {
  if (state.ckr === null || state.nr >= until) return state;
  if (state.nr + longest < until) throw new Error("too many skipped messages");
  const passed: SkippedKey[] = [];
  let chain = fromBase64(state.ckr);
  for (let n = state.nr; n < until; n++) {
    const [key, next] = nextKey(chain);
    if (until - n <= maxGap) passed.push({ k: nameOf(state.dhr, n), mk: toBase64(key) });
    chain = next;
  }
  const skipped = [...state.skipped, ...passed].slice(-maxSkipped);
  return { ...state, ckr: toBase64(chain), nr: until, skipped };
}

/** A ratchet step: the peer has a new ratchet key, so both chains start anew from it. */
function turn(state: RatchetState, h: RatchetHeader): RatchetState {
  const pq = state.pq !== undefined;
  const kem = pq ? turnKem(state, h) : undefined;
  const theirs = fromBase64(h.dh);
  const received = x25519Shared(fromBase64(state.dhs_priv), theirs);
  const [between, ckr] = nextRoot(pq, fromBase64(state.rk), received, kem?.received);
  const own = x25519Pair();
  const [rk, cks] = nextRoot(pq, between, x25519Shared(own.secret, theirs), kem?.sent);
  return {
    ...fresh(pq, own, rk),
    dhr: h.dh,
    cks: toBase64(cks),
    ckr: toBase64(ckr),
    pn: state.ns,
    skipped: state.skipped,
    ...kem?.state,
  };
}

/** Opens what the peer encapsulated to this side, and encapsulates to the key that it offers. */
function turnKem(state: RatchetState, { pqk, pqct }: RatchetHeader) {
  const offered = fromBase64(pqk ?? "");
  if (offered.length !== mlKem768.params.ekBytes) throw new Error("pq_downgrade: header without a KEM key");
  const received = receivedSecret(state, pqct);
  const { ct, ss: sent } = mlKem768.encaps(offered);
  return { received, sent, state: { ...newKemPair(), pqr: pqk, pqct: toBase64(ct) } };
}

/** Decapsulates the peer's ciphertext. The first message of a session has none, since we had offered no key yet. */
function receivedSecret({ pqs_sec, pqr }: RatchetState, pqct: string | undefined): Uint8Array | undefined {
  if (pqct === undefined) {
    if (pqr !== undefined) throw new Error("pq_downgrade: ratchet step without a ciphertext");
    return undefined;
  }
  const ciphertext = fromBase64(pqct);
  if (ciphertext.length !== mlKem768.params.ctBytes) throw new Error(`pq_ct_size: ${ciphertext.length}`);
  if (pqs_sec === undefined) throw new Error("pq_downgrade: ciphertext without a key");
  return mlKem768.decaps(ciphertext, fromBase64(pqs_sec));
}

function newKemPair() {
  const seed = randomBytes(64);
  const { ek, dk } = mlKem768.keygenFromSeed(seed);
  seed.fill(0);
  return { pqs_pub: toBase64(ek), pqs_sec: toBase64(dk) };
}

/** The next root key, and the first key of the chain that starts from it. */
function nextRoot(pq: boolean, root: Uint8Array, dh: Uint8Array, kem?: Uint8Array) {
  const label = pq ? "velmura/ratchet/rk/v2" : "velmura/ratchet/rk/v1";
  const keys = hkdf(kem ? concatBytes(dh, kem) : dh, label, 64, root);
  return [keys.subarray(0, 32), keys.subarray(32)] as const;
}

/** The key of one message, and the next chain key. */
function nextKey(chain: Uint8Array) {
  return [hmacSha256(chain, messageStep), hmacSha256(chain, chainStep)] as const;
}

function nameOf(dh: string | null, n: number): string {
  return `${dh}|${n}`;
}
