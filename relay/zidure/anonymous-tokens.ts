import type { IncomingHttpHeaders } from "node:http";
import { day } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256, shaHex } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Relay } from "../relay.ts";
import { BlindKey, blindKeyBits } from "../server/blind-key.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** As base64, what a key signs. Of a longer text, several could be asked for as one. */
const blindedLength = 4 * Math.ceil(blindKeyBits / 24);

/**
 * Lets accounts act on the public side without saying who they are. An account has so many tokens signed, blinded, and
 * shows them later without its own. So their number is limited, and nobody can tell whose one is.
 */
export class AnonymousTokens {
  readonly #attune: BlindKey;
  readonly #hype: BlindKey;

  constructor(private readonly relay: Relay) {
    this.#attune = new BlindKey(relay.store, "attune key");
    this.#hype = new BlindKey(relay.store, "hype key");
  }

  readonly calls: Calls = {
    "GET /api/echo_attune/key": (call) => {
      this.relay.tokens.caller(call);
      return this.#attune.published;
    },
    "POST /api/echo_attune/sign": (call) => {
      const { clock, limits } = this.relay;
      const today = EchoPublicCrypto.utcDay(clock.now());
      return this.#sign(call, this.#attune, "attune", today, limits.attuneTokensPerDay);
    },
    "GET /api/echo_hype/key": (call) => {
      this.relay.tokens.caller(call);
      return this.#hype.published;
    },
    "POST /api/echo_hype/sign": (call) => {
      const { clock, limits } = this.relay;
      const week = EchoPublicCrypto.isoWeek(clock.now());
      return this.#sign(call, this.#hype, "hype", week, limits.hypeTokensPerWeek);
    },
  };

  /** Lets in whoever may read and act in an echo today, and gives what sets their token apart. */
  expectAttune(headers: IncomingHttpHeaders, echo: string): string {
    const token = `${headers["x-velmura-attune"] ?? ""}`;
    const [message = "", signature = ""] = token.split(".");
    const text = this.#signed(this.#attune, message, signature);
    const isDue = this.#near(day).some(
      (at) => text === `velmura-echo-attune-v1:${echo}:${EchoPublicCrypto.utcDay(at)}`,
    );
    if (!isDue) throw new Refusal(401, "bad_token");
    // All tokens of an echo and day have one text. Their salts set them apart, and no padding counts.
    return b64u(unb64u(signature));
  }

  /** Takes a weekly ticket, and gives the key by which it is known once it is spent. */
  expectHype(message: string, signature: string): Uint8Array {
    const text = this.#signed(this.#hype, message, signature);
    const week = /^velmura-echo-hype-v1:(\d{4}-W\d\d):[\w-]{22}$/.exec(text ?? "")?.[1];
    // Last week's hold too, and a client whose clock is ahead begins the next one early.
    const weeks = [...this.#near(day), this.relay.clock.now() - 7 * day].map(EchoPublicCrypto.isoWeek);
    if (!text || !week || !weeks.includes(week)) throw new Refusal(401, "bad_token");
    return sha256(utf8(text));
  }

  #sign(call: Call, key: BlindKey, kind: string, period: string, most: number) {
    const { store, tokens } = this.relay;
    const { account } = tokens.caller(call);
    const blinded = call.body.texts("blinded", 500, blindedLength);
    const batch = shaHex(blinded.join());
    const known = store.get<{ used: number; batch: string | null }>(
      "SELECT used, batch FROM token_budgets WHERE account = ? AND kind = ? AND period = ?",
      account,
      kind,
      period,
    );
    // Whoever asks for the same ones again gets no more tokens by it: the answer was lost.
    if (known?.batch !== batch) {
      const used = (known?.used ?? 0) + blinded.length;
      if (used > most) throw new Refusal(429, "budget", { budget: most });
      store.run(
        "INSERT OR REPLACE INTO token_budgets (account, kind, period, used, batch) VALUES (?, ?, ?, ?, ?)",
        account,
        kind,
        period,
        used,
        batch,
      );
    }
    return { sigs: blinded.map((text) => key.sign(text)) };
  }

  #signed(key: BlindKey, message: string, signature: string): string | undefined {
    return orNone(() => {
      const bytes = unb64u(message);
      return key.hasSigned(bytes, unb64u(signature)) ? fromUtf8(bytes) : undefined;
    });
  }

  /** Clocks differ, also at midnight. */
  #near(span: number): number[] {
    const now = this.relay.clock.now();
    return [now, now - span, now + span];
  }
}
