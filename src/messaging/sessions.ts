import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";

/** The ratchets, one for each device of each peer. */
export class Sessions extends Family {
  /** Runs one action after the other for the same address. */
  async withRatchet<T>(_address: string, _action: () => Promise<T>): Promise<T> {
    unbuilt();
  }
  /** Over the account-level session; nothing when there can't be one now. */
  async ratchetEncrypt(
    _peer: string,
    _body: Uint8Array,
    _options?: { handshake?: boolean },
  ): Promise<string | undefined> {
    unbuilt();
  }
  async ratchetEncryptToDevice(
    _peer: string,
    _device: string,
    _ik: Uint8Array,
    _spk: Uint8Array,
    _body: Uint8Array,
    _options?: { handshake?: boolean; rekey?: boolean },
  ): Promise<string | undefined> {
    unbuilt();
  }
  /** For whoever already stands in the queue of the address. */
  async ratchetEncryptToDeviceLocked(
    _peer: string,
    _device: string,
    _ik: Uint8Array,
    _spk: Uint8Array,
    _body: Uint8Array,
    _options?: { handshake?: boolean; rekey?: boolean },
  ): Promise<string | undefined> {
    unbuilt();
  }
  async maybeRekey(_peer: string, _device: string): Promise<void> {
    unbuilt();
  }
  async reinitDevice(_peer: string, _device: string): Promise<void> {
    unbuilt();
  }
  postQuantumWith(_peer: string | undefined): boolean | undefined {
    unbuilt();
  }
}
