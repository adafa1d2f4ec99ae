import { Family } from "#core/family.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { VerifiedKind } from "#records/zidure/verified-marks.ts";
import type { Answer } from "../service/asked.ts";
import { notOnline, refusalText, slowDown } from "../service/refusal-texts.ts";
import type { Acting } from "../state/acting.ts";

const badProof = "That is not a public page's address. It starts with https://.";

const refusals = {
  forbidden: "Only this profile's own device can ask.",
  already: "This profile is verified already, or its request is approved.",
  bad_request: badProof,
  stale: "Check the date and time on this device, then try again.",
  rate_limited: slowDown,
  offline: notOnline,
};

/** What the service says of a mark, or why it doesn't. */
export interface VerifyOutcome {
  readonly err?: string;
  readonly st?: Answer;
}

/** The mark that says who runs a profile. People at the relay give it, for a code on a page of the owner's own. */
export class Verification extends Family {
  /** `proof` is the address of the page that shows the code. */
  async verifyAsk(echo: PublicEcho, kind: VerifiedKind, proof: string): Promise<VerifyOutcome> {
    const page = proof.trim();
    if (!EchoPublicCrypto.verifyProofOk(page)) return { err: badProof };
    return await this.#signed(echo, async ({ ask, pair }, day) => {
      const sig = EchoPublicCrypto.sign(pair, EchoPublicCrypto.verifyAskMessage(echo.id, kind, page, day));
      const body = { kind, proof: page, day, sig };
      const st = await ask((api, token) => api.verifyAsk(echo.id, token, body));
      this.app.log("echo", "verify_asked", { kind });
      return st;
    });
  }

  async verifyStatus(echo: PublicEcho): Promise<VerifyOutcome> {
    return await this.#signed(echo, async ({ api, pair }, day) => {
      const { access } = this.app.zidure;
      const sig = EchoPublicCrypto.sign(pair, EchoPublicCrypto.verifyStatusMessage(echo.id, day));
      const st = await api.verifyStatus(echo.id, day, sig);
      access.verified.note(echo.id, st.verified);
      this.app.changed();
      return st;
    });
  }

  /** The keys under which the user owns an echo: those of their @handle, or of their mark there. */
  echoOwnerKeys({ id, kind }: Pick<PublicEcho, "id" | "kind">): Acting | undefined {
    return this.app.zidure.as(id, { voice: kind === "voice" });
  }

  async #signed(
    echo: PublicEcho,
    ask: (owner: Acting, day: string) => Promise<Answer>,
  ): Promise<VerifyOutcome> {
    const owner = this.echoOwnerKeys(echo);
    if (!owner) return { err: notOnline };
    try {
      return { st: await ask(owner, EchoPublicCrypto.utcDay(this.app.connection.toldByRelay)) };
    } catch (error) {
      const other = (code: string) => `Could not ask just now (${code}).`;
      return { err: refusalText(this.app, error, refusals, other) };
    }
  }
}
