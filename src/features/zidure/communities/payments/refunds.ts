import { JsonObject } from "#core/json-object.ts";
import { type CoinRequest, coinRequestOf } from "../../wallet/new-coins.ts";

/** Coins that a community owes the user. It is asked for just these until they are there. */
export interface Refund {
  readonly community: string;
  /** Which of the user's marks has paid. */
  readonly r: number;
  readonly request: CoinRequest;
}

/** Fails for whatever isn't one. */
export function refundOf(stored: unknown): Refund {
  const json = new JsonObject(stored);
  return {
    community: json.text("community"),
    r: json.integer("r"),
    request: coinRequestOf(json.get("request")),
  };
}
