import type { Permit } from "../chains/deletion.ts";

/** A folder, a server or a service that keeps backups. It is built for each use and remembers nothing in between. */
export interface BackupDestination {
  readonly kind: string;
  /** One that can't, such as a mailbox, is neither searched nor pruned. */
  readonly canList: boolean;
  /** Proves that the place can be reached and written to. */
  check(): Promise<void>;
  /** The newest first. Empty files don't count: they are what a full disk or a crash leaves of a backup. */
  list(): Promise<RemoteBackup[]>;
  /** Stores this file of Velmura's under this name, whole or not at all. */
  upload(path: string, name: string, onProgress?: OnProgress): Promise<void>;
  /** Fills this file of Velmura's with the whole backup. */
  download(backup: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void>;
  /** So many of its first bytes, which tell whose it is. Without it, only this account has any backups there. */
  readStart?(backup: RemoteBackup, length: number): Promise<Uint8Array>;
  delete(backup: RemoteBackup, permit: Permit): Promise<void>;
  /** Whether changes may follow a whole backup there. Only one that may refuse them has to say. */
  keepsChains?(): Promise<boolean>;
  /** Only devices of this user have backups there, and it keeps the newest chain of each, whatever the plan says. */
  readonly keepsNewest?: boolean;
}

/** In bytes. It must return quickly. */
export type OnProgress = (done: number, total: number) => void;

/** One file that a place keeps. */
export interface RemoteBackup {
  readonly name: string;
  /** 0 where the place doesn't say. */
  readonly size: number;
  /** As the place tells it. */
  readonly created?: number | undefined;
  /** What the place itself calls it, if it has names of its own. */
  readonly id?: string | undefined;
}

export type BackupDestCode =
  | "network"
  | "auth"
  | "config"
  | "refused"
  | "not_found"
  | "space"
  | "too_large"
  | "chain"
  | "cut"
  | "host_key"
  | "tls_reuse"
  | "unavailable"
  | "build"
  | "too_many";

/** A failure that the user is meant to read: its text is a whole sentence. */
export class BackupDestError extends Error {
  override readonly name = "BackupDestError";
  constructor(
    readonly code: BackupDestCode,
    message: string,
  ) {
    super(message);
  }
}
