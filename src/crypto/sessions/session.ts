import { asInteger, asText } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { Envelope } from "./envelope.ts";
import { DoubleRatchet, type RatchetState } from "./ratchet.ts";

/** What the peer needs to make the same session: it travels with the first message. Keys are base64. */
export interface PendingPrekey {
  readonly ik: string;
  readonly ek: string;
  readonly spk: number;
  readonly otk: number | null;
  /** The signed prekey that was used is the device's, not the account's. */
  readonly dspk: boolean;
  readonly pqct?: string | undefined;
  /** This device's certificate, and the hash of the peer's one. */
  readonly v2?: { readonly dc: object; readonly rch: string } | undefined;
}

/** When and how this side started a session. */
interface SessionStart {
  readonly at: number;
  readonly ek?: string | undefined;
  readonly pq: boolean;
  /** The session was started to replace a broken one. */
  readonly rk: boolean;
}

/** The stored form of a session. It is saved after every message, so building it has to be cheap. */
export interface SessionJson {
  readonly ratchet: RatchetState;
  readonly pending: PendingPrekey | null;
  readonly origin_ek: string | null;
  readonly x3dh?: 2 | undefined;
  readonly made_at?: number | undefined;
  readonly made_pq?: true | undefined;
  readonly made_rk?: true | undefined;
  readonly made_ek?: string | undefined;
}

/** The encrypted session between this device and one device of a peer. */
export class RatchetSession {
  private constructor(
    readonly x3dhVersion: 1 | 2,
    private readonly ratchet: DoubleRatchet,
    /** On the side that answered: the ephemeral key with which the peer started the session. */
    readonly originEk: string | undefined,
    /** Set on the side that started. */
    public made: SessionStart | undefined,
    /** There until the first message is written. */
    public pending: PendingPrekey | undefined,
  ) {}

  static started(version: 1 | 2, ratchet: DoubleRatchet, pending: PendingPrekey, now: number) {
    const made = { at: now, ek: pending.ek, pq: pending.pqct !== undefined, rk: false };
    return new RatchetSession(version, ratchet, undefined, made, pending);
  }

  static answered(version: 1 | 2, ratchet: DoubleRatchet, originEk: string) {
    return new RatchetSession(version, ratchet, originEk, undefined, undefined);
  }

  static fromJson(value: unknown): RatchetSession {
    const json = new JsonObject(value);
    return new RatchetSession(
      json.get("x3dh") === 2 ? 2 : 1,
      DoubleRatchet.fromJson(json.get("ratchet")),
      json.textOrNone("origin_ek"),
      readStart(json),
      json.get("pending") ? readPending(json.object("pending")) : undefined,
    );
  }

  toJson(): SessionJson {
    const { x3dhVersion, ratchet, originEk, made, pending } = this;
    return {
      ratchet: ratchet.toJson(),
      pending: pending ?? null,
      origin_ek: originEk ?? null,
      x3dh: x3dhVersion === 2 ? 2 : undefined,
      made_at: made?.at,
      made_pq: made?.pq || undefined,
      made_rk: made?.rk || undefined,
      made_ek: made?.ek,
    };
  }

  /** Each step of the peer's chain brings a fresh ML-KEM secret. */
  get postQuantum(): boolean {
    return this.ratchet.postQuantum;
  }

  /** This side started it, and nothing came back yet. */
  get unanswered(): boolean {
    return this.made !== undefined && !this.ratchet.hasHeard;
  }

  /** Tells one session from another: the key with which it was started. */
  get start(): string | undefined {
    return this.originEk ?? this.made?.ek;
  }

  markRekey(): void {
    if (this.made && this.unanswered) this.made = { ...this.made, rk: true };
  }

  encrypt(plain: Uint8Array, { sdev }: { sdev?: string | undefined } = {}): string {
    const msg = this.ratchet.encrypt(plain);
    const envelope = Envelope.write({ ...opening(this.pending), sdev, msg });
    this.pending = undefined;
    return envelope;
  }

  /** So many messages before this one never came that `decrypt` follows only with `leaps`. */
  isFarAhead(envelope: Envelope): boolean {
    return this.ratchet.isFarAhead(envelope.message);
  }

  /** Fails on whatever isn't for this session, and then leaves it as it was. */
  decrypt(envelope: Envelope, how?: { leaps: boolean }): Uint8Array {
    return this.ratchet.decrypt(envelope.message, how);
  }
}

/** The envelope's leading fields. The first envelope of a session carries the keys for setting it up. */
function opening(pending: PendingPrekey | undefined): object {
  if (!pending) return { t: "msg" };
  const { ik, ek, spk, otk, dspk, pqct, v2 } = pending;
  if (v2) return { t: "pkm", v: 2, ik, ek, ...v2, pqct };
  return { t: "pkm", ik, ek, spk, otk, dspk: dspk || undefined, pqct };
}

function readStart(json: JsonObject): SessionStart | undefined {
  const at = asInteger(json.get("made_at"));
  if (at === undefined) return undefined;
  return {
    at,
    ek: asText(json.get("made_ek")) || undefined,
    pq: json.get("made_pq") === true,
    rk: json.get("made_rk") === true,
  };
}

function readPending(json: JsonObject): PendingPrekey {
  const v2 = json.get("v2") ? json.object("v2") : undefined;
  return {
    ik: json.base64("ik"),
    ek: json.base64("ek"),
    spk: json.integer("spk"),
    otk: json.integerOrNone("otk") ?? null,
    dspk: json.get("dspk") === true,
    pqct: json.base64OrNone("pqct"),
    v2: v2 && { dc: v2.object("dc").fields, rch: v2.text("rch") },
  };
}
