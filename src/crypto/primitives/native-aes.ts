/** AES-256-GCM under one key. The tag comes last. */
export interface Aes {
  seal(nonce: Uint8Array, plain: Uint8Array, aad?: Uint8Array): Promise<Uint8Array>;
  /** Fails on whatever wasn't sealed with the same key, nonce and additional data. */
  open(nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Promise<Uint8Array>;
}

/** AES-GCM from WebCrypto, for whole files. A page stands still for those all the same, so it leaves them to `platform.seals`. */
export class NativeAes implements Aes {
  private constructor(private readonly key: CryptoKey) {}

  static async of(key: Uint8Array): Promise<NativeAes> {
    if (key.length !== 32) throw new Error("AES-256 key size");
    const uses: KeyUsage[] = ["encrypt", "decrypt"];
    return new NativeAes(await crypto.subtle.importKey("raw", key as BufferSource, "AES-GCM", false, uses));
  }

  async seal(nonce: Uint8Array, plain: Uint8Array, aad?: Uint8Array): Promise<Uint8Array> {
    return new Uint8Array(await crypto.subtle.encrypt(how(nonce, aad), this.key, plain as BufferSource));
  }

  async open(nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Promise<Uint8Array> {
    return new Uint8Array(await crypto.subtle.decrypt(how(nonce, aad), this.key, sealed as BufferSource));
  }
}

function how(nonce: Uint8Array, aad?: Uint8Array): AesGcmParams {
  const given = { name: "AES-GCM", iv: nonce as BufferSource };
  return aad ? { ...given, additionalData: aad as BufferSource } : given;
}
