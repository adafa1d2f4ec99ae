/*
 * Checks Ed25519 and ML-DSA-65 signatures that arrive as base64. Key and signature are decoded
 * first, and if either yields nothing, the answer is false and no verifier runs.
 */
import { readBase64, utf8 } from "../src/crypto/encoding.ts";
import { mlDsa65 } from "../src/crypto/post-quantum.ts";
import { ed25519Verify } from "../src/crypto/primitives.ts";

/** Whether the key, both as base64, has signed this. */
export function signedBy(key: string, signature: string, message: Uint8Array | string): boolean {
  const [pub, proof] = [readBase64(key), readBase64(signature)];
  return !!pub && !!proof && ed25519Verify(proof, bytesOf(message), pub);
}

/** The same for post-quantum keys. */
export function pqSignedBy(key: string, signature: string, message: Uint8Array, context: string): boolean {
  const [pub, proof] = [readBase64(key), readBase64(signature)];
  // The context must match the one used in signing. The key comes first here, whereas
  // `ed25519Verify` takes the signature first.
  return !!pub && !!proof && mlDsa65.verify(pub, message, proof, context);
}

function bytesOf(message: Uint8Array | string): Uint8Array {
  return typeof message === "string" ? utf8(message) : message;
}
