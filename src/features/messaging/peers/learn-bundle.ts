import type { AppState } from "#core/hall.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";

/** Takes what the relay says of an account's keys. An identity key that is known already never changes by it. */
export async function learnBundle({ peerKeys }: AppState, peer: string, bundle: KeyBundle): Promise<void> {
  if (!peerKeys.peerIdKeys.has(peer)) peerKeys.learnPeerIdKey(peer, bundle.identity_key);
  peerKeys.learnPeerSigningKey(peer, bundle.signing_key);
  await peerKeys.learnPeerPq(peer, bundle);
}
