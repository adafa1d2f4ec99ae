import type { Json } from "./platform.ts";

/**
 * Long work on the sealed archives of backups, done in a thread beside the files and the history. Neither messages nor
 * files cross the bridge.
 */
export interface Archives {
  /** Fails when anything but a file that went meanwhile can't be read. Leaves no archive then. */
  write(job: ArchiveToWrite): Promise<WrittenArchive>;
  /** What was last sent of a chain; nothing for a file that this key doesn't open. */
  chainIn(job: { state: string; key: string }): Promise<ChainFacts | undefined>;
  /** Puts a copy of a chain's new state in the place of its old one, once its archive has arrived. */
  keepState(job: { from: string; to: string }): Promise<void>;
  /** Checks and opens a backup, and changes nothing. */
  read(job: ArchivesToRead): Promise<ReadArchives>;
  /** Says what this device holds, for another one of the user. */
  manifest(job: ManifestToMake): Promise<void>;
  /** Writes what the device that sent this manifest lacks. */
  writeDelta(job: DeltaToWrite): Promise<WrittenDelta>;
  /** Adds what is missing. It keeps it in portions, and a second try completes what one that was cut off has left. */
  restore(job: ArchivesToRestore): Promise<RestoredArchives>;
  /** Opens what somebody else has backed up, for reading alone: nothing of it is written to the disk. Close it. */
  openForeign(job: ForeignBackups): Promise<ForeignArchive>;
}

export interface ForeignBackups {
  /** How long the backups are, by their chains. Where two hold the same message, that of the later one counts. */
  chains: number[][];
  /** The text of the key that has sealed them. */
  key: string;
  /** Gives a part of one of them, from a byte up to another one. They are counted through all chains. */
  read: (backup: number, from: number, to: number) => Promise<Uint8Array>;
  signal?: AbortSignal;
}

/** All that its owner's devices have backed up. They may have written anything into it. */
export interface ForeignArchive {
  /** Which of the backups could be opened. */
  readonly opened: readonly number[];
  /** The chat in which something was written last comes first. */
  readonly chats: readonly ForeignChat[];
  /** The oldest first. */
  messages(chat: string): Promise<ForeignMessage[]>;
  close(): Promise<void>;
}

export interface ForeignChat {
  readonly id: string;
  readonly title: string;
  /** How many messages it has, and the time of the last one. */
  readonly count: number;
  readonly last: number;
}

export type ForeignKind = "photo" | "video" | "voice" | "file";

export interface ForeignMessage {
  readonly id: string;
  readonly text: string;
  readonly mine: boolean;
  /** Where neither that nor the chat tells who wrote it: what was filed in a notebook, and what others wrote in a group. */
  readonly writer: string | undefined;
  readonly time: number;
  readonly deleted: boolean;
  readonly edited: boolean;
  /** None for a plain text. */
  readonly kind: ForeignKind | undefined;
  readonly mediaName: string | undefined;
  readonly mediaKey: string | undefined;
  /** Where its file lies, if the backups have it. */
  readonly file: ForeignFile | undefined;
}

export interface ForeignFile {
  readonly backup: number;
  readonly at: number;
  readonly length: number;
}

/** The encrypted history of an account, as it lies on the disk. */
export interface HistoryFile {
  slot: string;
  key: string;
}

export interface ArchiveToWrite {
  path: string;
  /** The text of the key that seals it. */
  key: string;
  history: HistoryFile;
  /** The folder of the account's files. */
  root: string;
  /** The header, but for its messages and files. */
  fields: Record<string, Json>;
  /** Whether files travel too. */
  media: boolean;
  /** The files that belong to no message. */
  files: ListedFile[];
  /** The id of the chain that this archive begins. */
  begins?: string;
  /** In its place: the state of a chain, which this archive goes on with what has changed since. */
  since?: string;
  /** Where the chain's new state is written. */
  state?: string;
  startedAt: number;
  /** How many bytes its place takes. It fails where its files don't fit beside the messages, and its filler ends there. */
  most?: number;
  signal?: AbortSignal;
}

/** A file, and what the archive says of it. */
export interface ListedFile {
  path: string;
  cat: FileKind;
  role?: string;
  who?: string;
  k?: string | null;
}

export const fileKinds = ["media", "files", "profile", "recordings", "transcripts"] as const;
export type FileKind = (typeof fileKinds)[number];

export interface WrittenArchive {
  /** In bytes. */
  size: number;
  chats: number;
  messages: number;
  files: number;
  bytesOfFiles: number;
  /** Messages and files that the archive lacks, since the disk is damaged there. */
  unread: number;
  /** Nothing has changed since the chain's last archive, and no file was left. */
  unchanged: boolean;
}

export interface ChainFacts {
  chain: string;
  /** 0 after its first archive. */
  seq: number;
  baseAt: number;
  baseBytes: number;
  deltaBytes: number;
}

export interface ManifestToMake {
  history: HistoryFile;
  /** What people call this device. */
  device: string;
  /** The account whose chat stays where it is. */
  official: string;
  /** The folder of the account's files. */
  root: string;
  /** The names of the recorded calls. */
  recordings: string[];
  /** Gets the JSON text in pieces: a whole one can be too large for one call, and would hold up the window. */
  take: (piece: Uint8Array) => Promise<void>;
}

export interface DeltaToWrite extends Pick<ArchiveToWrite, "history" | "path" | "root" | "signal"> {
  /** Gives the pieces of what that device holds, by their numbers, and nothing after the last one. */
  manifest: (piece: number) => Promise<Uint8Array | undefined>;
  official: string;
  /** Strangers who wait for an answer: their chats stay here. */
  requests: string[];
  /** By their names. */
  recordings: Record<string, Json>;
  /** Lists of wire ids, by their chats. */
  withdrawn: Record<string, Json>;
  /** The texts of the keys. `shared` opens on all devices of the account, `words` on those that have the words. */
  keys: { shared: string; words: string | undefined };
  now: number;
}

export type WrittenDelta =
  /** "unreadable": the manifest is none. "no key": the other device is too old for this one. */
  | { nothing: "lacking" | "unreadable" | "no key" }
  | { nothing?: never; messages: number; files: number; recordings: number };

export interface ArchivesToRead {
  /** One archive, or those of a chain from its first one on. */
  paths: string[];
  /** Keys that may open it, the likeliest first. */
  keys: string[];
  history: HistoryFile;
  signal?: AbortSignal;
}

/** "gap": the archives aren't one chain from its beginning on. */
export type ArchiveProblem = "missing" | "unopened" | "damaged" | "gap";

export type ReadArchives =
  /** `whole`: so many of them, from the first one on, can be restored without the others. */
  | { problem: ArchiveProblem; detail: string; whole: number }
  | {
      problem?: never;
      /** The header, but for its messages and files. Nobody has checked what it holds. */
      fields: Record<string, Json>;
      /** Its chats, by the ids that they have in it. */
      chats: Map<string, PlacedChat>;
      /** Of the keys that were tried, the one that opened `fields`. */
      openedWith: string;
      /** It is a chat that was exported, and no backup. */
      ofOneChat: boolean;
      /** The largest numbers in the ids of its messages: of those written on a device, and of those that came to it. */
      largest: { local: number; placed: number };
      /** Wire ids of messages that were still on their way then, and aren't here. */
      unsent: string[];
    };

export interface PlacedChat {
  /** The id that it has here. */
  id: string;
  /** It isn't here yet. */
  isNew: boolean;
}

export interface ArchivesToRestore extends ArchivesToRead {
  /** The folder of the account's files. */
  root: string;
  /** Messages whose time is over are left out. */
  now: number;
  /**
   * Another device of the user has sent it: what was deleted or cleared here doesn't come back, and only chats that get a
   * message are begun.
   */
  delta?: { official: string };
  /** Told which share of it is done, from 0 to 1. */
  onDone?: (share: number) => void;
}

export interface RestoredArchives {
  /** Messages that it held, and how many of them weren't here. */
  messages: number;
  added: number;
  /** Files that were written. */
  files: number;
  /** Pictures of people and groups. Whoever asked deletes those that it has no use for. */
  faces: RestoredFace[];
}

export interface RestoredFace {
  role: string | undefined;
  who: string | undefined;
  path: string;
  /** The key that opens it. */
  k: string | undefined;
  /** It was written now, and wasn't here before. */
  isNew: boolean;
}
