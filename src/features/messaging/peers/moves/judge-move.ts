import { asText, readTime } from "#core/json.ts";
import { type RotationFields, rotationStatement } from "#crypto/identity/rotation.ts";
import { readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { pqSignedBy } from "#crypto/primitives/signed-by.ts";
import type { DeviceSeen, PeerRotation } from "#records/peer.ts";
import type { RotationEntry } from "./rotation-chain.ts";

/** So long must a device be known, in seconds, before it can speak for its account. */
const knownLongEnough = 3 * 86_400;

/** What is known of the peer who moves. Keys are base64. */
export interface MovingPeer {
  readonly account: string;
  readonly signingKey: string | undefined;
  readonly identityKey: string | undefined;
  readonly pqSigningKey: string | undefined;
  readonly rotation: PeerRotation;
  /** The device that has asked for the move, unless the peer has removed it. */
  readonly device: DeviceSeen | undefined;
}

/** "green": a device that has been known for long has signed for it too. "amber": the old words alone have. */
export type MoveVerdict = { readonly trust: "green" | "amber" } | { readonly why: string };

/** Whether a peer's statement leads on from the keys that are known. */
export function judgeMove({ entry, fields }: RotationEntry, peer: MovingPeer): MoveVerdict {
  const why = faultOf(fields, entry, peer);
  if (why) return { why };
  const { deviceId, lane, at } = fields;
  const { device } = peer;
  const isVouched =
    lane !== "slow" &&
    deviceId !== "-" &&
    device !== undefined &&
    device.t <= at - knownLongEnough &&
    rotationStatement.verify(entry, { devicePub: device.dsk });
  return { trust: isVouched ? "green" : "amber" };
}

function faultOf(
  fields: RotationFields,
  entry: RotationEntry["entry"],
  { account, identityKey, pqSigningKey, rotation, signingKey }: MovingPeer,
): string | undefined {
  const { oldIdentityKey, newIdentityKey, lane } = fields;
  if (!signingKey) return "not_pinned";
  if (fields.account !== account.toLowerCase()) return "account";
  if (fields.oldSigningKey !== signingKey) return "old_keys";
  if (identityKey && identityKey !== oldIdentityKey && identityKey !== newIdentityKey) return "old_keys";
  if (pqSigningKey && rotationStatement.pqHash(pqSigningKey) !== fields.oldPqHash) return "old_keys";
  if (!rotationStatement.verify(entry, { pq: true })) return "sig";
  const text = utf8(asText(entry.msg) ?? "");
  if (pqSigningKey && !pqSignedBy(pqSigningKey, entry.sig_old_pq, text, rotationStatement.pqContext))
    return "sig_pq";
  if (fields.seq !== (rotation.seq ?? 0) + 1) return "seq";
  if (fields.prev !== (rotation.prev ?? "genesis")) return "chain";
  const committedAt = Math.floor((readTime(entry.committed_at) ?? 0) / 1000);
  if (committedAt < fields.at + rotationStatement.lanes[lane]) return "early";
  // Both new keys come from the same words, so one that isn't a key is a fault of its writer.
  return isKey(newIdentityKey) && isKey(fields.newSigningKey) ? undefined : "sig";
}

function isKey(text: string): boolean {
  return readBase64(text)?.length === 32;
}
