/*
 * Runs `applyRotationChain` over a table of cases, each with what is known of a peer, the
 * statements handed over and the steps that should be applied or frozen. The title of a case is
 * also its account, so all of them share one phone without touching each other's rows.
 */
import { expect, test } from "vitest";
import { rotationStatement } from "#crypto/identity/rotation.ts";
import type { PeerRotation } from "#records/peer.ts";
import { phones } from "#test/phone.ts";
import { applyRotationChain, readChain } from "./rotation-chain.ts";

/** A move from the keys of one number to those of the next. */
function move(seq: number, lane: "fast" | "slow" = "fast") {
  // `move(2)` leads from "key1" to "key2". Another lane gives another message, and so another
  // hash, for the same step.
  const [old, next] = [`key${seq - 1}`, `key${seq}`];
  const msg = rotationStatement.message({
    ...{ account: "peer", seq, prev: "-", lane, deviceId: "-", at: 0 },
    ...{ oldIdentityKey: "-", oldSigningKey: old, oldPqHash: "-" },
    ...{ newIdentityKey: "-", newSigningKey: next, newPqHash: "-" },
  });
  return { msg };
}

const hashOf = (entry: { msg: string }) => readChain([entry])[0]?.hash ?? "";
const seenUpTo = (last: number) => {
  const steps = Array.from({ length: last }, (_, index) => index + 1);
  return Object.fromEntries(steps.map((seq) => [seq, hashOf(move(seq))]));
};
/**
 * `prev` is the hash of the step reached, not of the one before it: `at(2)` holds the hash of
 * `move(2)` and has seen steps 1 and 2.
 */
const at = (seq: number): PeerRotation => ({ seq, prev: hashOf(move(seq)), seen: seenUpTo(seq) });

interface Case {
  /** The signing key that is known. */
  key?: string;
  known?: PeerRotation;
  /**
   * In any order, and also with entries that are no statements.
   */
  chain: { msg?: unknown }[];
  applied?: number[];
  frozen?: number;
  /**
   * The row expected afterwards, where it differs from `known`.
   */
  baseline?: PeerRotation;
}

/**
 * A freeze goes before everything else: with steps 1, 2 and a second 2, not even step 1 is
 * applied.
 */
const cases: [string, Case][] = [
  ["takes each step after the one before", { key: "key0", chain: [move(2), move(1)], applied: [1, 2] }],
  [
    "begins where the known key is",
    { key: "key2", chain: [move(1), move(2), move(3)], applied: [3], baseline: at(2) },
  ],
  ["goes on behind what it has", { key: "key1", known: at(1), chain: [move(1), move(2)], applied: [2] }],
  ["has nothing to do at the end", { key: "key1", known: at(1), chain: [move(1)] }],
  ["stops before a gap", { key: "key0", chain: [move(1), move(3)], applied: [1] }],
  [
    "stops at a step that is refused",
    { key: "key2", known: at(2), chain: [move(3), move(4), move(5)], applied: [3] },
  ],
  ["takes no foreign chain", { key: "other", chain: [move(1), move(2)] }],
  ["waits for a key", { chain: [move(1)] }],
  [
    "freezes when one step is two moves",
    { key: "key0", chain: [move(1), move(2), move(2, "slow")], frozen: 2 },
  ],
  [
    "freezes when a step has changed",
    { key: "key1", known: at(1), chain: [move(1, "slow"), move(2)], frozen: 1 },
  ],
  [
    "passes over what is no statement",
    { key: "key0", chain: [{}, { msg: "velmura.rotate.v1|" }, move(1)], applied: [1] },
  ],
];

test("a peer's keys move only along the chain that they are on, one step after the other", async () => {
  const [{ app }] = await phones(1);
  const { peerRotations, peerSigningKeys } = app.rows;
  for (const [what, { key, known, chain, applied = [], frozen, baseline }] of cases) {
    if (key) peerSigningKeys.set(what, key);
    if (known) peerRotations.set(what, known);
    const steps: number[] = [];
    const freezes: number[] = [];
    const count = await applyRotationChain(app, what, chain, {
      // Step 4 is the one refused, so in the case with steps 3, 4 and 5 the last is never applied,
      // though it is in order.
      check: async ({ fields }) => (fields.seq === 4 ? undefined : "green"),
      apply: async ({ fields }) => void steps.push(fields.seq),
      freeze: async (seq) => void freezes.push(seq),
    });
    expect([count, steps, freezes], what).toEqual([applied.length, applied, frozen ? [frozen] : []]);
    // `apply` only collects numbers here, so applied steps don't move the row. It changes just
    // where the chain is entered at a known key without a row.
    expect(peerRotations.get(what), what).toEqual(baseline ?? known);
  }
});
