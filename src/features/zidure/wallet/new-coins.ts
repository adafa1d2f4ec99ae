import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import { type KeptBlinding, keptBlindingOf, RsaBssaBlinding } from "#crypto/discovery/blind-rsa.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { changeFor, newCoin } from "#records/zidure/velm.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import type { VelmInfo } from "../service/velm-calls.ts";
import type { VelmCoin } from "../state/v4-records.ts";

/** A coin that waits for its signature. */
interface NewCoin {
  readonly d: number;
  readonly m: string;
  /** What the service is asked to sign. */
  readonly b: string;
  /** Turns the answer into the signature. Nothing once there is one. */
  readonly blinding?: KeptBlinding;
}

/**
 * A request for coins, with all that it takes to read the answer. It is kept until every coin is there, and made again just
 * as it was: the service takes the money once.
 */
export interface CoinRequest {
  /** The wallet that pays. */
  readonly wallet: string;
  readonly coins: readonly NewCoin[];
}

export function blindsFor(info: VelmInfo | undefined, amount: number): NewCoin[] {
  return changeFor(amount).map((d) => {
    const key = info?.keys.get(`d${d}`);
    if (!key) throw new EchoApiError("wallet_closed", 404);
    const message = newCoin(d);
    const { blindedB64, ctx } = RsaBssaBlinding.blind(key, message);
    return { d, m: b64u(message), b: blindedB64, blinding: ctx.toJson() };
  });
}

/** The coins that an answer has signed, and the request as it is now; nothing of that when all of them are there. */
export function signedCoins(
  request: CoinRequest,
  signatures: readonly (string | undefined)[],
): { coins: VelmCoin[]; rest: CoinRequest | undefined } {
  const coins: VelmCoin[] = [];
  const left = request.coins.map((coin, at): NewCoin => {
    const { b, blinding, d, m } = coin;
    const signature =
      blinding && orNone(() => RsaBssaBlinding.fromJson(blinding).finalize(signatures[at] ?? ""));
    if (!signature) return coin;
    coins.push({ d, m, s: b64u(signature) });
    return { d, m, b };
  });
  const isDone = left.every(({ blinding }) => !blinding);
  return { coins, rest: isDone ? undefined : { ...request, coins: left } };
}

export function coinRequestOf(stored: unknown): CoinRequest {
  const json = new JsonObject(stored);
  const coins = json.list("coins").map((coin): NewCoin => {
    const blinding = keptBlindingOf(coin.get("blinding"));
    const plain = { d: coin.integer("d"), m: coin.text("m"), b: coin.text("b") };
    return blinding ? { ...plain, blinding } : plain;
  });
  return { wallet: json.text("wallet"), coins };
}

/** Requests are told apart by their first coin, which is random. */
export function nameOf({ coins }: CoinRequest): string {
  return coins[0]?.m ?? "";
}
