import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { errorText } from "#platform/log-text.ts";

/** The post-quantum keys that this account shows to others. */
export class PublishedKeys {
  #published = false;
  #withdrawn = false;

  constructor(private readonly app: AppState) {}

  /** The account has other keys now. */
  publishAgain(): void {
    this.#published = false;
    this.#withdrawn = false;
  }

  /** Once in each run, by a device that has the words, and again with the next connection where the relay hasn't taken all of it. */
  async publish(): Promise<void> {
    const { identity, log, secureStore } = this.app;
    if (!identity?.isHolder || !(await secureStore.token.read()) || this.#published) return;
    this.#published = true;
    const test = await pqKat.run();
    if (!test.ok) return log("crypto", `pq_${test.code}`, { d: test.detail });
    try {
      // Until then, nobody can write to this account first.
      if (await this.#publish(identity)) return;
    } catch (error) {
      log("crypto", "pq_publish_fail", { e: errorText(error) });
    }
    this.#published = this.#withdrawn;
  }

  /** Gives whether the relay has taken all that there is. */
  async #publish(identity: VelmuraIdentity): Promise<boolean> {
    const { log, relay } = this.app;
    const told = (taken: boolean, what: string): boolean => {
      log("crypto", taken ? `${what}_published` : `${what}_publish_skip`);
      return taken;
    };
    const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
    const isProven = !proof || told(await relay.putPqAuth(proof), "pq_auth");
    const prekey = await pqPrekey.publishPayload(identity);
    if (!prekey) return isProven;
    // Whoever reads that this account takes sealed envelopes needs the prekey to seal them.
    return told(await relay.putPqPrekey(prekey), "pq") && told(await relay.putCaps(), "caps") && isProven;
  }

  /** Withdraws the post-quantum prekey: peers used one that this device can't answer, and without it they write in the classical way. */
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
}
