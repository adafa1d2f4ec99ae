import { asText } from "#core/json.ts";
import { type RsaKey, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import { type Asked, asked, exchange } from "./asked.ts";
import { EchoApiError } from "./echo-api-error.ts";

/** The only calls that say who asks: the relay signs tokens blindly, so that nobody can tell whose they are. */
export const tokenCalls = {
  key: () => keyAt("GET /api/echo_attune/key"),
  attuneSign: (blinded: readonly string[]) => signedAt("POST /api/echo_attune/sign", "attune", blinded),
  hypeKey: () => keyAt("GET /api/echo_hype/key"),
  hypeSign: (blinded: readonly string[]) => signedAt("POST /api/echo_hype/sign", "hype", blinded),
};

/** Nothing when the relay gives none that can be used. */
function keyAt(to: string): Asked<RsaKey | undefined> {
  return async (service) => {
    const { json, status } = await exchange(service, { to, as: "account" });
    return status === 200 ? readRsaKey(json ?? {}) : undefined;
  };
}

/** One answer for each, in their order; nothing where the relay has signed none. */
function signedAt(to: string, name: string, blinded: readonly string[]): Asked<(string | undefined)[]> {
  const sign = asked(name, { to, as: "account", body: { blinded }, unread: true }, ({ sigs }) =>
    blinded.map((_, at) => (Array.isArray(sigs) ? asText(sigs[at]) : undefined)),
  );
  return async (service) => {
    try {
      return await sign(service);
    } catch (error) {
      if (error instanceof EchoApiError && error.status === 429)
        throw new EchoApiError(`${name}_budget`, 429);
      throw error;
    }
  };
}
