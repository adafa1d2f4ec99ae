/*
 * Hands out one short code per account and remembers it. One call shows the caller's code, the
 * other makes it if there is none yet. The code follows from the account and a number, and both
 * are stored, so it can be derived again.
 */
import { deriveCode } from "#crypto/identity/velmura-code.ts";
import type { Relay } from "../relay.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** Gives every account a short code of its own. Only a number is chosen here; the code is derived from it. */
export class Codes {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/board/code/mine": (call) => {
      const { tokens, website } = this.relay;
      const { account } = tokens.device(call);
      const code = this.#of(account);
      if (!code) throw new Refusal(404, "none");
      // The answer also says whether the account has a key for the website.
      return { ...code, web: { enrolled: website.keyOf(account) !== undefined } };
    },

    "POST /api/board/code/mint": (call) => {
      const { account } = this.relay.tokens.device(call);
      // Asking again gives the same code, so a repeated call does no harm.
      return this.#of(account) ?? this.#mint(account);
    },
  };

  #of(account: string): Fields | undefined {
    return this.relay.store.get<Fields>("SELECT code, n FROM codes WHERE account = ?", account);
  }

  #mint(account: string): Fields {
    const { store } = this.relay;
    // Counts up until a code is free: if those for 1 and 2 belong to others, 3 is stored. Nothing
    // is awaited between looking and storing, so no other call can take the code in between.
    for (let n = 1; ; n++) {
      const code = deriveCode(account, n);
      if (store.get("SELECT 1 FROM codes WHERE code = ?", code)) continue;
      store.run("INSERT INTO codes (account, n, code) VALUES (?, ?, ?)", account, n, code);
      return { code, n };
    }
  }
}
