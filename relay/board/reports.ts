/*
 * Holds the board's key pair for abuse reports, publishes its public half, and uses the secret
 * half to check what reporters send in. A report is read, each of its items is marked as verified
 * or not, and the marked entries are stored as JSON together with the context. The sweep deletes
 * reports once their time is over.
 */
import { randomUUID } from "node:crypto";
import { day } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { fromBase64, toBase64, toHex } from "#crypto/primitives/encoding.ts";
import { type KeyPair, sha256, x25519Pair } from "#crypto/primitives/primitives.ts";
import { frank } from "#crypto/sessions/frank.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { Allowance } from "./allowance.ts";
import { type BoardFile, sweepBoard } from "./board-file.ts";
import { checkItems, type Report, readReport } from "./report.ts";

/** The report sheet promises this. */
const keptFor = 90 * day;

/** Takes reports of abuse, and checks the proofs that come with them. */
export class Reports {
  readonly #key: KeyPair;
  readonly #keyId: string;

  constructor(
    private readonly relay: Relay,
    private readonly file: BoardFile,
    private readonly allowance: Allowance,
  ) {
    const kept = file.prepare<[], { secret: Uint8Array }>("SELECT secret FROM abuse_key").get();
    this.#key = x25519Pair(kept?.secret);
    // The secret has to outlive a restart: proofs are bound to this key's id, and under a new key
    // the old ones would no longer hold.
    if (!kept) file.prepare("INSERT INTO abuse_key (secret) VALUES (?)").run(this.#key.secret);
    this.#keyId = toHex(sha256(this.#key.pub).subarray(0, 4));
  }

  readonly calls: Calls = {
    "GET /api/board/abuse/key": () => ({ kid: this.#keyId, pub: toBase64(this.#key.pub) }),
    "POST /api/board/abuse/report": (call) => this.#take(call),
  };

  sweep(): Pieces {
    return sweepBoard(this.file, "reports WHERE at <= ?", this.relay.clock.now() - keptFor);
  }

  #take({ address, body }: Call): Fields {
    const { accounts, clock, work } = this.relay;
    work.expect(body.maybeObject("pow"));
    const report = readReport(body);
    // The account must be known before `#bindKeysOf` reads its identity key.
    if (!report || !accounts.has(report.about)) throw new Refusal(400, "bad_report");
    const { about, context, reason, reporter, scope } = report;
    const items = checkItems(report, this.#keyId, this.#bindKeysOf(report));
    const verified = items.filter((item) => item.verified).length;
    const counts = { ok: true, total: items.length, context: context.length, verified };
    // Three items with no proof that holds are answered with the counts, but without an id, and
    // nothing is kept or spent. A report of context alone has no items, so it passes and is kept
    // as unproved.
    if (items.length > 0 && verified === 0) return counts;

    const id = randomUUID();
    // Puts items and context into one sequence by the times the report gives.
    const entries = JSON.stringify([...items, ...context].sort((a, b) => a.at - b.at));
    this.allowance.spend(address, entries);
    this.file
      .prepare(
        `INSERT INTO reports (id, at, reporter, about, reason, scope, entries)
          VALUES (@id, @at, @reporter, @about, @reason, @scope, @entries)`,
      )
      .run({ id, at: clock.now(), reporter, about, reason, scope, entries });
    return { ...counts, id };
  }

  /** The keys with which the reported account has bound its proofs: another one before each move to new words. */
  #bindKeysOf({ about }: Report): Uint8Array[] {
    const { keys, rotations } = this.relay;
    // A key that can't be used drops out alone, and the others are still tried.
    return [keys.of(about).identityKey, ...rotations.leftBy(about)]
      .map((key) => orNone(() => frank.bindKey(this.#key, fromBase64(key), this.#keyId)))
      .filter((key) => key !== undefined);
  }
}
