import type { AppState } from "#core/hall.ts";
import { asText } from "#core/json.ts";
import { type RotationFields, rotationStatement } from "#crypto/identity/rotation.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { shortId } from "#platform/log-text.ts";
import type { PeerRotation } from "#records/peer.ts";

/** A move takes a day at least. */
const mostSteps = 200;

/** One statement of a chain, as the relay gave it. */
export interface RotationEntry {
  readonly fields: RotationFields;
  readonly hash: string;
  readonly entry: Readonly<Record<string, unknown>>;
}

/** What is done with the steps of a chain. */
export interface RotationMoves {
  /** Gives how far a step can be trusted; nothing refuses it. */
  check(step: RotationEntry): Promise<string | undefined>;
  apply(step: RotationEntry, trust: string): Promise<void>;
  freeze(seq: number): Promise<void>;
}

type ChainPlace =
  | { at: "forked"; seq: number }
  /** The peer's keys aren't known yet, or the chain has nothing to do with them. */
  | { at: "unknown" | "not_on_chain" }
  /** `baseline` is there when the peer was found on the chain just now. */
  | { at: "found"; seq: number; baseline?: PeerRotation };

/** Follows a peer's moves from where the peer stands, each only after the one before. Gives how many were taken. */
export async function applyRotationChain(
  app: AppState,
  peer: string,
  entries: readonly Readonly<Record<string, unknown>>[],
  moves: RotationMoves,
): Promise<number> {
  const { log, peerKeys } = app;
  const { peerRotations, peerSigningKeys } = peerKeys;
  const chain = genuineSteps(readChain(entries), peer, peerSigningKeys.get(peer));
  const place = placeOnChain(chain, peerRotations.get(peer) ?? {}, peerSigningKeys.get(peer));
  if (place.at === "forked") await moves.freeze(place.seq);
  if (place.at === "not_on_chain") log("security", "rot_refused", { peer: shortId(peer), why: place.at });
  if (place.at !== "found") return 0;
  if (place.baseline) {
    await peerKeys.noteRotation(peer, place.baseline);
    log("security", "rot_baseline", { peer: shortId(peer), seq: place.seq });
  }
  for (let seq = place.seq + 1; ; seq++) {
    const step = chain.find(({ fields }) => fields.seq === seq);
    const trust = step && (await moves.check(step));
    if (!step || trust === undefined) return seq - place.seq - 1;
    await moves.apply(step, trust);
  }
}

/** The statements of an account, in the relay's order. What can't be read is no statement. */
export function readChain(entries: readonly Readonly<Record<string, unknown>>[]): RotationEntry[] {
  return entries.slice(0, mostSteps).flatMap((entry) => {
    const msg = asText(entry.msg);
    const fields = msg === undefined ? undefined : rotationStatement.parse(msg);
    return msg !== undefined && fields ? [{ fields, hash: shaHex(msg), entry }] : [];
  });
}

/**
 * The steps that the known key, or one that it leads to or comes from, has truly signed. Anybody can write statements, and
 * would otherwise stop all that is sent to the peer with two for one step.
 */
function genuineSteps(
  chain: readonly RotationEntry[],
  account: string,
  signingKey: string | undefined,
): readonly RotationEntry[] {
  const genuine = new Set<RotationEntry>();
  const known = new Set(signingKey ? [signingKey] : []);
  // `known` grows while it is gone through.
  for (const key of known) {
    for (const step of chain) {
      const { fields } = step;
      if (genuine.has(step) || fields.account !== account.toLowerCase()) continue;
      if (fields.oldSigningKey !== key && fields.newSigningKey !== key) continue;
      if (!rotationStatement.verify(step.entry)) continue;
      genuine.add(step);
      known.add(fields.oldSigningKey).add(fields.newSigningKey);
    }
  }
  return chain.filter((step) => genuine.has(step));
}

/** Where a peer stands on its chain. It has to lead to the signing key that this device knows, or start from it. */
function placeOnChain(
  chain: readonly RotationEntry[],
  known: PeerRotation,
  signingKey: string | undefined,
): ChainPlace {
  const { seen = {} } = known;
  const forked = chain.find(
    ({ fields: { seq }, hash }) =>
      (seen[seq] ?? hash) !== hash || chain.some((other) => other.fields.seq === seq && other.hash !== hash),
  );
  if (forked) return { at: "forked", seq: forked.fields.seq };
  if (known.seq !== undefined) return { at: "found", seq: known.seq };
  if (!signingKey) return { at: "unknown" };
  const last = chain.findLast(({ fields }) => fields.newSigningKey === signingKey);
  if (last) {
    const { seq } = last.fields;
    const passed = chain.filter(({ fields }) => fields.seq <= seq);
    const hashes = Object.fromEntries(passed.map(({ fields, hash }) => [fields.seq, hash]));
    return { at: "found", seq, baseline: { seq, prev: last.hash, seen: { ...seen, ...hashes } } };
  }
  const first = chain.some(({ fields }) => fields.seq === 1 && fields.oldSigningKey === signingKey);
  return first ? { at: "found", seq: 0 } : { at: "not_on_chain" };
}
