import { Family } from "#core/family.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { OrgRequest, OrgSigner } from "./requests.ts";

type Answer = Readonly<Record<string, unknown>>;

/**
 * The way to the organisations' service, which lies where the public side does. It knows members by their marks alone, so
 * nothing that is sent there names an account.
 */
export class OrgService extends Family {
  /** Nothing while there is no identity. */
  signerFor(org: string, pair = this.app.orgs.markOf(org)): OrgSigner | undefined {
    if (!pair) return undefined;
    return {
      org,
      mark: EchoPublicCrypto.pubB64(pair),
      day: EchoPublicCrypto.utcDay(this.app.connection.toldByRelay),
      sign: (text) => EchoPublicCrypto.sign(pair, text),
    };
  }

  async ask({ body, path, ...how }: OrgRequest): Promise<Answer> {
    await this.#opened();
    return this.app.zidure.access.echoApi.v4Post(path, body, how);
  }

  async look(path: string): Promise<Answer> {
    await this.#opened();
    return this.app.zidure.access.echoApi.v4Get(path);
  }

  /** Where the service is now is kept with the history, which may still be opening when the relay lets this device in. */
  #opened(): Promise<void> {
    const { app } = this;
    return app.until(() => app.storeBoot.storeSettled || !app.identity);
  }
}
