/** What the machine gives to whoever writes and reads archives. All of it blocks, and so belongs into a thread. */
export interface ArchiveMachine {
  /** "write" begins an empty file. Fails with "missing" for one that isn't there. */
  open(path: string, how: "read" | "write"): BlockingFile;
  /** The length of a file; nothing when there is none. */
  sizeOf(path: string): number | undefined;
  remove(path: string): void;
  /** How many bytes can still be written beside this file. */
  roomAt(path: string): number;
  /** A path for a file that isn't complete yet. What a crash leaves there is removed at the next start. */
  scratch(): string;
  /** Moves complete files to their places, each whole and safe from a crash. */
  settle(files: readonly { from: string; to: string }[]): Promise<void>;
  /** AES-256-GCM, piece by piece. What `pass` gives is valid until the next call. */
  seal(key: Uint8Array, nonce: Uint8Array): { pass(plain: Uint8Array): Uint8Array; tag(): Uint8Array };
  /** After the last piece, `isSound` tells whether this key has sealed it and nothing was changed. */
  unseal(
    key: Uint8Array,
    nonce: Uint8Array,
    tag: Uint8Array,
  ): { pass(sealed: Uint8Array): Uint8Array; isSound(): boolean };
  /** SHA-256 in lower-case hex. */
  shaHex(text: string): string;
  random(length: number): Uint8Array;
  /** Lets an abort, and other jobs, get their turn. */
  turn(): Promise<void>;
}

export interface BlockingFile {
  readonly size: number;
  /** Up to so many bytes, fewer at the end. They are valid until the next read. */
  read(from: number, length: number): Uint8Array;
  write(at: number, bytes: Uint8Array): void;
  close(): void;
}
