import {
  constants,
  createPrivateKey,
  generateKeyPairSync,
  type KeyObject,
  privateDecrypt,
} from "node:crypto";
import { orNone } from "#core/or-none.ts";
import type { Relay } from "../relay.ts";
import type { Calls } from "../server/calls.ts";
import { Refusal } from "../server/refusal.ts";
import { day } from "../server/times.ts";
import { lastingValue } from "./lasting-values.ts";

const bits = 2048;
const largestBatch = 200;
/** For batches of one or two, so that the own number can be published after a lookup has used up the day. */
const reserve = 10;

/** Signs blinded phone numbers. The daily budget is all that keeps anybody from trying every number there is. */
export class BlindSigner {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/discovery/key": (call) => {
      this.relay.tokens.caller(call);
      return { n: this.#key().export({ format: "jwk" }).n ?? "", e: 65_537 };
    },

    "POST /api/discovery/blind_sign": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const blinded = call.body.texts("blinded", largestBatch, bits);
      this.#spend(account, blinded.length);
      const key = this.#key();
      return { sigs: blinded.map((text) => sign(key, Buffer.from(text, "base64url"))) };
    },
  };

  #spend(account: string, count: number): void {
    const { clock, limits, store } = this.relay;
    const today = Math.floor(clock.now() / day);
    const sql = "SELECT used FROM signing_budgets WHERE account = ? AND day = ?";
    const used = (store.get<{ used: number }>(sql, account, today)?.used ?? 0) + count;
    const budget = limits.signaturesPerDay;
    if (used > budget + (count <= 2 ? reserve : 0)) throw new Refusal(429, "budget", { budget });
    store.run(
      "INSERT OR REPLACE INTO signing_budgets (account, day, used) VALUES (?, ?, ?)",
      account,
      today,
      used,
    );
  }

  #key(): KeyObject {
    const make = () =>
      generateKeyPairSync("rsa", { modulusLength: bits })
        .privateKey.export({ type: "pkcs8", format: "pem" })
        .toString();
    return createPrivateKey(lastingValue(this.relay.store, "discovery key", make));
  }
}

/** Null for what isn't a number below the modulus. */
function sign(key: KeyObject, blinded: Buffer): string | null {
  if (blinded.length !== bits / 8) return null;
  return (
    orNone(() => privateDecrypt({ key, padding: constants.RSA_NO_PADDING }, blinded).toString("base64url")) ??
    null
  );
}
