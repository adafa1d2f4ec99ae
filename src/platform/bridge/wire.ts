import { Decoder, Encoder, ExtensionCodec } from "@msgpack/msgpack";
import type { Build } from "#build";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { type Device, type Files, PlatformError } from "../platform.ts";
import type { Frame } from "./bridge-end.ts";

export const bridgeProtocol = "velmura";

/** What the host takes from a page in one frame. A longer one would end the connection. */
export const longestFrame = 64 << 20;

/** Closes the socket of a page when another window has taken over. */
export const takenOver = 4001;

/** Closes the socket of a window that rests: the host has done what it was given the account for, or the user wants the window. */
export const calledBack = 4002;

/** What a page needs to know before it can make its first call. */
export interface Admission {
  key: string;
  build: Build;
  facts: { canInstall: boolean; device: Device; files: Pick<Files, "documents" | "support"> };
}

/** How much a page wants the account while another one has it: unless something is lost with that one, or whatever is lost. */
export type Insistence = "unless-lost" | "anyway";

/** By this a window knows its host before it says the secret that they share. */
export async function proofOf(secret: string, challenge: string): Promise<string> {
  const how = { name: "HMAC", hash: "SHA-256" };
  const key = await crypto.subtle.importKey("raw", utf8(secret), how, false, ["sign"]);
  return b64u(new Uint8Array(await crypto.subtle.sign("HMAC", key, utf8(challenge))));
}

// Maps travel as maps: their keys come from outside, and an object would reorder some keys and lose others.
const extensionCodec = new ExtensionCodec();
const options = { extensionCodec, useBigInt64: true, ignoreUndefined: true };
const encoder = new Encoder(options);
const decoder = new Decoder(options);
// Most collections are empty, and encoding one that isn't needs a new encoder.
const nothing = new Uint8Array();
const extend = <T>(type: number, Kind: new (items: T[]) => Iterable<T> & { size: number }) =>
  extensionCodec.register({
    type,
    encode: (value) => {
      if (!(value instanceof Kind)) return null;
      return value.size === 0 ? nothing : new Encoder(options).encode([...value]);
    },
    decode: (bytes) => new Kind(bytes.length === 0 ? [] : (new Decoder(options).decode(bytes) as T[])),
  });
extend<[unknown, unknown]>(0, Map);
extend(1, Set);
// An object that others wrote may have this key, and the decoder takes it in a map only.
extensionCodec.register({
  type: 2,
  encode: (value) =>
    Object.hasOwn(value as object, "__proto__")
      ? new Encoder(options).encode(Object.entries(value as object))
      : null,
  decode: (bytes) => Object.fromEntries(new Decoder(options).decode(bytes) as [string, unknown][]),
});

/** The host's answers have no limit: others decide how much the list of chats weighs, and a slow one is better than none. */
export function pack(frame: Frame): Uint8Array<ArrayBuffer> {
  return encoder.encode(frame);
}

export function packForHost(frame: Frame): Uint8Array<ArrayBuffer> {
  const bytes = pack(frame);
  if (bytes.length > longestFrame) throw new PlatformError("failed", "too much for one call");
  return bytes;
}

export function unpack(bytes: Uint8Array): Frame {
  return decoder.decode(bytes) as Frame;
}
