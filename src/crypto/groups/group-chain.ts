import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { day } from "#core/durations.ts";
import { asInteger, asObjects, asText, asTexts } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { fromBase64, readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { hmacSha256 } from "../primitives/primitives.ts";

const keySize = 32;
const tagSize = 8;
/** How far beyond the last opened message a chain looks ahead. */
const windowSize = 64;
const mostSkipped = 512;
/** A sender starts a new chain after this many messages. */
const longestChain = 2_000;
const oldestChain = 7 * day;
/** Members keep no more of one sender. */
const mostEarlier = 15;

/** The own chain of one group: what this device writes there is sealed with its keys, one after the other. */
export interface GroupChainOut {
  readonly gid: string;
  readonly kid: string;
  /** What members are handed. */
  readonly ck0: Uint8Array;
  ck: Uint8Array;
  /** Index of the next message. */
  n: number;
  /** Ed25519, for this chain only. */
  readonly sk: Uint8Array;
  readonly spk: Uint8Array;
  readonly roster: string;
  readonly at: number;
  /** Accounts that have it. */
  readonly to: Set<string>;
  /** The chains that this one has replaced for the same members, for whoever has missed one. */
  readonly earlier: readonly EndedChain[];
}

/** A chain with which nothing more is written. */
export type EndedChain = Pick<GroupChainOut, "kid" | "ck0" | "spk" | "at">;

export function isWorn({ at, n }: GroupChainOut, now: number): boolean {
  return n >= longestChain || isOld({ at }, now);
}

/** The chain itself with those before it, as far as they aren't old. */
export function endedWith(chain: GroupChainOut, now: number): EndedChain[] {
  return [...chain.earlier, chain].filter((ended) => !isOld(ended, now)).slice(-mostEarlier);
}

/** Whether a chain is so old that its sender writes with another one by now, or not at all. */
export function isOld({ at }: Pick<GroupChainOut, "at">, now: number): boolean {
  return now - at > oldestChain;
}

/** What a member is handed: the chain from its start. */
export function distributionOf({ ck0, kid, spk }: Omit<EndedChain, "at">, dev: string | undefined) {
  return { kid, ck: toBase64(ck0), spk: toBase64(spk), dev };
}

export function chainOutToJson({ gid, kid, ck0, ck, n, sk, spk, roster, at, to, earlier }: GroupChainOut) {
  return {
    gid,
    kid,
    ck0: toBase64(ck0),
    ck: toBase64(ck),
    n,
    sk: toBase64(sk),
    spk: toBase64(spk),
    roster,
    at,
    to: [...to],
    earlier: earlier.map((ended) => ({ ...distributionOf(ended, undefined), at: ended.at })),
  };
}

export function chainOutFromJson(value: unknown): GroupChainOut {
  const json = new JsonObject(value);
  const key = (name: string) => fromBase64(json.text(name));
  return {
    gid: json.text("gid"),
    kid: json.text("kid"),
    ck0: key("ck0"),
    ck: key("ck"),
    n: json.integer("n"),
    sk: key("sk"),
    spk: key("spk"),
    roster: json.text("roster"),
    at: json.integer("at"),
    to: new Set(asTexts(json.get("to"))),
    earlier: asObjects(json.get("earlier")).map(endedFromJson),
  };
}

function endedFromJson(value: unknown): EndedChain {
  const json = new JsonObject(value);
  const key = (name: string) => fromBase64(json.text(name));
  return { kid: json.text("kid"), ck0: key("ck"), spk: key("spk"), at: json.integer("at") };
}

interface ChainIn {
  readonly gid: string;
  readonly from: string;
  /** The sender's device, when it named itself. */
  readonly dev?: string | undefined;
  readonly kid: string;
  /** Finds the chain's messages. The key that it is made from would open all of them again, so that isn't kept. */
  readonly tk: Uint8Array;
  readonly spk: Uint8Array;
  /** When it was handed over; 0 where that wasn't noted. */
  readonly at: number;
}

/** The chain of another member's device. */
export class GroupChainIn implements ChainIn {
  readonly gid: string;
  readonly from: string;
  readonly dev: string | undefined;
  readonly kid: string;
  readonly tk: Uint8Array;
  readonly spk: Uint8Array;
  readonly at: number;
  /** The highest index that `seek` has found, which may lie beyond the look-ahead window. */
  #sought = -1;
  /** Cached, since in a large group each unknown message is tried against many chains. */
  #allTags: BigUint64Array | undefined;

  private constructor(
    chain: ChainIn,
    private ck: Uint8Array,
    private next = 0,
    private readonly skipped = new Map<number, Uint8Array>(),
  ) {
    this.gid = chain.gid;
    this.from = chain.from;
    this.dev = chain.dev;
    this.kid = chain.kid;
    this.tk = chain.tk;
    this.spk = chain.spk;
    this.at = chain.at;
  }

  static fromDistribution(gid: string, from: string, gsk: unknown, at = 0): GroupChainIn {
    const { kid, ck, spk, dev } = new JsonObject(gsk).fields;
    const ck0 = readBase64(ck);
    const signing = readBase64(spk);
    if (typeof kid !== "string" || ck0?.length !== keySize || signing?.length !== keySize) {
      throw new Error("gsk");
    }
    const tk = tagKey(ck0);
    return new GroupChainIn({ gid, from, dev: asText(dev) || undefined, kid, tk, spk: signing, at }, ck0);
  }

  static fromJson(value: unknown): GroupChainIn {
    const json = new JsonObject(value);
    const key = (name: string) => fromBase64(json.text(name));
    const skipped = Object.entries(json.get("sk") ?? {});
    return new GroupChainIn(
      {
        gid: json.text("gid"),
        from: json.text("from"),
        dev: json.textOrNone("dev"),
        kid: json.text("kid"),
        tk: key("tk"),
        spk: key("spk"),
        at: asInteger(json.get("at")) ?? 0,
      },
      key("ck"),
      json.integer("next"),
      new Map(skipped.map(([index, messageKey]) => [Number(index), fromBase64(messageKey)])),
    );
  }

  toJson() {
    const { at, gid, from, dev, kid, tk, spk, ck, next, skipped } = this;
    return {
      gid,
      from,
      ...(dev !== undefined && { dev }),
      kid,
      tk: toBase64(tk),
      spk: toBase64(spk),
      at,
      ck: toBase64(ck),
      next,
      sk: Object.fromEntries([...skipped].map(([index, messageKey]) => [index, toBase64(messageKey)])),
    };
  }

  /** The indexes that can still be opened. */
  expected(): number[] {
    const ahead = Array.from({ length: windowSize }, (_, step) => this.next + step);
    return [...this.skipped.keys(), ...ahead];
  }

  /**
   * Finds the index of any message of the chain: one that was opened before, or one beyond the look-ahead window. Gaps
   * are usual, since a device that is offline misses every sign of typing. Only `consume` advances the chain.
   */
  seek(tag: Uint8Array): number | undefined {
    this.#allTags ??= BigUint64Array.from({ length: longestChain }, (_, index) =>
      numberOf(ctag(this.tk, index)),
    );
    const index = this.#allTags.indexOf(numberOf(tag));
    this.#sought = Math.max(this.#sought, index);
    return index < 0 ? undefined : index;
  }

  /** Whether the key for this index is gone: a message was opened with it, or too many were skipped to keep all. */
  isSpent(index: number): boolean {
    return index < this.next && !this.skipped.has(index);
  }

  copy(): GroupChainIn {
    return new GroupChainIn(this, this.ck, this.next, new Map(this.skipped));
  }

  keyFor(index: number): Uint8Array | undefined {
    const kept = this.skipped.get(index);
    if (kept) return kept;
    if (index < this.next) return undefined;
    if (index >= this.next + windowSize && index > this.#sought) return undefined;
    let { ck } = this;
    for (let at = this.next; at < index; at++) ck = nextChain(ck);
    return messageKey(ck);
  }

  /** Notes that a message was opened. The keys of those before it are kept for when they come. */
  consume(index: number): void {
    if (this.skipped.delete(index) || index < this.next) return;
    for (; this.next < index; this.next++) {
      this.skipped.set(this.next, messageKey(this.ck));
      this.ck = nextChain(this.ck);
    }
    this.ck = nextChain(this.ck);
    this.next++;
    if (this.skipped.size <= mostSkipped) return;
    const oldest = [...this.skipped.keys()].sort((a, b) => a - b);
    for (const lost of oldest.slice(0, -mostSkipped)) this.skipped.delete(lost);
  }
}

/** The tag by which members match an envelope to its group, without the group's id being on the wire. */
export function gtag(gid: string): Uint8Array {
  return hmacSha256(utf8(gid), utf8("velmura/gs1/g")).subarray(0, tagSize);
}

/** Not by libsodium, which the thread that brings an older history up to date hasn't loaded. */
export function tagKey(ck0: Uint8Array): Uint8Array {
  return hmac(sha256, ck0, utf8("velmura/gs1/t"));
}

/** Names one message of a chain to those who have the chain. */
export function ctag(tk: Uint8Array, index: number): Uint8Array {
  const number = new DataView(new ArrayBuffer(8));
  number.setBigUint64(0, BigInt(index));
  return hmacSha256(tk, new Uint8Array(number.buffer)).subarray(0, tagSize);
}

export function messageKey(ck: Uint8Array): Uint8Array {
  return hmacSha256(ck, Uint8Array.of(1));
}

export function nextChain(ck: Uint8Array): Uint8Array {
  return hmacSha256(ck, Uint8Array.of(2));
}

function numberOf(tag: Uint8Array): bigint {
  return new DataView(tag.buffer, tag.byteOffset, tagSize).getBigUint64(0);
}
