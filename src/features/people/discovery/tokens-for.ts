import type { AppState } from "#core/hall.ts";
import { Pace } from "#core/pace.ts";
import { RsaBssaBlinding, type RsaKey } from "#crypto/discovery/blind-rsa.ts";
import { type DiscSecret, secretOf, signedMessageOf } from "#crypto/discovery/number-box.ts";

/** The most that the relay signs at once. */
export const batchSize = 200;

/** Has the relay sign one batch of numbers blindly. Gives nothing for a number whose signature doesn't hold. */
export async function tokensFor(
  { clock, relay }: AppState,
  key: RsaKey,
  numbers: readonly string[],
): Promise<(DiscSecret | undefined)[]> {
  // Each number takes about a millisecond, and the window has to stay alive.
  const pace = new Pace(clock);
  const blindings = [];
  for (const number of numbers) {
    await pace.turn();
    blindings.push(RsaBssaBlinding.blind(key, signedMessageOf(number), { deterministic: true }));
  }
  const answers = await relay.blindSign(blindings.map(({ blindedB64 }) => blindedB64));
  const secrets = [];
  for (const [at, { ctx }] of blindings.entries()) {
    await pace.turn();
    const signature = ctx.finalize(answers[at] ?? "");
    secrets.push(signature && secretOf(signature));
  }
  return secrets;
}
