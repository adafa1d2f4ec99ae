import { day } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import { BlindKey, blindKeyBits } from "../server/blind-key.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

const largestBatch = 200;
/** How many numbers somebody has themselves. */
const mostOwn = 2;
/** For their own, which can be published after a lookup has used up the day. */
const reserve = 10;

/** Signs blinded phone numbers. What accounts and lines get in a day is all that keeps anybody from trying every number there is. */
export class BlindSigner {
  readonly #key: BlindKey;

  constructor(private readonly relay: Relay) {
    this.#key = new BlindKey(relay.store, "discovery key");
  }

  readonly calls: Calls = {
    "GET /api/discovery/key": (call) => {
      this.relay.tokens.caller(call);
      return this.#key.published;
    },

    "POST /api/discovery/blind_sign": (call) => {
      const blinded = call.body.texts("blinded", largestBatch, blindKeyBits);
      this.#spend(call, blinded.length);
      return { sigs: blinded.map((text) => this.#key.sign(text)) };
    },
  };

  #spend(call: Call, count: number): void {
    const { clock, limits, shares, store, tokens } = this.relay;
    const { account } = tokens.caller(call);
    const isOwn = count <= mostOwn;
    const today = Math.floor(clock.now() / day);
    const sql = "SELECT used FROM signing_budgets WHERE account = ? AND day = ?";
    const used = (store.get<{ used: number }>(sql, account, today)?.used ?? 0) + count;
    const budget = limits.signaturesPerDay;
    if (used > budget + (isOwn ? reserve : 0)) throw new Refusal(429, "budget", { budget });
    if (isOwn) shares.expect("own numbers", call.address, limits.ownNumbersPerLine, day);
    else shares.expect("lookups", call.address, limits.lookupsPerLine, day);
    store.run(
      "INSERT OR REPLACE INTO signing_budgets (account, day, used) VALUES (?, ?, ?)",
      account,
      today,
      used,
    );
  }
}
