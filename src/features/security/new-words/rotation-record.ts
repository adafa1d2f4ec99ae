import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, asText, readJsonObject, readTime } from "#core/json.ts";
import { type RotationLane, rotationStatement } from "#crypto/identity/rotation.ts";

/**
 * A move to new words, as this device keeps it until it has taken them into use: one that it has asked for itself, or that
 * another device has made, and whose words the user has typed here.
 */
export interface RotationRecord {
  readonly mnemonic: string;
  /** The PIN's, as the new words make it and the relay has it. For typed words, the sign-in asks for the PIN. */
  readonly verifier?: string | undefined;
  /**
   * Each PIN that was chosen here since, in the same form, found by the verifier that the words in force make. Without the digits,
   * nobody could make it later.
   */
  readonly pins?: Readonly<Record<string, string>>;
  readonly seq: number;
  readonly lane: string;
  /** When it was prepared. */
  readonly at: number;
  /** The relay has taken it under this id. */
  readonly id?: string;
  readonly commit_at?: string;
}

/**
 * From when the words of this record may have taken the place of the old ones. One that was asked for here can be stopped until then;
 * words that the user has typed belong to a move that is complete.
 */
export function inForceFrom({ at, commit_at, lane, verifier }: RotationRecord): number {
  if (verifier === undefined) return at;
  // When the relay's answer was lost, only the length of the wait is known.
  const { lanes } = rotationStatement;
  return readTime(commit_at) ?? at + 1000 * (lanes[lane as RotationLane] ?? lanes.slow);
}

/** Nothing for what can't be read. */
export function readRotationRecord(stored: string | undefined): RotationRecord | undefined {
  const json = readJsonObject(stored ?? "");
  const mnemonic = asText(json?.mnemonic);
  const verifier = asText(json?.verifier);
  if (!json || !mnemonic) return undefined;
  const id = asText(json.id);
  const commitAt = asText(json.commit_at);
  const pins = Object.entries(asObject(json.pins) ?? {}).flatMap(([now, next]) => {
    const text = asText(next);
    return text ? [[now, text] as const] : [];
  });
  return {
    mnemonic,
    verifier,
    lane: asText(json.lane) ?? "slow",
    seq: asInteger(json.seq) ?? 0,
    at: asInteger(json.at) ?? 0,
    pins: Object.fromEntries(pins),
    ...(id && { id }),
    ...(commitAt && { commit_at: commitAt }),
  };
}

/** A move that the relay holds, whichever device has asked for it. */
export interface PendingRotation {
  readonly id: string;
  readonly device: string | undefined;
  readonly commitAt: number | undefined;
  readonly lane: string | undefined;
}

/** As the relay tells of it. */
export function readPending(value: unknown): PendingRotation | undefined {
  const json = asObject(value);
  const id = asText(json?.id);
  if (!json || !id) return undefined;
  return { id, device: asText(json.device), commitAt: readTime(json.commit_at), lane: asText(json.lane) };
}

export function keepRotationRecord({ secureStore }: AppState, record: RotationRecord): Promise<void> {
  return secureStore.rotationPending.save(JSON.stringify(record));
}

/** The relay has taken this device's request. */
export async function adoptRotation(
  app: AppState,
  record: RotationRecord,
  pending: PendingRotation | undefined,
): Promise<void> {
  if (!pending) return;
  const { commitAt, id } = pending;
  const when = commitAt && { commit_at: new Date(commitAt).toISOString() };
  await keepRotationRecord(app, { ...record, id, ...when });
}
