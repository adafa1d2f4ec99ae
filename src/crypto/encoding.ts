import { base64urlnopad } from "@scure/base";

/** Base64 with the URL-safe alphabet and no "=" at the end. */
export function b64u(bytes: Uint8Array): string {
  return base64urlnopad.encode(bytes);
}

/** Reads it back, with or without "="; fails on any other text. */
export function unb64u(text: string): Uint8Array {
  return base64urlnopad.decode(text.trim().replace(/=+$/, ""));
}
