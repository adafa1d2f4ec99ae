/*
 * Takes an echo's request for a mark and tells how that request stands. Both calls load the echo
 * first, since its conductor goes into the check of the signed message, and both answer from the
 * same read of the tables. Asking leaves one pending row per echo, which `giveMark` or
 * `refuseMark` in staff.ts later decides.
 */
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { Zidure } from "../zidure.ts";

/** Requests for the verified mark. Only whoever runs the relay grants one. */
export class Verifications {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/verify": (call) => {
      const { now, store, tokens } = this.zidure;
      const { body } = call;
      const { conductor, id, verified } = this.zidure.echo(call.part(0));
      tokens.expectAttune(call.headers, id);
      const kind = body.textOrEmpty("kind");
      const proof = body.textOrEmpty("proof");
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.verifyAskMessage(id, kind, proof, today),
      );
      // Checked after the signature, which covers `kind` and `proof` just as they were sent.
      if (!["person", "business"].includes(kind) || !EchoPublicCrypto.verifyProofOk(proof))
        throw new Refusal(400, "bad_request");
      if (verified) throw new Refusal(409, "already");
      // Somebody may be looking at the page that was named, so what waits stays as it is until it is decided.
      store.run(
        `INSERT INTO verifications (echo, kind, proof, state, at) VALUES (?, ?, ?, 'pending', ?)
          ON CONFLICT (echo) DO UPDATE SET kind = excluded.kind, proof = excluded.proof, state = 'pending', note = '',
            at = excluded.at, shown = 0 WHERE state <> 'pending'`,
        id,
        kind,
        proof,
        now,
      );
      // Read back, not built from the input: if a request was already pending, the answer has the
      // earlier proof, not the one just sent.
      return this.#statusOf(id);
    },

    "GET /api/echo/{echo}/verify": ({ parts: [id = ""], query }) => {
      const { conductor } = this.zidure.echo(id);
      this.zidure.expectSignedToday(conductor, query, (today) =>
        EchoPublicCrypto.verifyStatusMessage(id, today),
      );
      return this.#statusOf(id);
    },
  };

  #statusOf(id: string): Fields {
    const { verified } = this.zidure.echo(id);
    const request = this.zidure.store.get<{ state: string; proof: string; note: string }>(
      "SELECT state, proof, note FROM verifications WHERE echo = ? AND state <> 'approved'",
      id,
    );
    // A mark hides any request. A declined one is still given, with its note, until the next
    // request empties that. With neither, the answer is `{}`.
    return { ...(verified && { verified }), ...(request && !verified && { request: { ...request } }) };
  }
}
