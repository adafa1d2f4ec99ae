/*
 * Runs `applyRotationChain` over a table of chains, each with the key and record that a phone
 * holds for the peer beforehand. Six generated identities give five signed moves, and the cases
 * pick, reorder, double or spoil these. The callbacks for applying and freezing only write down
 * step numbers, so a case is judged by the count returned, by these two lists and by the rotation
 * record left behind. All cases share one phone, one after the other.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { rotationStatement } from "#crypto/identity/rotation.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { PeerRotation } from "#records/peer.ts";
import { phones } from "#test/phone.ts";
import { applyRotationChain, readChain } from "./rotation-chain.ts";

/**
 * Identity n is the one held after step n, so six identities make five steps, and 0 is the key
 * before any move.
 */
const identities = Array.from({ length: 6 }, () => VelmuraIdentity.generate());
const keyOf = (step: number) => toBase64(identities[step]?.signingPub ?? new Uint8Array());

/** A move from the keys of one number to those of the next. */
function move(seq: number, lane: "fast" | "slow" = "fast") {
  const from = identities[seq - 1];
  const to = identities[seq];
  // `move(1)` goes from identity 0 to identity 1; steps 0 and 6 lack one end and throw.
  if (!from || !to) throw new Error("no such step");
  return rotationStatement.build({ account: "peer", seq, prev: "-", lane, at: 0, from, to });
}

const [one, two, three, four, five] = [1, 2, 3, 4, 5].map((seq) => move(seq));
/**
 * Signed once and shared by the cases. The `?? []` only satisfies the type, as no step is
 * undefined here.
 */
const chainTo = [one, two, three, four, five].flatMap((step) => step ?? []);
const step = (seq: number) => chainTo[seq - 1] ?? {};
/** Somebody else has written it, for the same keys. */
const madeUp = (seq: number) => ({ ...move(seq, "slow"), sig_old_ed: toBase64(new Uint8Array(64)) });

/**
 * Taken through `readChain`, so it is the same hash that the chain is compared by.
 */
const hashOf = (seq: number) => readChain([step(seq)])[0]?.hash ?? "";
const seenUpTo = (last: number) =>
  Object.fromEntries(chainTo.slice(0, last).map((_, index) => [index + 1, hashOf(index + 1)]));
/**
 * `prev` is the hash of step `seq` itself: `at(2)` has the hash of step 2 there, and those of 1
 * and 2 in `seen`.
 */
const at = (seq: number): PeerRotation => ({ seq, prev: hashOf(seq), seen: seenUpTo(seq) });

interface Case {
  /** The signing key that is known, by its number. */
  key?: number;
  known?: PeerRotation;
  chain: object[];
  applied?: number[];
  frozen?: number;
  /**
   * The record expected afterwards when the peer was only now found on the chain. Without it,
   * `known` has to be unchanged.
   */
  baseline?: PeerRotation;
}

/**
 * With key 2, no record and steps 1 to 3, step 2 is the last that leads to the known key: the
 * baseline becomes `at(2)`, and only step 3 is applied.
 */
const cases: [string, Case][] = [
  ["takes each step after the one before", { key: 0, chain: [step(2), step(1)], applied: [1, 2] }],
  ["begins where the known key is", { key: 2, chain: chainTo.slice(0, 3), applied: [3], baseline: at(2) }],
  ["goes on behind what it has", { key: 1, known: at(1), chain: [step(1), step(2)], applied: [2] }],
  ["has nothing to do at the end", { key: 1, known: at(1), chain: [step(1)] }],
  ["stops before a gap", { key: 0, chain: [step(1), step(3)], applied: [1] }],
  ["stops at a step that is refused", { key: 2, known: at(2), chain: chainTo.slice(2), applied: [3] }],
  ["takes no foreign chain", { key: 5, chain: [step(1), step(2)] }],
  ["waits for a key", { chain: [step(1)] }],
  ["freezes when one step is two moves", { key: 0, chain: [step(1), step(2), move(2, "slow")], frozen: 2 }],
  ["freezes when a step has changed", { key: 1, known: at(1), chain: [move(1, "slow"), step(2)], frozen: 1 }],
  [
    "isn't stopped by what nobody has signed",
    { key: 1, known: at(1), chain: [madeUp(1), madeUp(2), step(2), madeUp(2)], applied: [2] },
  ],
  [
    "passes over what is no statement",
    { key: 0, chain: [{}, { msg: "velmura.rotate.v1|" }, step(1)], applied: [1] },
  ],
];

test("a peer's keys move only along the chain that they are on, one step after the other", async () => {
  const [{ app }] = await phones(1);
  const { peerRotations, peerSigningKeys } = app.rows;
  for (const [what, { key, known, chain, applied = [], frozen, baseline }] of cases) {
    // Both entries are overwritten for every case, even with undefined, or the case before would
    // leak into this one.
    peerSigningKeys.set("peer", key === undefined ? undefined : keyOf(key));
    peerRotations.set("peer", known);
    const steps: number[] = [];
    const freezes: number[] = [];
    const count = await applyRotationChain(app, "peer", chain as Record<string, unknown>[], {
      // Step 4 is refused, which ends the run, so step 5 isn't reached though it is in the chain.
      check: async ({ fields }) => (fields.seq === 4 ? undefined : "green"),
      apply: async ({ fields }) => void steps.push(fields.seq),
      freeze: async (seq) => void freezes.push(seq),
    });
    expect([count, steps, freezes], what).toEqual([applied.length, applied, frozen ? [frozen] : []]);
    // `apply` stores nothing here, so steps taken don't move the record on.
    expect(peerRotations.get("peer"), what).toEqual(baseline ?? known);
  }
});
