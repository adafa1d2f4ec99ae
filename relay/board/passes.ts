import { minute } from "#core/durations.ts";
import { b64u, toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes, randomLetters, sameBytes } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { iso } from "../server/times.ts";
import { type BoardFile, sweepBoard } from "./board-file.ts";

const gateLifetime = 10 * minute;
const gatePause = 30_000;
const triesPerGate = 5;
const passLifetime = 25 * minute;
const usesPerPass = 3;

/**
 * Shows that a post comes from somebody with an account, without keeping which. A gate sends a code to the account's
 * devices; whoever brings it back gets a pass.
 */
export class Passes {
  readonly #gates: ShortLived<{ readonly otp: Uint8Array; tries: number }>;
  /** When the next gate may be opened. By account and address, so that a stranger can't keep the owner waiting. */
  readonly #pauses: ShortLived<number>;

  constructor(
    private readonly relay: Relay,
    private readonly file: BoardFile,
  ) {
    this.#gates = new ShortLived(relay.clock, gateLifetime);
    this.#pauses = new ShortLived(relay.clock, gatePause);
  }

  readonly calls: Calls = {
    "POST /api/board/gate/start": (call) => this.#start(call),
    "POST /api/board/gate/confirm": ({ body }) => this.#confirm(body),
  };

  /** Takes one use of the pass in this body, and keeps the post with it: both happen, or neither. */
  spendOn(body: Given, keep: () => void): void {
    const spend = this.file.prepare(
      "UPDATE passes SET uses = uses - 1 WHERE digest = ? AND uses > 0 AND until > ?",
    );
    this.file.transaction(() => {
      const { changes } = spend.run(digestOf(body.textOrEmpty("pass")), this.relay.clock.now());
      if (changes === 0) throw new Refusal(403, "bad_pass");
      keep();
    })();
  }

  sweep(): Pieces {
    return sweepBoard(this.file, "passes WHERE until <= ?", this.relay.clock.now());
  }

  /** An unknown account gets a gate too, so that the answer doesn't tell who has one. */
  #start({ address, body }: Call): Fields {
    const { clock, online, work } = this.relay;
    work.expect(body.maybeObject("pow"));
    const account = body.text("account");
    // Any other purpose would let a stranger put notices into somebody's official chat.
    if (body.text("purpose") !== "app") throw new Refusal(400, "bad_purpose");
    const now = clock.now();
    const asker = `${address} ${account}`;
    const next = this.#pauses.get(asker);
    if (next !== undefined) throw new Refusal(429, "wait", { retry_after: Math.ceil((next - now) / 1000) });
    this.#pauses.set(asker, now + gatePause);

    const gate = b64u(randomBytes(18));
    const otp = randomLetters("0123456789", 6);
    this.#gates.set(gate, { otp: digestOf(otp), tries: triesPerGate });
    const ticket = toHex(randomBytes(4));
    online.emit(account, "verify:code", {
      ticket,
      otp,
      purpose: "app",
      gate,
      until: iso(now + gateLifetime),
    });
    return { gate };
  }

  #confirm(body: Given): Fields {
    const id = body.text("gate");
    const gate = this.#gates.get(id);
    if (!gate) throw new Refusal(410, "expired");
    const isRight = sameBytes(gate.otp, digestOf(body.textOrEmpty("otp")));
    if (isRight || --gate.tries === 0) this.#gates.take(id);
    if (!isRight) throw new Refusal(403, "bad_code");

    const pass = b64u(randomBytes(32));
    const until = this.relay.clock.now() + passLifetime;
    this.file
      .prepare("INSERT INTO passes (digest, uses, until) VALUES (?, ?, ?)")
      .run(digestOf(pass), usesPerPass, until);
    return { pass, until: iso(until), uses: usesPerPass };
  }
}
