import { concatBytes } from "@noble/hashes/utils.js";
import type { FrameKey, TrackKind } from "../../rtc.ts";

/**
 * An encrypted frame is
 *
 *     header | AES-256-GCM of the rest, with its tag of 16 bytes | nonce of 12 bytes | "VLF1"
 *
 * The header is the codec's, which packetisers and forwarders read: 1 byte of Opus, 10 bytes of a key frame of VP8, and 3
 * of its others. It stays readable, and is authenticated. The key is PBKDF2-SHA-256 of the secret and the salt.
 */

type Bytes = Uint8Array<ArrayBuffer>;

const mark = new TextEncoder().encode("VLF1");
const nonceLength = 12;
const trailerLength = nonceLength + mark.length;
/** The secret is random, so more rounds would only delay the first sound. */
const iterations = 1000;

export async function deriveFrameKey({ secret, salt }: FrameKey): Promise<CryptoKey> {
  const material = await crypto.subtle.importKey("raw", new Uint8Array(secret), "PBKDF2", false, [
    "deriveKey",
  ]);
  const how = { name: "PBKDF2", hash: "SHA-256", salt: new TextEncoder().encode(salt), iterations };
  return crypto.subtle.deriveKey(how, material, { name: "AES-GCM", length: 256 }, false, [
    "encrypt",
    "decrypt",
  ]);
}

/**
 * Seals a frame of a call. Both sides and all lanes share the key, so each nonce is drawn at random: that is safe for 2^32 frames, a year
 * of talk.
 */
export async function encryptFrame(key: CryptoKey, kind: TrackKind, frame: Bytes): Promise<Bytes> {
  const header = headerOf(kind, frame);
  const iv = crypto.getRandomValues(new Uint8Array(nonceLength));
  const how = { name: "AES-GCM", iv, additionalData: header };
  return concatBytes(
    header,
    new Uint8Array(await crypto.subtle.encrypt(how, key, frame.subarray(header.length))),
    iv,
    mark,
  );
}

/** Fails for a frame that isn't encrypted under this key, or was changed. */
export async function decryptFrame(key: CryptoKey, kind: TrackKind, frame: Bytes): Promise<Bytes> {
  const header = headerOf(kind, frame);
  const how = { name: "AES-GCM", iv: frame.subarray(-trailerLength, -mark.length), additionalData: header };
  const rest = await crypto.subtle.decrypt(how, key, frame.subarray(header.length, -trailerLength));
  return concatBytes(header, new Uint8Array(rest));
}

export function looksEncrypted(frame: Bytes): boolean {
  return frame.length > trailerLength && mark.every((byte, at) => frame.at(at - mark.length) === byte);
}

function headerOf(kind: TrackKind, frame: Bytes): Bytes {
  const isKeyFrame = ((frame[0] ?? 0) & 1) === 0;
  return frame.subarray(0, kind === "audio" ? 1 : isKeyFrame ? 10 : 3);
}
