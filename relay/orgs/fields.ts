import { orNone } from "#core/or-none.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import type { Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** The longest text that is sealed for the directory. */
export const longestSealed = 2000;

/** So many bytes in URL-safe base64, written in the one way that counts: a mark must not pass for two people. */
export function keyIn(given: Given, name: string, size: number): string {
  const text = given.text(name);
  const bytes = orNone(() => unb64u(text));
  if (bytes?.length !== size || b64u(bytes) !== text) throw malformed(name);
  return text;
}

/** The SHA-256 of a code, in hex. */
export function hashIn(given: Given, name: string): string {
  const text = given.text(name);
  if (!/^[0-9a-f]{64}$/.test(text)) throw malformed(name);
  return text;
}

/** Leaves out what there is none of. */
export function present(fields: { [name: string]: Fields[string] | undefined }): Fields {
  return Object.fromEntries(
    Object.entries(fields).filter((field): field is [string, Fields[string]] => (field[1] ?? null) !== null),
  );
}

export function malformed(field: string): Refusal {
  return new Refusal(400, "bad_request", { field });
}
