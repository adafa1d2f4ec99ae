import type { AppState } from "#core/hall.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";

/**
 * Takes what the relay says of an account's keys. A bundle with another identity key than the known one is somebody
 * else's: nothing of it is taken, and the result is false.
 */
export async function learnBundle({ peerKeys }: AppState, peer: string, bundle: KeyBundle): Promise<boolean> {
  const { identity_key: key } = bundle;
  if (!peerKeys.peerIdKeys.has(peer)) peerKeys.learnPeerIdKey(peer, key);
  if (key && key !== peerKeys.peerIdKeys.get(peer)) {
    if (!peerKeys.admitsIdKey(peer, key)) peerKeys.refusePublishedIdKey(peer);
    return false;
  }
  peerKeys.learnPeerSigningKey(peer, bundle.signing_key);
  await peerKeys.learnPeerPq(peer, bundle);
  return true;
}
