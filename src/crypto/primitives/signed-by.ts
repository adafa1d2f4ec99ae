import { ed25519Verify } from "./ed25519.ts";
import { asBytes, readBase64 } from "./encoding.ts";
import { mlDsa65 } from "./post-quantum.ts";

/** Whether the key has signed this. Key and signature are base64, as they travel; false for anything else. */
export function signedBy(key: unknown, signature: unknown, message: Uint8Array | string): boolean {
  const pub = readBase64(key);
  const proof = readBase64(signature);
  return !!pub && !!proof && ed25519Verify(proof, asBytes(message), pub);
}

/** Whether the post-quantum key has signed this in that context. False for whatever isn't a key and a signature in base64. */
export function pqSignedBy(key: unknown, signature: unknown, message: Uint8Array, context: string): boolean {
  const pub = readBase64(key);
  const proof = readBase64(signature);
  return !!pub && !!proof && mlDsa65.verify(pub, message, proof, context);
}
