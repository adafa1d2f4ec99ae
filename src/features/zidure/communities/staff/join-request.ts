import { asTexts } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";

/** Somebody who wants to be let in. */
export interface JoinRequest {
  /** Their mark in the community, and the box to which its key is sealed. */
  readonly member: string;
  readonly box: string;
  readonly note: string;
  /** Who they are, sealed once for each of the staff. */
  readonly who: readonly string[];
  readonly at: number;
  /** "requested", or "paid" for whoever has paid or had a code, and needs nobody's consent. */
  readonly state: string;
}

const mostWho = 16;

export const JoinRequest = {
  /** Fails for whatever isn't one. */
  fromJson(value: unknown): JoinRequest {
    const json = new JsonObject(value);
    return {
      member: json.text("member"),
      box: json.textOrNone("box") ?? "",
      note: json.textOrNone("note") ?? "",
      who: asTexts(json.get("who")).slice(0, mostWho),
      at: json.numberOrNone("at") ?? 0,
      state: json.textOrNone("state") ?? "",
    };
  },
};
