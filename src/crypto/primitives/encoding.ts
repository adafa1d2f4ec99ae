import { base64urlnopad, hex } from "@scure/base";
import { orNone } from "#core/or-none.ts";
import { machine } from "#machine-primitives";

const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

export function utf8(text: string): Uint8Array<ArrayBuffer> {
  return machine.utf8(text);
}

/** Text is encoded as UTF-8; bytes pass through. */
export function asBytes(data: string | Uint8Array): Uint8Array {
  return typeof data === "string" ? utf8(data) : data;
}

/** Fails on bytes that are no text. */
export function fromUtf8(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}

export function toBase64(bytes: Uint8Array): string {
  return machine.toBase64(bytes);
}

/** Standard alphabet with "=" at the end; fails on anything else. */
export function fromBase64(text: string): Uint8Array {
  return machine.fromBase64(text);
}

/** Nothing for what isn't base64, as when it comes from outside. */
export function readBase64(value: unknown): Uint8Array | undefined {
  return typeof value === "string" ? orNone(() => fromBase64(value)) : undefined;
}

/** Base64 with the URL-safe alphabet and no "=" at the end. */
export function b64u(bytes: Uint8Array): string {
  return base64urlnopad.encode(bytes);
}

/** Reads it back, with or without "="; fails on any other text. */
export function unb64u(text: string): Uint8Array {
  const padded = text.trim();
  let end = padded.length;
  // By hand: a pattern for this takes the square of a text that has a million "=" before its end.
  while (padded[end - 1] === "=") end--;
  return base64urlnopad.decode(padded.slice(0, end));
}

export function toHex(bytes: Uint8Array): string {
  return hex.encode(bytes);
}

export function fromHex(text: string): Uint8Array {
  return hex.decode(text);
}
