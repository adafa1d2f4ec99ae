import { day, minute } from "#core/durations.ts";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { keyBox } from "#crypto/primitives/key-box.ts";
import { randomLetters, sameBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import { lastingValue } from "../server/disk/lasting-values.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";

/** What turns the verification of mobile numbers on. */
export interface NumberRule {
  /** Where users send their SMS. */
  readonly number: string;
  /** The secret with which the SMS gateway hands in what arrives there. */
  readonly secret: string;
  /** The X25519 key, in base64, to which numbers are sealed. The relay can't open them. */
  readonly escrowPub: string;
  /** "ceremony" where the private key is split so that whoever runs the relay can't use it alone. */
  readonly kind?: string | undefined;
  /** The data region of all accounts that have none of their own. */
  readonly region?: "in" | undefined;
}

const codeLasts = 15 * minute;
const codesPerDay = 3;

/** Has accounts of the data region "in" prove a mobile number by one SMS, where whoever runs the relay must. */
export class NumberCheck {
  constructor(
    private readonly relay: Relay,
    readonly rule: NumberRule | undefined,
  ) {}

  readonly calls: Calls = {
    "GET /api/in/verify/status": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const number = this.rule?.number ?? null;
      return { ...this.#mode, state: this.#stateOf(account), required: this.#isRequired(account), number };
    },

    "POST /api/in/verify/start": (call) => {
      const { clock, store, tokens } = this.relay;
      const { account } = tokens.caller(call);
      if (!this.rule) throw new Refusal(403, "not_open");
      const state = this.#stateOf(account);
      const now = clock.now();
      if (state === "verified") return { state };
      const { number } = this.rule;
      const told = (code: string, madeAt: number) => {
        return { state, number, body: `VELMURA ${code}`, expires_at: iso(madeAt + codeLasts) };
      };
      store.run("DELETE FROM verify_codes WHERE made_at <= ?", now - day);
      const given = store.all("SELECT 1 FROM verify_codes WHERE account = ?", account).length;
      // The answer with the last one may have been lost, and there are only three a day. The third is told as long as it counts.
      const last = store.get<{ code: string; made_at: number }>(
        "SELECT code, made_at FROM verify_codes WHERE account = ? AND NOT used AND made_at > ? ORDER BY made_at DESC",
        account,
        now - (given < codesPerDay ? codeLasts / 2 : codeLasts),
      );
      if (last) return told(last.code, last.made_at);
      if (given >= codesPerDay) throw new Refusal(429, "too_many");
      const code = randomLetters("ABCDEFGHJKMNPQRSTVWXYZ23456789", 12);
      store.run("INSERT INTO verify_codes (code, account, made_at) VALUES (?, ?, ?)", code, account, now);
      return told(code, now);
    },

    "POST /api/in/verify/sim_changed": (call) => {
      const { account } = this.relay.tokens.caller(call);
      this.relay.store.run("UPDATE verified_numbers SET paused = 1 WHERE account = ?", account);
      return {};
    },

    // For the SMS gateway.
    "POST /api/in/verify/sms": ({ body, headers }) => {
      const { clock, store, tokens } = this.relay;
      if (!this.rule || !sameBytes(digestOf(tokens.of(headers) ?? ""), digestOf(this.rule.secret)))
        throw new Refusal(401, "unauthorized");
      const from = body.text("from");
      const code = /VELMURA\s+(\w{12})/.exec(body.text("text").toUpperCase())?.[1] ?? "";
      if (!/^\+\d{7,15}$/.test(from)) throw new Refusal(400, "bad_number");
      const live = store.get<{ account: string }>(
        "SELECT account FROM verify_codes WHERE code = ? AND NOT used AND made_at > ?",
        code,
        clock.now() - codeLasts,
      );
      if (!live) throw new Refusal(404, "no_code");
      const sealed = toBase64(keyBox.seal(utf8(from), fromBase64(this.rule.escrowPub), "velmura-number-v1"));
      store.run("UPDATE verify_codes SET used = 1 WHERE code = ?", code);
      store.run(
        "INSERT OR REPLACE INTO verified_numbers (account, sealed, paused) VALUES (?, ?, 0)",
        live.account,
        sealed,
      );
      return {};
    },
  };

  /** What anybody may know. Without a rule the key is one whose private half was never kept. */
  get health(): Fields {
    const pub =
      this.rule?.escrowPub ?? lastingValue(this.relay.store, "escrow key", () => toBase64(x25519Pair().pub));
    return { ...this.#mode, pub };
  }

  refuseUnverified(account: string): void {
    if (this.#isRequired(account) && this.#stateOf(account) !== "verified")
      throw new Refusal(403, "verify_number");
  }

  get #mode(): Fields {
    return { mode: this.rule ? "on" : "off", kind: this.rule?.kind ?? "beta" };
  }

  #isRequired(account: string): boolean {
    return this.rule !== undefined && this.relay.accounts.regionOf(account) === "in";
  }

  #stateOf(account: string): string {
    const row = this.relay.store.get<{ paused: number }>(
      "SELECT paused FROM verified_numbers WHERE account = ?",
      account,
    );
    if (!row) return "none";
    return row.paused ? "paused" : "verified";
  }
}
