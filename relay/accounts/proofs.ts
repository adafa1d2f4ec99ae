import { asTexts, readJsonList } from "#core/json.ts";
import type { Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";

/** Far more moves to new words than anybody makes. */
const mostFormer = 100;

/**
 * What shows a device that an order to erase itself comes from the account's owner. A device that has missed moves to new words
 * believes only in a proof from the keys that it has, so there is one for each. They are kept as a JSON list, and a single one as
 * it is.
 */
export function readProofs(body: Given): string | undefined {
  const proof = body.maybeText("proof");
  const given = body.has("former") ? body.texts("former", mostFormer) : [];
  // A device may know former keys without their proofs, and nobody is kept from deleting their account by that.
  const former = given.filter((one) => /^[\da-f]{64}$/.test(one));
  return proof && former.length > 0 ? JSON.stringify([proof, ...former]) : proof;
}

/** As devices get them. */
export function shownProofs(kept: string): Fields {
  const [proof = kept, ...former] = asTexts(readJsonList(kept));
  return { proof, ...(former.length > 0 && { former }) };
}
