import { orNone } from "#core/or-none.ts";
import { unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { denominations, mostCoins, worthOf } from "#records/zidure/velm.ts";
import type { Relay } from "../../relay.ts";
import { BlindKey } from "../../server/blind-key.ts";
import type { Store } from "../../server/disk/store.ts";
import type { Call, Fields } from "../../server/requests/calls.ts";
import type { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";

/** The name under which the key for a coin is kept. */
export function coinKeyName(velm: number): string {
  return `key for ${velm} Velm`;
}

/**
 * Coins are signed blindly, so nobody can tell which wallet one came from. Each denomination has a key for nothing else,
 * since that key alone says what a coin is worth. Whoever pays with coins or is paid in them calls these within their own
 * transaction.
 */
export class Coins {
  readonly #keys: ReadonlyMap<number, BlindKey>;

  constructor(
    private readonly store: Store,
    private readonly relay: Pick<Relay, "limits" | "rates">,
  ) {
    this.#keys = new Map(denominations.map((velm) => [velm, new BlindKey(store, coinKeyName(velm))]));
  }

  get published(): Fields {
    return Object.fromEntries([...this.#keys].map(([velm, key]) => [`d${velm}`, key.published]));
  }

  /** Takes coins for good, all or none, and gives what they are worth. Each is { m, s }. */
  take(coins: readonly Given[]): number {
    return this.store.whole(() => coins.reduce((sum, coin) => sum + this.#spend(coin), 0));
  }

  /**
   * Signs the coins that the "blinded" of a request asks for, once `pay` has taken their worth from the payer. The same
   * payer's same request gets the same coins again and pays nothing: its answer may have got lost.
   */
  issue(
    { address, body }: Pick<Call, "address" | "body">,
    payer: string,
    pay: (velm: number) => void,
  ): string[] {
    const asked = body
      .objects("blinded", mostCoins)
      .map((one) => ({ velm: one.whole("d"), blinded: one.text("b", 500) }));
    const keys = asked.map(({ velm }) => this.#keys.get(velm));
    if (asked.length === 0 || keys.includes(undefined)) throw new Refusal(400, "bad_amount");
    // Signing takes long, and whoever asks again doesn't pay for it.
    this.relay.rates.count(`coins ${address}`, this.relay.limits.coinsPerMinute, asked.length);
    const digest = sha256(
      utf8(JSON.stringify([payer, ...asked.map(({ blinded, velm }) => [velm, blinded])])),
    );
    return this.store.whole(() => {
      const { changes } = this.store.run("INSERT OR IGNORE INTO issued (digest) VALUES (?)", digest);
      if (changes > 0) pay(asked.reduce((sum, { velm }) => sum + velm, 0));
      return asked.map(({ blinded }, at) => {
        const signature = keys[at]?.sign(blinded);
        if (!signature) throw new Refusal(400, "bad_request", { field: "b" });
        return signature;
      });
    });
  }

  #spend(coin: Given): number {
    // A coin can be written in several ways, and is one coin by what it says.
    const [message, signature] = ["m", "s"].map((name) => orNone(() => unb64u(coin.text(name, 500))));
    const velm = message && orNone(() => worthOf(message));
    const isSigned = velm && signature && this.#keys.get(velm)?.hasSigned(message, signature);
    if (!isSigned) throw new Refusal(400, "bad_coin");
    const sql = "INSERT OR IGNORE INTO spent_coins (digest) VALUES (?)";
    if (this.store.run(sql, sha256(message)).changes === 0) throw new Refusal(409, "spent");
    return velm;
  }
}
