import { RsaBssaBlinding, type RsaKey } from "#crypto/discovery/blind-rsa.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { RelayUnauthorized } from "#net/api/relay-errors.ts";
import type { EchoApi } from "./echo-api.ts";
import { EchoApiError, notConnected } from "./echo-api-error.ts";

type Signer = (blinded: string[]) => Promise<(string | undefined)[]>;

/**
 * Has the relay sign what it can't read. It knows how many tokens an account got, and never which. This one opens one
 * echo for one day.
 */
export async function mintAttune(api: EchoApi, scope: string, day: string): Promise<string> {
  const [token] = await minted(() => api.key(), api.attuneSign, [`velmura-echo-attune-v1:${scope}:${day}`]);
  if (!token) throw new EchoApiError("attune_failed", 500);
  return token;
}

/** Tokens for the weekly boosts of posts. There may be fewer than asked for. */
export function mintHype(api: EchoApi, count: number, week: string): Promise<string[]> {
  const messages = Array.from(
    { length: count },
    () => `velmura-echo-hype-v1:${week}:${b64u(randomBytes(16))}`,
  );
  return minted(() => api.hypeKey(), api.hypeSign, messages);
}

async function minted(
  keyOf: () => Promise<RsaKey | undefined>,
  sign: Signer,
  messages: readonly string[],
): Promise<string[]> {
  try {
    const key = await keyOf();
    if (!key) throw new EchoApiError("no_key", 503);
    const blindings = messages.map((message) => RsaBssaBlinding.blind(key, utf8(message)));
    const answers = await sign(blindings.map(({ blindedB64 }) => blindedB64));
    return blindings.flatMap(({ ctx }, at) => {
      const signature = ctx.finalize(answers[at] ?? "");
      return signature ? `${b64u(utf8(messages[at] ?? ""))}.${b64u(signature)}` : [];
    });
  } catch (error) {
    throw error instanceof RelayUnauthorized ? notConnected() : error;
  }
}
