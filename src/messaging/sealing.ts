import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Json } from "../records/message.ts";

/** Hides from the relay who wrote an envelope. */
export class Sealing extends Family {
  /** Devices that can have sessions of their own, by account. */
  readonly x3v2Devs = new Map<string, Set<string>>();

  /** The sealed envelope; nothing when it has to go the classic way. */
  async sealFor(_peer: string, _ciphertext: string, _device?: string): Promise<string | undefined> {
    unbuilt();
  }
  /** Why nothing may be sent to this peer while the relay takes sealed envelopes only. */
  async sealBlocker(_peer: string): Promise<string | undefined> {
    unbuilt();
  }
  async openSealed(_envelope: string): Promise<{ from: string; inner: string } | undefined> {
    unbuilt();
  }
  async announceSealedTo(_peer: string): Promise<void> {
    unbuilt();
  }
  learnSealedCtl(_from: string, _control: Json): void {
    unbuilt();
  }
  sealedPeer(_peer: string | undefined): boolean {
    unbuilt();
  }
  resetSealCaches(): void {
    unbuilt();
  }
}
