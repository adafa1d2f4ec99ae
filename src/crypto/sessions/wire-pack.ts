import { ByteReader, varint } from "../primitives/byte-reader.ts";
import { fromUtf8, readBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { concatBytes } from "../primitives/primitives.ts";

const version = 0x01;
const tags = {
  text: 0x01,
  /** Text that is base64, as the bytes behind it. */
  base64: 0x02,
  /** Text that is a JSON object, and base64 of such a text. */
  json: 0x03,
  base64Json: 0x04,
  object: 0x10,
  array: 0x11,
  null: 0x20,
  true: 0x21,
  false: 0x22,
  integer: 0x23,
  double: 0x24,
} as const;

const maxDepth = 16;

/**
 * Base64 and quotes grow with each level of nesting, so a few bytes could stand for gigabytes of text. A real envelope
 * is 1.8 times as long as its packed form.
 */
function longestText(packedBytes: number): number {
  return 8 * packedBytes + 4_096;
}

/**
 * Bounds the work too, since many values may each stay just below the limit. Every level writes its content again, which
 * for a real envelope sums to 8 times its packed form.
 */
function longestInAll(packedBytes: number): number {
  return Math.min(8 * longestText(packedBytes), 16 * 1024 * 1024);
}

type Json = string | number | boolean | null | Json[] | { [key: string]: Json };

/** Makes an envelope's text small: its JSON becomes tagged values, its base64 the bytes behind it. */
export const wirePack = { pack, unpack };

function pack(content: string): Uint8Array {
  try {
    const packed = concatBytes(byte(version), ...packText(content));
    if (unpack(packed) === content) return packed;
  } catch {
    // Nested too deep, say, or a number that others would write in another way.
  }
  return concatBytes(byte(version), ...plainText(content));
}

function unpack(packed: Uint8Array): string {
  if (packed[0] !== version) throw new Error("wire pack: unknown version");
  return new Unpacker(packed.subarray(1)).whole();
}

function plainText(content: string): Uint8Array[] {
  return [byte(tags.text), ...counted(utf8(content))];
}

function packText(content: string): Uint8Array[] {
  const json = exactObject(utf8(content));
  if (json) return [byte(tags.json), ...packValue(json)];
  const decoded = content.length >= 8 ? readBase64(content) : undefined;
  if (!decoded) return plainText(content);
  const inner = exactObject(decoded);
  return inner ? [byte(tags.base64Json), ...packValue(inner)] : [byte(tags.base64), ...counted(decoded)];
}

/** Parses a JSON object, but only if writing it again gives exactly the same text. */
function exactObject(bytes: Uint8Array): Json | undefined {
  if (bytes[0] !== 0x7b) return undefined;
  try {
    const text = fromUtf8(bytes);
    const value: Json = JSON.parse(text);
    return JSON.stringify(value) === text ? value : undefined;
  } catch {
    return undefined;
  }
}

function packValue(value: Json): Uint8Array[] {
  if (value === null) return [byte(tags.null)];
  if (value === true) return [byte(tags.true)];
  if (value === false) return [byte(tags.false)];
  if (typeof value === "string") return packText(value);
  if (typeof value === "number") return packNumber(value);
  if (Array.isArray(value)) return [byte(tags.array), varint(value.length), ...value.flatMap(packValue)];
  const entries = Object.entries(value);
  const members = entries.flatMap(([key, entry]) => [...counted(utf8(key)), ...packValue(entry)]);
  return [byte(tags.object), varint(entries.length), ...members];
}

function packNumber(value: number): Uint8Array[] {
  if (Number.isInteger(value)) {
    const whole = BigInt(value);
    return [byte(tags.integer), varint(whole < 0n ? -2n * whole - 1n : 2n * whole)];
  }
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setFloat64(0, value);
  return [byte(tags.double), bytes];
}

function counted(bytes: Uint8Array): Uint8Array[] {
  return [varint(bytes.length), bytes];
}

function byte(value: number): Uint8Array {
  return new Uint8Array([value]);
}

/** Writes JSON text straight from the bytes, since an object here would sort its keys and round its numbers. */
class Unpacker {
  private readonly reader: ByteReader;
  private readonly longest: number;
  private room: number;

  constructor(packed: Uint8Array) {
    this.reader = new ByteReader(packed);
    this.longest = longestText(packed.length);
    this.room = longestInAll(packed.length);
  }

  whole(): string {
    const tag = this.reader.byte();
    const text = this.text(tag, 0);
    if (text === undefined) {
      this.plainValue(tag, 0);
      throw new Error("wire pack: not a string");
    }
    if (this.reader.left > 0) throw new Error("wire pack: trailing bytes");
    return text;
  }

  /** Nothing for a tag that stands for no text. */
  private text(tag: number, depth: number): string | undefined {
    switch (tag) {
      case tags.text:
        return fromUtf8(this.reader.counted());
      case tags.base64:
        return this.written(toBase64(this.reader.counted()));
      case tags.json:
        return this.innerObject(depth);
      case tags.base64Json:
        return this.written(toBase64(utf8(this.innerObject(depth))));
      default:
        return undefined;
    }
  }

  private innerObject(depth: number): string {
    if (this.reader.byte() !== tags.object) throw new Error("wire pack: object expected");
    return this.object(depth + 1);
  }

  /** The JSON text of the next value. */
  private value(depth: number): string {
    const tag = this.reader.byte();
    const text = this.text(tag, depth);
    return text === undefined ? this.plainValue(tag, depth) : this.written(JSON.stringify(text));
  }

  private plainValue(tag: number, depth: number): string {
    switch (tag) {
      case tags.object:
        return this.object(depth + 1);
      case tags.array:
        return this.array(depth + 1);
      case tags.null:
        return "null";
      case tags.true:
        return "true";
      case tags.false:
        return "false";
      case tags.integer:
        return integerText(this.reader.varint());
      case tags.double:
        return doubleText(this.reader.take(8));
      default:
        throw new Error(`wire pack: tag ${tag}`);
    }
  }

  private object(depth: number): string {
    checkDepth(depth);
    const entries = new Map<string, string>();
    for (let left = this.reader.varint(); left > 0n; left--) {
      const key = fromUtf8(this.reader.counted());
      entries.set(key, this.value(depth));
    }
    const members = [...entries].map(([key, value]) => `${JSON.stringify(key)}:${value}`);
    return this.written(`{${members.join(",")}}`);
  }

  private array(depth: number): string {
    checkDepth(depth);
    const values: string[] = [];
    for (let left = this.reader.varint(); left > 0n; left--) values.push(this.value(depth));
    return this.written(`[${values.join(",")}]`);
  }

  private written(text: string): string {
    this.room -= text.length;
    if (text.length > this.longest || this.room < 0) throw new Error("wire pack: too long");
    return text;
  }
}

function checkDepth(depth: number): void {
  if (depth > maxDepth) throw new Error("wire pack: too deep");
}

function integerText(zigzag: bigint): string {
  return String(zigzag & 1n ? -(zigzag + 1n) / 2n : zigzag / 2n);
}

/** Writes a number as other clients do: a whole-numbered double has ".0", and the text has to match theirs. */
function doubleText(bytes: Uint8Array): string {
  const value = new DataView(bytes.buffer, bytes.byteOffset, 8).getFloat64(0);
  if (!Number.isFinite(value)) throw new Error("wire pack: not a number");
  const text = Object.is(value, -0) ? "-0" : String(value);
  return /^-?\d+$/.test(text) ? `${text}.0` : text;
}
