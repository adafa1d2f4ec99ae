import { base32nopad } from "@scure/base";
import { b64u, toBase64, toHex, utf8 } from "../primitives/encoding.ts";
import { concatBytes, hkdf, hmacSha256, sha256 } from "../primitives/primitives.ts";
import type { VelmuraIdentity } from "./identity.ts";
import { argon2Cost, type Stretcher } from "./pin-stretch.ts";

/** What the relay compares in place of the PIN. Without the account's keys it can't be guessed. */
export async function pinVerifier(identity: VelmuraIdentity, pin: string, jobs: Stretcher): Promise<string> {
  const salt = identity.key("velmura/pin-salt/v1", 16);
  const stretched = await jobs.argon2id({ secret: utf8(pin), salt, ...argon2Cost });
  const secrets = concatBytes(stretched, identity.key("velmura/pin-key/v1"));
  return toBase64(hkdf(secrets, "velmura/pin-verifier/v1"));
}

/** What the user writes down, to erase devices that were lost. */
export function lostCode(identity: VelmuraIdentity): string {
  const code = base32nopad.encode(identity.key("velmura/lost-device/v1", 15));
  return code.replace(/.{4}(?=.)/g, "$&-");
}

/** Given to the relay beforehand. */
export function lostVerifier(code: string): string {
  return toHex(sha256(utf8(`velmura-lost-v1:${lostCanonical(code)}`)));
}

/** Shows that whoever reports the loss knows the code. */
export function lostProof(code: string, account: string): string {
  const message = utf8(`velmura-lost-erase-v1:${account.toLowerCase()}`);
  return toHex(hmacSha256(utf8(lostCanonical(code)), message));
}

/** Shows an account's devices that one of them has deleted it, and not the relay alone. */
export function deletionProof(code: string, account: string): string {
  const message = utf8(`velmura-account-deleted-v1:${account.toLowerCase()}`);
  return toHex(hmacSha256(utf8(lostCanonical(code)), message));
}

/** The account's tag for a public name: four letters and a digit. */
export function echoTag(zidureKey: Uint8Array, name: string): string {
  return tagOf(hmacSha256(zidureKey, utf8(`velmura-echo-v1:${name}`)));
}

export function echoTagFromPub(pub: Uint8Array): string {
  return pub.length < 5 ? "????0" : tagOf(pub);
}

export function voiceId(pub: Uint8Array): string {
  return b64u(sha256(utf8("velmura-voice-id-v1"), pub)).slice(0, 22);
}

/** Lets the account vote once in a poll, and doesn't show who it is. */
export function ballotToken(ballotKey: Uint8Array, poll: string): string {
  return b64u(hmacSha256(ballotKey, utf8(poll))).slice(0, 22);
}

function lostCanonical(code: string): string {
  return code.toUpperCase().replace(/[^A-Z2-7]/g, "");
}

function tagOf(bytes: Uint8Array): string {
  const letters = Array.from(bytes.subarray(0, 4), (byte) => String.fromCharCode(65 + (byte % 26)));
  return `${letters.join("")}${(bytes[4] ?? 0) & 7}`;
}
