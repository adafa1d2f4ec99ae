import {
  constants,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  privateDecrypt,
  verify,
} from "node:crypto";
import { orNone } from "#core/or-none.ts";
import { lastingValue } from "./disk/lasting-values.ts";
import type { Store } from "./disk/store.ts";
import type { Fields } from "./requests/calls.ts";

export const blindKeyBits = 2048;

/** An RSA key that signs what it can't read. It signs any text, so one key never serves two purposes. */
export class BlindKey {
  #pair: { pem: string; secret: KeyObject; pub: KeyObject } | undefined;

  constructor(
    private readonly store: Store,
    /** The name under which the key is kept. */
    private readonly name: string,
  ) {}

  get published(): Fields {
    return { n: this.#keys.pub.export({ format: "jwk" }).n ?? "", e: 65_537 };
  }

  /** Signs a blinded number. Null for what isn't a number below the modulus. */
  sign(blinded: string): string | null {
    const bytes = Buffer.from(blinded, "base64url");
    if (bytes.length !== blindKeyBits / 8) return null;
    const options = { key: this.#keys.secret, padding: constants.RSA_NO_PADDING };
    return orNone(() => privateDecrypt(options, bytes).toString("base64url")) ?? null;
  }

  /** Whether this is the key's signature of the message, with SHA-384 and a salt of 48 bytes. */
  hasSigned(message: Uint8Array, signature: Uint8Array): boolean {
    const { pub: key } = this.#keys;
    return verify(
      "sha384",
      message,
      { key, padding: constants.RSA_PKCS1_PSS_PADDING, saltLength: 48 },
      signature,
    );
  }

  get #keys() {
    const make = () =>
      generateKeyPairSync("rsa", { modulusLength: blindKeyBits })
        .privateKey.export({ type: "pkcs8", format: "pem" })
        .toString();
    // What was made in a call that failed isn't kept, so the store is asked each time.
    const pem = lastingValue(this.store, this.name, make);
    if (this.#pair?.pem !== pem) {
      const secret = createPrivateKey(pem);
      this.#pair = { pem, secret, pub: createPublicKey(secret) };
    }
    return this.#pair;
  }
}
