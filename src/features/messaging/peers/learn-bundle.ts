import type { AppState } from "#core/hall.ts";
import type { PeerPq } from "#crypto/identity/pq-prekeys.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { shortId } from "#platform/log-text.ts";

/** What the relay says of an account's keys, as far as it is believed. Sessions with an account begin with nothing else. */
export interface LearntBundle {
  readonly published: KeyBundle;
  /** The post-quantum prekey, when its signatures hold. */
  readonly pq: PeerPq | undefined;
}

/**
 * Takes what the relay says of an account's keys. A bundle with an identity key that can't be the account's is somebody else's:
 * nothing of it is taken, and there is no result. Nor is there one when the peer has just moved to other keys, since all sessions
 * with them end then: the next answer will do.
 */
export async function learnBundle(
  app: AppState,
  peer: string,
  bundle: KeyBundle,
): Promise<LearntBundle | undefined> {
  const { contacts, log, peerKeys, program } = app;
  const { identity_key: key } = bundle;
  if (contacts.isOfficial(peer) && key !== program.build.official.identityKey) {
    log("security", "official_pin_mismatch", { from: shortId(peer) });
    return undefined;
  }
  const hasMoved = await followIfMoved(app, peer, bundle);
  if (key && !peerKeys.admitsIdKey(peer, key)) {
    peerKeys.refusePublishedIdKey(peer);
    return undefined;
  }
  peerKeys.learnPeerIdKey(peer, key);
  // In this order: once the signing key is pinned, the identity key can't change any more.
  peerKeys.learnPeerSigningKey(peer, bundle.signing_key);
  const pq = await peerKeys.learnPeerPq(peer, bundle);
  return hasMoved ? undefined : { published: bundle, pq };
}

/**
 * Other keys than the known ones are right when the peer has moved to new recovery words. Gives whether that is so, and
 * fails when the relay doesn't tell.
 */
async function followIfMoved(
  { peerKeys, peerMoves }: AppState,
  peer: string,
  { identity_key: identityKey, signing_key: signingKey }: KeyBundle,
): Promise<boolean> {
  const known = peerKeys.peerSigningKeys.get(peer);
  const isOther =
    known !== undefined &&
    ((identityKey && !peerKeys.admitsIdKey(peer, identityKey)) || (signingKey && signingKey !== known));
  return Boolean(isOther) && (await peerMoves.follow(peer, { force: true })) > 0;
}
