import type { AppState } from "../app/app-state.ts";
import { asInteger, readBase64, readJsonObject, toBase64 } from "../crypto/encoding.ts";
import type { VelmuraIdentity } from "../crypto/identity.ts";
import { mlKem1024 } from "../crypto/post-quantum.ts";
import { pqAuth } from "../crypto/pq-auth.ts";
import { pqPrekey } from "../crypto/pq-prekeys.ts";
import { pqKat } from "../crypto/pq-self-test.ts";
import { randomBytes, x25519Pair } from "../crypto/primitives.ts";
import { errorText } from "../platform/log-text.ts";

/** The public half of the key to which an account's own archive is sealed. */
export interface Ark {
  readonly epoch: number;
  readonly kemPub: Uint8Array;
  /** Base64. */
  readonly xPub: string;
}

/** The post-quantum keys that this account shows to others. */
export class OwnKeys {
  #published = false;
  #withdrawn = false;

  constructor(private readonly app: AppState) {}

  /** Once in each run, by a device that has the words. */
  async publish(): Promise<void> {
    const { identity, log, secureStore } = this.app;
    if (!identity?.isHolder || !(await secureStore.token.read()) || this.#published) return;
    this.#published = true;
    const test = await pqKat.run();
    if (!test.ok) return log("crypto", `pq_${test.code}`, { d: test.detail });
    try {
      await this.#publish(identity);
    } catch (error) {
      log("crypto", "pq_publish_fail", { e: errorText(error) });
    }
  }

  async #publish(identity: VelmuraIdentity): Promise<void> {
    const { log, relay } = this.app;
    const tell = (taken: boolean, what: string) =>
      log("crypto", taken ? `${what}_published` : `${what}_publish_skip`);
    const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
    if (proof) tell(await relay.putPqAuth(proof), "pq_auth");
    const prekey = await pqPrekey.publishPayload(identity);
    if (!prekey) return;
    const taken = await relay.putPqPrekey(prekey);
    log("crypto", taken ? "pq_published" : "pq_publish_skip");
    // Whoever reads that this account takes sealed envelopes needs the prekey to seal them.
    if (taken) tell(await relay.putCaps(), "caps");
  }

  /** Peers used a prekey that this device can't answer; without it they write in the classical way. */
  async withdraw(): Promise<void> {
    const { log, relay, secureStore } = this.app;
    if (this.#withdrawn) return;
    this.#withdrawn = true;
    if (!(await secureStore.token.read())) return;
    log("security", (await relay.deletePqPrekey()) ? "pq_depublished" : "pq_depublish_fail");
  }

  /** ML-DSA-65. A linked device was told it; one with the words makes it. */
  async pqSigningKey(identity: VelmuraIdentity): Promise<Uint8Array | undefined> {
    if (identity.isHolder) return (await pqAuth.keyPair(identity))?.pk;
    return readBase64((await this.app.devices.linkedStore())?.pq_sig_pub);
  }

  async ark(): Promise<Ark | undefined> {
    const { epoch, x, kem } = readJsonObject((await this.app.secureStore.ark.read()) ?? "") ?? {};
    const [xSeed, kemSeed] = [readBase64(x), readBase64(kem)];
    return xSeed && kemSeed && arkOf(asInteger(epoch) ?? 0, xSeed, kemSeed);
  }

  /** Takes the place of the one before. */
  async newArk(epoch: number): Promise<Ark> {
    const [x, kem] = [randomBytes(32), randomBytes(64)];
    await this.app.secureStore.ark.save(JSON.stringify({ epoch, x: toBase64(x), kem: toBase64(kem) }));
    return arkOf(epoch, x, kem);
  }
}

function arkOf(epoch: number, x: Uint8Array, kem: Uint8Array): Ark {
  return { epoch, kemPub: mlKem1024.keygenFromSeed(kem).ek, xPub: toBase64(x25519Pair(x).pub) };
}
