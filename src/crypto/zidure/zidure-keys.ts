import { ed25519Pair } from "../primitives/ed25519.ts";
import { b64u } from "../primitives/encoding.ts";
import { hkdf, type KeyPair, x25519Pair } from "../primitives/primitives.ts";

/** The key pair of one public name. Two names of the same person can't be linked by their keys. */
export function echoPseudonymPair(zidureKey: Uint8Array, name: string): KeyPair {
  return ed25519Pair(hkdf(zidureKey, `velmura/echo-pn/v1:${name}`));
}

export function voiceKeyPair(zidureKey: Uint8Array): KeyPair {
  return ed25519Pair(hkdf(zidureKey, "velmura/voice/v1:0"));
}

export function voiceBoxKeyPair(zidureKey: Uint8Array): KeyPair {
  return x25519Pair(hkdf(zidureKey, "velmura/voice-box/v1:0"));
}

/** The name by which the service knows the Velm of an account that has moved to these keys. */
export function walletOf(zidureKey: Uint8Array): string {
  return b64u(hkdf(zidureKey, "velmura/velm-wallet/v1:0"));
}

export function orgBoxPair(zidureKey: Uint8Array, org: string): KeyPair {
  return x25519Pair(hkdf(zidureKey, `velmura/org-box/v1:${org}`));
}

export function orgMarkPair(zidureKey: Uint8Array, org: string): KeyPair {
  return ed25519Pair(hkdf(zidureKey, `velmura/org-mark/v1:${org}`));
}

export function communityBoxPair(zidureKey: Uint8Array, community: string, n: number): KeyPair {
  return x25519Pair(hkdf(zidureKey, `velmura/member-box/v1:${community}:${n}`));
}

export function communityMarkPair(zidureKey: Uint8Array, community: string, n: number): KeyPair {
  return echoPseudonymPair(zidureKey, n === 0 ? community : `${community}#${n}`);
}
