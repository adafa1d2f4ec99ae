import type { AppState } from "#core/hall.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { notOnline, refusalText, slowDown } from "../service/refusal-texts.ts";
import type { Acting } from "../state/acting.ts";

/** What the user reads of a refusal, by its code. */
export interface Refusals {
  readonly texts: Readonly<Record<string, string>>;
  other(code: string): string;
}

/** Signs and asks as the owner of a profile. `day` is today, for what holds for a day. */
export interface Owner extends Pick<Acting, "api" | "ask"> {
  readonly day: string;
  sign(text: string): string;
}

const everywhere = {
  rate_limited: slowDown,
  offline: notOnline,
  stale: "Check the date and time on this device, then try again.",
};

/** Asks the service for something that only the owner of a profile may, or gives what went wrong. */
export async function asOwner<Result>(
  app: AppState,
  echo: PublicEcho,
  { other, texts }: Refusals,
  ask: (owner: Owner) => Promise<Result>,
): Promise<{ readonly result: Result; readonly err?: undefined } | { readonly err: string }> {
  const keys = app.zidure.verification.echoOwnerKeys(echo);
  if (!keys) return { err: notOnline };
  const sign = (text: string) => EchoPublicCrypto.sign(keys.pair, text);
  try {
    return {
      result: await ask({
        api: keys.api,
        ask: keys.ask,
        day: EchoPublicCrypto.utcDay(app.connection.toldByRelay),
        sign,
      }),
    };
  } catch (error) {
    return { err: refusalText(app, error, { ...everywhere, ...texts }, other) };
  }
}
