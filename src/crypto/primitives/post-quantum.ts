import { ml_dsa65 } from "@noble/post-quantum/ml-dsa.js";
import { ml_kem1024 } from "@noble/post-quantum/ml-kem.js";
import { asBytes } from "./encoding.ts";
import { randomBytes, sameBytes } from "./primitives.ts";
import { refuse, sodium } from "./sodium.ts";

/** The sizes of one ML-KEM parameter set. */
export interface PqParams {
  readonly level: 768 | 1024;
  readonly ekBytes: number;
  readonly dkBytes: number;
  readonly ctBytes: number;
}

export interface PqKeyPair {
  readonly ek: Uint8Array;
  readonly dk: Uint8Array;
}

export interface PqEncapsulation {
  readonly ct: Uint8Array;
  readonly ss: Uint8Array;
}

export interface PqSigKeyPair {
  readonly pk: Uint8Array;
  readonly sk: Uint8Array;
}

/** One parameter set, as a library computes it. */
interface Kem {
  keygen(seed: Uint8Array): { publicKey: Uint8Array; secretKey: Uint8Array };
  encapsulate(ek: Uint8Array, coins?: Uint8Array): { cipherText: Uint8Array; sharedSecret: Uint8Array };
  decapsulate(ct: Uint8Array, dk: Uint8Array): Uint8Array;
}

/** Every ratchet step runs all three operations. libsodium is quicker at them, but has this parameter set only. */
const sodiumKem768: Kem = {
  keygen(seed) {
    const [publicKey, secretKey] = sodium("kem_mlkem768_seed_keypair", seed) ?? refuse("invalid seed");
    return { publicKey, secretKey };
  },
  encapsulate(ek, coins = randomBytes(32)) {
    const [cipherText, sharedSecret] =
      sodium("kem_mlkem768_enc_deterministic", ek, coins) ?? refuse("invalid encapsulation key");
    return { cipherText, sharedSecret };
  },
  decapsulate(ct, dk) {
    // The key holds its public half and a hash of that. FIPS 203 asks for this check, and libsodium leaves it out.
    const [hash] = sodium("hash_sha3256", dk.subarray(1152, -64)) ?? [];
    if (!hash || !sameBytes(hash, dk.subarray(-64, -32))) refuse("invalid decapsulation key");
    const [secret] = sodium("kem_mlkem768_dec", ct, dk) ?? refuse("invalid ciphertext");
    return secret;
  },
};

/** ML-KEM (FIPS 203): agrees on a secret with whoever holds the decapsulation key. */
export class MlKemNativeKem {
  constructor(
    readonly params: PqParams,
    private readonly kem: Kem,
  ) {}

  keygenFromSeed(seed: Uint8Array): PqKeyPair {
    if (seed.length !== 64) throw new Error("ML-KEM keygen seed must be 64 bytes (d‖z)");
    const { publicKey, secretKey } = this.kem.keygen(seed);
    return { ek: publicKey, dk: secretKey };
  }

  /**
   * Only the self-test passes `coins`; everywhere else they must be random. Fails with a "pq_" error for an invalid
   * key of the right size.
   */
  encaps(ek: Uint8Array, { coins }: { coins?: Uint8Array } = {}): PqEncapsulation {
    const { level, ekBytes } = this.params;
    if (ek.length !== ekBytes) throw new Error(`ML-KEM-${level} ek must be ${ekBytes} bytes`);
    try {
      const { cipherText, sharedSecret } = this.kem.encapsulate(ek, coins);
      return { ct: cipherText, ss: sharedSecret };
    } catch (cause) {
      throw new Error(`pq_ek: not an ML-KEM-${level} key`, { cause });
    }
  }

  /** A damaged ciphertext gives another secret and no error, as the standard wants it. */
  decaps(ct: Uint8Array, dk: Uint8Array): Uint8Array {
    const { level, ctBytes, dkBytes } = this.params;
    if (ct.length !== ctBytes || dk.length !== dkBytes)
      throw new Error(`ML-KEM-${level} ciphertext/key size`);
    return this.kem.decapsulate(ct, dk);
  }
}

export const pqSigningKeyBytes = 1952;
const skBytes = 4032;
export const pqSignatureBytes = 3309;

/** ML-DSA-65 (FIPS 204). The context keeps a signature from counting for anything else. */
class MlDsaNativeSig {
  keygenFromSeed(seed: Uint8Array): PqSigKeyPair {
    if (seed.length !== 32) throw new Error("ML-DSA keygen seed must be 32 bytes");
    const { publicKey, secretKey } = ml_dsa65.keygen(seed);
    return { pk: publicKey, sk: secretKey };
  }

  sign(sk: Uint8Array, message: Uint8Array, context: string | Uint8Array): Uint8Array {
    if (sk.length !== skBytes) throw new Error("ML-DSA-65 secret key size");
    const label = asBytes(context);
    if (label.length > 255) throw new Error("ML-DSA context > 255 bytes");
    return ml_dsa65.sign(message, sk, { context: label });
  }

  /** Also false for a malformed key or signature. */
  verify(pk: Uint8Array, message: Uint8Array, signature: Uint8Array, context: string | Uint8Array): boolean {
    const label = asBytes(context);
    if (pk.length !== pqSigningKeyBytes || signature.length !== pqSignatureBytes || label.length > 255)
      return false;
    try {
      return ml_dsa65.verify(signature, message, pk, { context: label });
    } catch {
      return false;
    }
  }
}

export const mlKem768 = new MlKemNativeKem(
  { level: 768, ekBytes: 1184, dkBytes: 2400, ctBytes: 1088 },
  sodiumKem768,
);
export const mlKem1024 = new MlKemNativeKem(
  { level: 1024, ekBytes: 1568, dkBytes: 3168, ctBytes: 1568 },
  ml_kem1024,
);
export const mlDsa65 = new MlDsaNativeSig();
