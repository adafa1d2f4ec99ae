import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Json } from "../records/message.ts";

/** A peer's post-quantum prekey whose signatures hold. */
export interface PeerPq {
  spk: Uint8Array;
  id: string;
}

/** What is known of the keys of peers, and whether they may be trusted. */
export class PeerKeys extends Family {
  /** X25519 identity keys, by account. Keys are base64. */
  readonly peerIdKeys = new Map<string, string>();
  /** Ed25519. */
  readonly peerSigningKeys = new Map<string, string>();
  /** ML-DSA-65. */
  readonly peerPqSigningKeys = new Map<string, string>();

  learnPeerIdKey(_peer: string, _key: string | undefined): void {
    unbuilt();
  }
  learnPeerSigningKey(_peer: string, _key: string): void {
    unbuilt();
  }
  learnPeerPq(_peer: string, _bundle: Json): PeerPq | undefined {
    unbuilt();
  }
  async publishPqPrekey(): Promise<void> {
    unbuilt();
  }
  async depublishPqPrekey(): Promise<void> {
    unbuilt();
  }
}
