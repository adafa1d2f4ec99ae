import { base64, base64urlnopad, hex } from "@scure/base";
import { orNone } from "./or-none.ts";

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

export function utf8(text: string): Uint8Array<ArrayBuffer> {
  return encoder.encode(text);
}

/** What may be given as text counts as its UTF-8. */
export function asBytes(data: string | Uint8Array): Uint8Array {
  return typeof data === "string" ? utf8(data) : data;
}

/** Fails on bytes that are no text. */
export function fromUtf8(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}

export function toBase64(bytes: Uint8Array): string {
  return base64.encode(bytes);
}

/** Standard alphabet with "=" at the end; fails on anything else. */
export function fromBase64(text: string): Uint8Array {
  return base64.decode(text);
}

/** Nothing for what isn't base64, as when it comes from outside. */
export function readBase64(value: unknown): Uint8Array | undefined {
  return typeof value === "string" ? orNone(() => base64.decode(value)) : undefined;
}

/** Base64 with the URL-safe alphabet and no "=" at the end. */
export function b64u(bytes: Uint8Array): string {
  return base64urlnopad.encode(bytes);
}

/** Reads it back, with or without "="; fails on any other text. */
export function unb64u(text: string): Uint8Array {
  return base64urlnopad.decode(text.trim().replace(/=+$/, ""));
}

export function toHex(bytes: Uint8Array): string {
  return hex.encode(bytes);
}

export function fromHex(text: string): Uint8Array {
  return hex.decode(text);
}

/** A whole number in decimal digits; nothing for any other text. */
export function readInteger(text: string | undefined): number | undefined {
  if (text === undefined || !/^-?\d+$/.test(text)) return undefined;
  const number = Number(text);
  return Number.isSafeInteger(number) ? number : undefined;
}

const isoTime = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(?:(Z)|([+-]\d\d):?(\d\d))?$/;

/** A time as relays write it, which means UTC unless it says otherwise; nothing for whatever isn't one. */
export function readTime(value: unknown): number | undefined {
  const parts = typeof value === "string" ? isoTime.exec(value) : undefined;
  if (!parts) return undefined;
  const [, day, time, , hours, minutes] = parts;
  const at = Date.parse(`${day}T${time}${hours ? `${hours}:${minutes}` : "Z"}`);
  return Number.isNaN(at) ? undefined : at;
}

/** Nothing when the text isn't JSON, or another value than an object. */
export function readJsonObject(text: string): Record<string, unknown> | undefined {
  return asObject(readJson(text));
}

/** Nothing when the text isn't JSON, or another value than a list. */
export function readJsonList(text: string): unknown[] | undefined {
  const value = readJson(text);
  return Array.isArray(value) ? value : undefined;
}

function readJson(text: string): unknown {
  return orNone(() => JSON.parse(text));
}

export function asObject(value: unknown): Record<string, unknown> | undefined {
  const isObject = typeof value === "object" && value !== null && !Array.isArray(value);
  return isObject ? (value as Record<string, unknown>) : undefined;
}

export function asText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The items of a list, each as a text. */
export function asTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : [];
}

/** What an object has under each name. `read` gives nothing for what it doesn't take. */
export function asMap<Value>(
  value: unknown,
  read: (value: unknown) => Value | undefined,
): Map<string, Value> {
  const entries = Object.entries(asObject(value) ?? {}).map(([id, one]) => [id, read(one)] as const);
  return new Map(entries.filter((entry): entry is readonly [string, Value] => entry[1] !== undefined));
}

/** A number without its fraction. */
export function asInteger(value: unknown): number | undefined {
  return typeof value === "number" ? Math.trunc(value) : undefined;
}

/** The objects in a list; whatever else there is doesn't count. */
export function asObjects(value: unknown): Record<string, unknown>[] {
  return (Array.isArray(value) ? value : []).map(asObject).filter((item) => item !== undefined);
}
