import type { AppState } from "#core/hall.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";

/**
 * Takes what the relay says of an account's keys. A bundle with another identity key than the known one is somebody
 * else's: nothing of it is taken, and the result is false.
 */
export async function learnBundle(app: AppState, peer: string, bundle: KeyBundle): Promise<boolean> {
  const { peerKeys } = app;
  const { identity_key: key } = bundle;
  await followIfMoved(app, peer, bundle);
  if (!peerKeys.peerIdKeys.has(peer)) peerKeys.learnPeerIdKey(peer, key);
  if (key && key !== peerKeys.peerIdKeys.get(peer)) {
    if (!peerKeys.admitsIdKey(peer, key)) peerKeys.refusePublishedIdKey(peer);
    return false;
  }
  peerKeys.learnPeerSigningKey(peer, bundle.signing_key);
  await peerKeys.learnPeerPq(peer, bundle);
  return true;
}

/**
 * Other keys than the known ones are right when the peer has moved to new recovery words. Gives whether that is so, and
 * fails when the relay doesn't tell.
 */
export async function followIfMoved(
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
