import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";

/** The body of an envelope, or why there is none. */
export type Opened =
  | { body: Uint8Array; why?: undefined }
  | {
      body?: undefined;
      /**
       * "repeat": it was opened before. "no_session": its first message may still be on its way. "later": it can be
       * opened once this account has moved to its new words. "refused": its sender isn't who it says. "failed": any
       * other reason.
       */
      why: "repeat" | "no_session" | "later" | "refused" | "failed";
    };

export interface OpenOptions {
  /** Asked when the envelope's turn has come: a copy of it may have been opened while it waited. */
  wasOpened?: () => boolean;
  /** Rows for the sessions table, written in one transaction with the session's next state. */
  alongside?: (body: Uint8Array) => ReadonlyMap<string, string>;
}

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
  async ratchetDecrypt(_peer: string, _envelope: string, _options?: OpenOptions): Promise<Opened> {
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
