import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import {
  type KeptBlinding,
  keptBlindingOf,
  RsaBssaBlinding,
  type RsaKey,
} from "#crypto/discovery/blind-rsa.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { RelayUnauthorized } from "#net/api/relay-errors.ts";
import type { EchoApi } from "./echo-api.ts";
import { EchoApiError, notConnected } from "./echo-api-error.ts";

/** A token that waits for its signature. Asked for again, it is the same one, and the relay counts it once. */
export interface UnsignedToken {
  readonly m: string;
  /** What the relay is asked to sign. */
  readonly b: string;
  /** Turns the answer into the signature. */
  readonly blinding: KeptBlinding | undefined;
}

export function unsignedTokenOf(stored: unknown): UnsignedToken {
  const json = new JsonObject(stored);
  return { m: json.text("m"), b: json.text("b"), blinding: keptBlindingOf(json.get("blinding")) };
}

/**
 * Has the relay sign what it can't read. It knows how many tokens an account got, and never which. This one opens one
 * echo for one day.
 */
export async function mintAttune(api: EchoApi, scope: string, day: string): Promise<string> {
  const unsigned = await blinded(() => api.key(), [`velmura-echo-attune-v1:${scope}:${day}`]);
  const [token] = await signed(api.attuneSign, unsigned);
  if (!token) throw new EchoApiError("attune_failed", 500);
  return token;
}

/** Tokens for the weekly boosts of posts, for `signHype`. */
export function newHype(api: EchoApi, count: number, week: string): Promise<UnsignedToken[]> {
  const messages = Array.from(
    { length: count },
    () => `velmura-echo-hype-v1:${week}:${b64u(randomBytes(16))}`,
  );
  return blinded(() => api.hypeKey(), messages);
}

/** Has tickets for Amplifies signed. There may be fewer than asked for. */
export function signHype(api: EchoApi, unsigned: readonly UnsignedToken[]): Promise<string[]> {
  return signed(api.hypeSign, unsigned);
}

async function blinded(
  keyOf: () => Promise<RsaKey | undefined>,
  messages: readonly string[],
): Promise<UnsignedToken[]> {
  const key = await keyOf().catch(unconnected);
  if (!key) throw new EchoApiError("no_key", 503);
  return messages.map((message) => {
    const { blindedB64, ctx } = RsaBssaBlinding.blind(key, utf8(message));
    return { m: b64u(utf8(message)), b: blindedB64, blinding: ctx.toJson() };
  });
}

async function signed(
  sign: (blinded: string[]) => Promise<(string | undefined)[]>,
  unsigned: readonly UnsignedToken[],
): Promise<string[]> {
  const answers = await sign(unsigned.map(({ b }) => b)).catch(unconnected);
  return unsigned.flatMap(({ blinding, m }, at) => {
    const signature =
      blinding && orNone(() => RsaBssaBlinding.fromJson(blinding).finalize(answers[at] ?? ""));
    return signature ? `${m}.${b64u(signature)}` : [];
  });
}

function unconnected(error: unknown): never {
  throw error instanceof RelayUnauthorized ? notConnected() : error;
}
