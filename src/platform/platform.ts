import type { Argon2Job } from "#crypto/identity/pin-stretch.ts";
import type { Position } from "#records/cards/location.ts";
import type { Picture } from "#records/media/picture.ts";
import type { EventLog } from "#storage/event-log.ts";
import type { MessageStore } from "#storage/message-store.ts";
import type { RowFile } from "#storage/rows/row-file.ts";
import type { Archives } from "./archives.ts";
import type { Clock } from "./clock.ts";
import type { Biometrics, Passkeys, Vault } from "./credentials.ts";
import type { Rtc } from "./rtc.ts";
import type { UpiPayment } from "./upi-link.ts";

/**
 * Everything that Velmura asks of the machine it runs on. Node.js serves it directly; a page keeps what a
 * browser does well and asks the host for the rest. What crosses the bridge is plain data: numbers, texts,
 * bytes, lists and simple objects, and functions or signals as arguments or one level inside them.
 */
export interface Platform {
  readonly can: Abilities;
  readonly device: Device;
  readonly clock: Clock;
  readonly files: Files;
  readonly exports: Exports;
  readonly backupFolders: BackupFolders;
  readonly streams: Streams;
  readonly secrets: Secrets;
  readonly vault: Vault;
  readonly passkeys: Passkeys;
  readonly biometrics: Biometrics;
  readonly http: Http;
  readonly net: Net;
  readonly servers: OwnServers;
  readonly jobs: Jobs;
  readonly seals: Seals;
  readonly archives: Archives;
  readonly tasks: Tasks;
  readonly installer: Installer;
  readonly notices: Notices;
  readonly doNotDisturb: DoNotDisturb;
  readonly contacts: SystemContacts;
  readonly background: Background;
  readonly desk: Desk;
  readonly pictures: Pictures;
  readonly facePhotos: FacePhotos;
  readonly videos: Videos;
  readonly cameras: Cameras;
  /** Only a window has one. */
  readonly safetyRunner?: SafetyRunner;
  /** Only a window has one. */
  readonly codeReader?: () => CodeReader;
  /** Only a device with SIM cards has it. */
  readonly telephony?: Telephony | undefined;
  /** Only a device with a speech engine has it. */
  readonly speech?: Speech;
  /** Only a device on which applications can take payments has it. */
  readonly checkout?: Checkout;
  readonly microphone: Microphone;
  readonly rtc: Rtc;
  readonly speaker: Speaker;
  readonly locator: Locator;
  readonly power: Power;
  readonly front: Front;
  readonly display: Display;
  readonly deepLinks: DeepLinks;
  readonly handedFiles: HandedFiles;
  /**
   * The encrypted history of one account slot, which runs in a thread beside its file. Each call gives a new one
   * and ends the one before, so that late work of one account can't write into the next. The open account's stays while another one
   * is seen to `beside` it.
   */
  messageStore(slot: string, beside?: boolean): Remote<MessageStore>;
  /**
   * What an account keeps by person or chat, in a file and a thread of its own, which never waits for the history's. Each call ends the one
   * before, as with `messageStore`.
   */
  rowFile(slot: string, beside?: boolean): Remote<RowFile>;
  /** Never fails. What could tell of people or keys is taken out, but ids are for the caller to shorten. */
  log(category: string, event: string, fields?: Fields): void;
  /** All that was logged in this run, by page, host and background work alike. */
  readonly eventLog: Omit<Remote<EventLog>, "log">;
}

/** What this machine can do. Ask here, never which system it is. */
export interface Abilities {
  readonly notify: boolean;
  readonly clipboard: boolean;
  readonly share: boolean;
  /** Velmura can install a newer build of itself. */
  readonly install: boolean;
}

export interface Device {
  /** What people read in a list of their devices: "Linux PC", "Mac", "Windows PC". */
  readonly name: string;
  /** What a sentence calls it: "computer". */
  readonly word: string;
  readonly language: string;
}

export type Json = string | number | boolean | null | Json[] | { [key: string]: Json };
export type Fields = { [key: string]: Json | undefined };

/** The methods of `T`, made asynchronous, as they are when called in another thread or process. */
export type Remote<T> = {
  [K in keyof T as T[K] extends (...args: never[]) => unknown ? K : never]: T[K] extends (
    ...args: infer A
  ) => infer R
    ? (...args: A) => Promise<Awaited<R>>
    : never;
};

/**
 * What every layer below the application throws. `code` is for programs, the text for the log.
 * Network failures keep the words that the reachability check looks for.
 */
export class PlatformError extends Error {
  override readonly name = "PlatformError";
  constructor(
    readonly code: PlatformErrorCode,
    message: string,
    /** What the server said: the HTTP status that refused a WebSocket, or the number of another refusal. */
    readonly status?: number,
  ) {
    super(message);
  }
}

/** For whatever the user can mend: they are told to make room, or it is tried again. */
export function isFullDisk(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "full";
}

export type PlatformErrorCode =
  | "missing"
  | "exists"
  | "outside"
  | "full"
  | "damaged"
  | "too-long"
  | "not-available"
  | "aborted"
  | "timeout"
  | "unanswered"
  | "lookup"
  | "reset"
  | "refused"
  | "tls"
  | "denied"
  | "untrusted"
  | "answered"
  | "gone"
  | "over"
  | "failed";

/**
 * A file in `support` of this name says that what was kept on this computer can't be opened any more, and was set aside. Whoever has
 * read that removes it.
 */
export const setAsideMark = "set-aside";

/** Files inside Velmura's own folder; nothing outside it can be reached. Paths are absolute, with "/". */
export interface Files {
  readonly documents: string;
  readonly support: string;
  read(path: string): Promise<Uint8Array>;
  /** Puts the whole file in place at once and on disk: a crash leaves the old one or the new one. */
  write(path: string, data: Uint8Array, how?: { exclusive?: boolean }): Promise<void>;
  /** Streams a file of the user's into an empty one that is there. What has come before a failure stays in it. */
  copyIn(path: string, file: ChosenFile, how?: CopyWatch): Promise<void>;
  append(path: string, data: Uint8Array): Promise<void>;
  /** "write" empties an existing file, "create" refuses one, "change" needs one and keeps what is in it. */
  open(path: string, how: OpenHow): Promise<OpenFile>;
  list(folder: string): Promise<FileFacts[]>;
  stat(path: string): Promise<FileFacts | undefined>;
  rename(from: string, to: string): Promise<void>;
  makeFolder(path: string): Promise<void>;
  /** Removes a file, or a folder with all that is in it. What isn't there is no error. */
  remove(path: string): Promise<void>;
  /** How many bytes are free on their disk, for whatever program takes them. Some disks in a network don't tell: `Infinity`. */
  freeBytes(): Promise<number>;
  /** Does this with the room that is kept for deleting, and then keeps it again. */
  lendRoom(work: () => Promise<void>): Promise<void>;
  /** An address under which this window's pictures and players may read the file, in parts too. */
  addressOf(path: string, contentType: string): Promise<string>;
}

export interface CopyWatch {
  signal?: AbortSignal;
  onCopied?: (bytes: number) => void;
}

export type OpenHow = "read" | "write" | "create" | "change";

export interface OpenFile {
  readonly size: number;
  read(from: number, length: number): Promise<Uint8Array>;
  write(from: number, data: Uint8Array): Promise<void>;
  flush(): Promise<void>;
  close(): Promise<void>;
}

export interface FileFacts {
  name: string;
  kind: "file" | "folder";
  size: number;
  modifiedAt: number;
}

/** The only ways by which a file leaves Velmura's folder. Each `path` names one inside it. */
export interface Exports {
  /** Opens the system's dialog. Nothing when it was closed; fails with "not-available" where there is none. */
  chooseFolder(signal?: AbortSignal): Promise<UserFolder | undefined>;
  /** Copies it under the `savedName` of this name, numbered where that is taken, and gives where it lies. */
  save(path: string, folder: UserFolder, name: string): Promise<string>;
  /**
   * Gives it to the user's program for its extension, which may run it. False when none has taken it. It must be a copy:
   * it is deleted when the window ends.
   */
  open(path: string): Promise<boolean>;
  /**
   * The programs among which the user can choose for files of this type. "asks": the system has a dialog of its own for that.
   * Nothing where neither is to be had.
   */
  openersOf(type: string): Promise<readonly Opener[] | "asks" | undefined>;
  /** Like `open`, with this program of `openersOf`, or with what the user chooses in the system's dialog. */
  openWith(path: string, opener?: string): Promise<boolean>;
  /** Opens the folder of what was just saved there, with that selected. False where nothing does that. */
  reveal(saved: string): Promise<boolean>;
}

/** A program of the user's that opens files. */
export interface Opener {
  readonly id: string;
  readonly name: string;
}

export const usualFolders = ["pictures", "videos", "downloads"] as const;
export type UsualFolder = (typeof usualFolders)[number];
export type UserFolder = UsualFolder | { readonly chosen: string };

/** A folder of the user's that keeps backups. */
export interface BackupFolder {
  readonly path: string;
  /** Proves that the user has chosen it. */
  readonly pass?: string | undefined;
}

/** Reaches backups in folders outside Velmura's, and nothing else there. A `path` names a file inside Velmura's folder. */
export interface BackupFolders {
  /** The folders that other programs usually keep in step with a cloud, as far as they are there. */
  synced(): Promise<SyncedFolder[]>;
  /** Lets a folder that was just chosen in the system's dialog be used from now on, also without a window. */
  passFor(folder: UserFolder): Promise<BackupFolder>;
  /** Without `parents`, it fails where the folder around it is missing. */
  make(folder: BackupFolder, how: { parents: boolean }): Promise<void>;
  tryWriting(folder: BackupFolder): Promise<void>;
  /** None where there is no such folder. One that a Mac keeps only in iCloud has no size. */
  list(folder: BackupFolder): Promise<FileFacts[]>;
  /**
   * The file is there under its name once all of it is on the disk. What was cut off of this device's `own` chains goes first, since
   * it takes room.
   */
  store(path: string, folder: BackupFolder, name: string, how?: StoreOptions): Promise<void>;
  /**
   * One that is only in iCloud comes down first. Then it may fail with "not-available" where the system can't do that, with "refused"
   * where it doesn't begin, and with "timeout".
   */
  fetch(folder: BackupFolder, name: string, path: string, onProgress?: OnCopied): Promise<void>;
  /** So many bytes. Fails with "missing" for one that is only in iCloud. */
  readStart(folder: BackupFolder, name: string, length: number): Promise<Uint8Array>;
  remove(folder: BackupFolder, name: string): Promise<void>;
}

type OnCopied = (done: number, total: number) => void;

export interface StoreOptions {
  readonly onProgress?: OnCopied | undefined;
  readonly own?: readonly string[];
}

export interface SyncedFolder extends BackupFolder {
  readonly app: SyncingApp;
}

export type SyncingApp = "icloud" | "gdrive" | "onedrive" | "dropbox";

/** Lets this window's players read a file that was sealed in chunks, without a plain copy of it. */
export interface Streams {
  open(source: StreamSource): Promise<OpenStream>;
}

export interface StreamSource {
  /** The text of its key. */
  readonly key: string;
  readonly contentType: string;
  /** Sealed files that may hold it or a chunk of it, in the order in which they are tried. They may appear, grow and go. */
  readonly paths: readonly string[];
  /** Gives sealed bytes that no file has, from the first to the last one. */
  readonly fetchRange?: (first: number, last: number) => Promise<Uint8Array>;
}

export interface OpenStream {
  /** Nobody can guess it. */
  readonly address: string;
  close(): Promise<void>;
}

/** One text for each key, sealed on disk. Writes land in the order of the calls and count once they are on disk. */
export interface Secrets {
  readAll(): Promise<[key: string, value: string][]>;
  read(key: string): Promise<string | undefined>;
  write(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** HTTP and WebSockets without a browser's limits: no CORS, no hidden redirects, one's own connections. */
export interface Http {
  /** Gives any status. Redirects are the caller's to follow. */
  send(request: HttpRequest): Promise<HttpAnswer>;
  /** Fails with the status when the server refuses the handshake. */
  webSocket(request: WebSocketRequest): Promise<OpenSocket>;
  /** A client with connections of its own, opened by `dial` when it is given. */
  client(how: { dial?: Dial }): Promise<HttpClient>;
}

export interface HttpClient extends Omit<Http, "client"> {
  close(): Promise<void>;
}

export type Dial = (to: {
  host: string;
  port: number;
  secure: boolean;
  /** Milliseconds until it fails. */
  limit?: number;
  /** Refuses this computer and the user's own network, by whatever name they are called. */
  outside?: boolean;
  /** Ends the connection, also once it is open. */
  until?: AbortSignal | undefined;
}) => Promise<Socket>;

export interface HttpRequest {
  method: string;
  url: string;
  headers?: Record<string, string>;
  body?: Uint8Array;
  /** Sends this part of a file in place of `body`. */
  file?: { path: string; from?: number; length?: number };
  limits?: HttpLimits;
  signal?: AbortSignal;
  /** Told how many bytes of the body the connection has taken, at least every 64 KiB. */
  onSent?: (bytes: number) => void;
}

/** Milliseconds; what isn't given isn't limited. */
export interface HttpLimits {
  connect?: number;
  /** Between two pieces of the request that the connection takes. */
  sending?: number;
  /** From the last byte of the request to the head of the answer. */
  answer?: number;
  /** Between two pieces of the answer. */
  silence?: number;
}

/** Take the body once, in one of the three ways, or close it. */
export interface HttpAnswer {
  readonly status: number;
  readonly headers: Record<string, string>;
  bytes(how?: BodyWatch): Promise<Uint8Array>;
  /**
   * Writes the body into a file from this offset on and gives its length. What has come before a failure stays
   * there, but for a body that is too long.
   */
  save(path: string, how?: BodyWatch & { at?: number }): Promise<number>;
  /** Hands over piece after piece; the next one waits until `take` is done. */
  pieces(take: (piece: Uint8Array) => void | Promise<void>): Promise<void>;
  close(): Promise<void>;
}

export interface BodyWatch {
  /** A body that is longer than this fails with "too-long". */
  most?: number;
  /** Told after each piece how many bytes have come. */
  onReceived?: (bytes: number) => void;
}

export interface WebSocketRequest {
  url: string;
  headers?: Record<string, string>;
  /** After each `silence`, and when the computer's network has changed, the other side is asked for a sign of life. Without one, the connection ends. */
  limits?: { connect?: number; silence?: number };
  signal?: AbortSignal;
  /** When it returns a promise, further messages are slowed down until that settles. */
  onMessage: (data: string | Uint8Array) => unknown;
  /** Told now and then that something comes. A long message takes minutes on a slow line, and is given once it is whole. */
  onPart?: () => void;
}

export interface OpenSocket {
  send(data: string | Uint8Array): Promise<void>;
  close(code?: number, reason?: string): Promise<void>;
  /** Settles when the connection has ended, whoever ended it. Wait for it once: then the socket is forgotten. */
  closed(): Promise<{ code: number; reason: string }>;
}

export interface Net {
  /** Opens a connection to a host by its name. */
  dial: Dial;
  lookUp(host: string): Promise<{ address: string; family: 4 | 6 }[]>;
  /** A TCP connection, or a TLS one whose certificate is checked against `serverName`. */
  connect(to: {
    address: string;
    port: number;
    serverName?: string;
    limit?: number;
    outside?: boolean;
    signal?: AbortSignal;
  }): Promise<Socket>;
  /** Opens a port that the whole network can reach. The system chooses it. */
  listen(): Promise<Listener>;
  /** All but loopback, under the names that phones use: "wlan0", "eth0". */
  interfaces(): Promise<{ name: string; addresses: string[] }[]>;
  /** Whether every byte may cost the user something. Nothing where the system doesn't tell. */
  isMetered(): Promise<boolean | undefined>;
  /**
   * Tells, until the end, whenever the computer has other addresses than before, as in another network or with a VPN. What was connected by
   * an address that is gone has ended then, and the rest may be dead.
   */
  follow(tell: () => void, end: AbortSignal): Promise<void>;
  /** Where this user's own relay is, which runs from now on. */
  ownRelay(): Promise<string>;
}

export interface Listener {
  readonly port: number;
  /** The next connection. Fails with "gone" once it is closed. */
  accept(): Promise<Socket>;
  /** Takes no further connections. Those that were accepted stay open. */
  close(): Promise<void>;
}

export interface Socket {
  readonly remoteAddress: string;
  /** The next piece; nothing at the end. */
  read(): Promise<Uint8Array | undefined>;
  write(data: Uint8Array): Promise<void>;
  /** Goes on with TLS, and checks the certificate against `serverName`. Fails when anything was sent too early. */
  secure(serverName: string, limits?: { handshake?: number }): Promise<void>;
  /** Sends one of Velmura's files, and says that nothing comes after it. Done when the other side has taken it all. */
  sendFile(path: string, how?: FileTransfer): Promise<void>;
  /** Writes all that still comes into one of Velmura's files, and gives its length. */
  saveTo(path: string, how?: FileTransfer): Promise<number>;
  close(): Promise<void>;
}

export interface FileTransfer {
  /** Milliseconds for which nothing may move. */
  silence?: number;
  onProgress?: (bytes: number) => void;
}

/** Protocols of servers that a page can't speak. Whoever the server is, it gets nothing before it has shown itself. */
export interface OwnServers {
  /** Signs in to an SSH server, and opens its files. */
  sftp(to: SftpLogin): Promise<SftpSession>;
  /**
   * Sends one e-mail, or nothing where the connection can't be encrypted. "unanswered" means that the server was there, and may have the
   * letter; "timeout" that it couldn't be reached.
   */
  mail(letter: MailLetter): Promise<void>;
}

export interface SftpLogin {
  readonly host: string;
  readonly port: number;
  readonly user: string;
  readonly password?: string | undefined;
  /** As the text of a key file. */
  readonly privateKey?: string | undefined;
  readonly passphrase?: string | undefined;
  /** Asked with the server's key, as its type and "SHA256:…", before anything is said of the user. */
  readonly trusts: (type: string, fingerprint: string) => Promise<boolean>;
  readonly limits: { connect: number; signIn: number };
  /** Ends the session, whatever it does. */
  readonly until?: AbortSignal | undefined;
}

export interface SftpSession {
  exists(path: string): Promise<boolean>;
  makeFolder(path: string): Promise<void>;
  list(path: string): Promise<{ name: string; size: number; modifiedAt?: number }[]>;
  /** From a file of Velmura's. */
  send(from: string, path: string, how?: FileTransfer): Promise<void>;
  /** Into a file of Velmura's. Gives its length. */
  fetch(path: string, to: string, how?: FileTransfer): Promise<number>;
  /** So many bytes. Fails for a file that has fewer. */
  readStart(path: string, length: number): Promise<Uint8Array>;
  rename(from: string, to: string): Promise<void>;
  remove(path: string): Promise<void>;
  close(): Promise<void>;
}

export interface MailLetter {
  readonly host: string;
  readonly port: number;
  /** TLS from the first byte, in place of one that begins later. */
  readonly ssl: boolean;
  readonly user: string;
  readonly password: string;
  readonly from: string;
  readonly to: string;
  readonly subject: string;
  readonly text: string;
  /** One of Velmura's files, and its name in the letter. */
  readonly attachment?: { path: string; name: string };
  /** Milliseconds for all of it. */
  readonly limit: number;
  /** Ends the sending. */
  readonly until?: AbortSignal | undefined;
}

/** Long work, done in threads beside the files. */
export interface Jobs {
  /** Seals a file and gives the text of its key: in one piece under this key, or else in chunks under a fresh one. */
  sealFile(job: {
    plain: string;
    sealed: string;
    key?: string | undefined;
    signal?: AbortSignal;
  }): Promise<string>;
  /** Opens a file that was sealed in either way into a plain one; leaves none when it fails. */
  openFile(job: { sealed: string; plain: string; key: string; signal?: AbortSignal }): Promise<void>;
  /** Seals anew in chunks what was sealed in one piece, and gives the text of its new key. */
  resealFile(job: { sealed: string; key: string; parts: string; signal?: AbortSignal }): Promise<string>;
  /** Makes one MP4 of a silent video and a sound. Fails with "damaged" when either isn't there. */
  joinTracks(job: { pictures: string; sound: string; joined: string; signal?: AbortSignal }): Promise<void>;
  /** SHA-256 of a file, or with a key of what the sealed file holds, in lower-case hex. */
  digestFile(job: { path: string; key?: string; signal?: AbortSignal }): Promise<string>;
  /** MD5 of a part of a file, in Base64: by this, some servers find out whether all of it has come. It stops no forger. */
  sumPart(job: { path: string; from: number; length: number }): Promise<string>;
  /** Gives the plain size of a sealed file. Fails with "damaged" unless it is whole and its key opens it. */
  checkFile(job: { sealed: string; key: string; signal?: AbortSignal }): Promise<number>;
  /** PBKDF2 with HMAC-SHA-256 to 32 bytes. */
  stretchPin(job: { pin: Uint8Array; salt: Uint8Array; iterations: number }): Promise<Uint8Array>;
  /** The SHA-256 of a large pack in hex, given as its bytes or its path. Fails unless one of these keys has signed it. */
  checkPack(job: { pack: Uint8Array | string; keys: readonly string[] }): Promise<string>;
  /** Argon2id to 32 bytes. */
  argon2id(job: Argon2Job): Promise<Uint8Array>;
  /** Finds the nonce that gives the digest of the challenge so many zero bits, and says how many it tried. */
  solvePowChallenge(job: {
    challenge: string;
    bits: number;
    signal?: AbortSignal;
  }): Promise<{ nonce: string; tries: number }>;
}

/** Seals and opens what has to be in memory, and never holds up the page. What lies on the disk is for `Jobs`. */
export interface Seals {
  /** In one piece, under a fresh key unless one is given. */
  seal(plain: Uint8Array, key?: string): Promise<{ blob: Uint8Array; keyB64: string }>;
  /**
   * Opens what was sealed in one piece or in chunks. Sealed bytes that are `spent` aren't copied: whoever gave them can't
   * use them afterwards.
   */
  open(sealed: Uint8Array, key: string, how?: { spent?: boolean }): Promise<Uint8Array>;
}

/** Work that falls due by the clock, also when no window is open. It is kept over restarts. */
export interface Tasks {
  /** Replaces a task of the same name and slot, unless it is told to keep that. */
  schedule(task: Task, how?: { keepExisting?: boolean }): Promise<void>;
  cancel(task: Pick<Task, "name" | "slot">): Promise<void>;
  /** For an account that leaves this computer. */
  cancelAll(slot: string): Promise<void>;
  /** Sets the handler that runs due tasks, one at a time. A task that fails is tried again later. */
  attend(run: (task: Task) => Promise<void>): Promise<void>;
}

/** The slot of a task that is done for the computer, whichever account is open. It holds up no account's tasks. */
export const noAccount = "*";

export interface Task {
  name: string;
  /** The account that it is done for. */
  slot: string;
  at: number;
  every?: number;
  /** Done in a moment and without the account's history, so it doesn't wait for tasks that may take hours. */
  isBrief?: boolean;
}

/** Replaces the program by a newer build. */
export interface Installer {
  /** Checks the package against the manifest, installs it, and restarts Velmura a moment after it has answered. */
  install(path: string, signed: SignedManifest): Promise<void>;
  /** The SHA-256 of each package that turned out not to run. Such a one isn't installed again. */
  dropped(): Promise<string[]>;
  /** Whether the disk takes one more build. */
  hasRoom(): Promise<boolean>;
}

/** The manifest of a release and its signature file, exactly as they were served. */
export interface SignedManifest {
  manifest: Uint8Array;
  signature: string;
}

export interface Notice {
  id: string;
  /** The account that it is about. */
  slot: string;
  /** Comes back with a tap, and says where that leads. */
  payload: string;
  title: string;
  body: string;
  /** Shown beside the text. */
  picture?: Uint8Array | undefined;
  silent?: boolean;
  /** It doesn't leave the screen by itself. */
  stays?: boolean;
  /** For desktops that treat these in ways of their own. */
  kind?: "message" | "call" | undefined;
  /** What is heard with it where no page plays anything. For a call that goes on until the notice is gone. */
  sound?: NoticeSound | undefined;
  /** At most two. */
  actions?: readonly NoticeAction[];
  /** For a notice without a window: told of its buttons at once, while the response waits for one. */
  chosen?: (action: string) => void;
}

/** One of Velmura's own, a file of the user's, or one of the computer's by its id. */
export type NoticeSound = { readonly asset: string } | { readonly file: string } | { readonly own: string };

/** A button on a notice. It withdraws the notice. */
interface NoticeAction {
  id: string;
  title: string;
  /** It brings the window to the front, as a tap does. Other buttons leave it where it is. */
  opens?: boolean;
  /** The label of a text field. Where the system has none, the button counts as a tap on the notice. */
  input?: string;
}

/** What the user did with a notice. */
export interface NoticeResponse extends Pick<Notice, "payload" | "slot"> {
  /** None for a tap on the notice itself. */
  action?: string | undefined;
  input?: string | undefined;
  /** There was no window, and this opened one. */
  launched?: boolean;
  /** When it was done, where it may have had to wait for a window. */
  at?: number;
}

/** The notices that the system shows. Those of a page end with it. */
export interface Notices {
  /** The user lets them be shown. */
  readonly allowed: boolean;
  /** The user doesn't, and can't be asked again. */
  readonly refused: boolean;
  /** Asks the user when they haven't been asked yet, and gives whether they allow it. */
  ask(): Promise<boolean>;
  /** Replaces a notice of the same id. A tap on it brings the window to the front. */
  show(notice: Notice): Promise<void>;
  cancel(id: string): Promise<void>;
  cancelAll(): Promise<void>;
  isShown(id: string): Promise<boolean>;
  /** A tap that opened this window comes first. A new call replaces the earlier listener. */
  follow(take: (response: NoticeResponse) => void): Promise<void>;
}

/** Whether the user has told the computer not to disturb them. */
export interface DoNotDisturb {
  /** Nothing where the computer doesn't tell. */
  read(): Promise<DisturbanceFacts | undefined>;
  /** Opens the system's page for it. Gives whether there was one. */
  openSettings(): Promise<boolean>;
}

export interface DisturbanceFacts {
  readonly on: boolean;
  readonly hasSettings: boolean;
}

/** What the system's address book has, without Velmura's own cards. */
export interface SystemCards {
  /** As the text of a vCard file. */
  readonly text: string;
  /** Some of its books can't be reached just now, such as one that lies on a server at work. */
  readonly isPart: boolean;
}

/** The address book that the system has for all programs. */
export interface SystemContacts {
  /** Asks nobody, and reads nothing. */
  canRead(): Promise<boolean>;
  /** The system may ask the user. Nothing when it gives none. */
  readAll(): Promise<SystemCards | undefined>;
  /** Whether it can have a book of Velmura's own, which stays on this computer. */
  canKeepCards(): Promise<boolean>;
  /** Has these cards and no others of Velmura's in that book. `wasMade`: it is there, unless the user has removed it. */
  keepCards(cards: readonly OwnCard[], wasMade: boolean): Promise<CardsOutcome>;
}

export interface OwnCard {
  /** Another one for another card, also where only a letter of it has changed. */
  readonly id: string;
  readonly vCard: string;
}

/** "empty": there were no cards to keep, so there is no such book. "failed": nobody knows what there is now. */
export type CardsOutcome = "kept" | "empty" | "removed" | "failed";

/** Whether Velmura goes on when its window is closed. */
export interface Background {
  status(): Promise<BackgroundFacts>;
  allow(allowed: boolean): Promise<void>;
}

export interface BackgroundFacts {
  allowed: boolean;
  /** The desktop shows notices that don't come from a page. */
  canNotify: boolean;
  /** Missing where this program can't be started at login, as under `npm run dev`. */
  login?: LoginState | undefined;
}

/** Whether the system starts Velmura when the user logs in. "disabled": they have turned it off in the system's own list. */
export type LoginState = "enabled" | "disabled" | "missing";

export interface Desk {
  copy(text: string): Promise<void>;
  /** As a PNG, in answer to a tap. */
  copyPicture(picture: Picture): Promise<void>;
  paste(): Promise<string>;
  /** The files that the user has copied in any program, or else the picture. */
  clipboardFiles(): Promise<WaitingFiles>;
  /** Opens the system's sharing sheet; false when the user closed it. A file stays behind where only texts are taken. */
  share(what: {
    title?: string;
    text?: string;
    url?: string;
    picture?: SharedPicture;
    file?: HandedFile;
  }): Promise<boolean>;
  /**
   * Hands files to the sharing sheet, with a text beside them. Where there is none for them, it saves them, and the text
   * as a file of its own. Nothing when the user closed it.
   */
  handOver(
    files: readonly (HandedFile | HandedAddress)[],
    text?: string,
  ): Promise<"shared" | "saved" | undefined>;
  /** Opens the system's file chooser, in answer to a tap. Gives no files when the user closed it. */
  chooseFiles(wanted?: WantedFiles): Promise<ChosenFile[]>;
  /** Opens a page in the user's own browser, in answer to a tap. What opens learns nothing of this window. */
  open(address: string): Promise<void>;
  /**
   * Opens a window with these words above which the browser shows what the user has refused this one, in answer to a tap. False where
   * this one shows that itself.
   */
  openSiteSettings(words: string): Promise<boolean>;
  /** Hands a payment to the user's UPI app. False when there is none. */
  openUpi(payment: UpiPayment): Promise<boolean>;
}

export interface HandedFile {
  readonly name: string;
  readonly type: string;
  readonly bytes: Uint8Array;
}

/** A file that is too large for the memory. The browser has taken all of it once it was handed over. */
export interface HandedAddress {
  readonly name: string;
  readonly type: string;
  /** As `files.addressOf` gives it. */
  readonly address: string;
}

export interface WantedFiles {
  /** What the chooser offers first: "image/*", "video/mp4", ".json". The user can still choose anything else. */
  readonly kinds?: readonly string[];
  readonly several?: boolean;
}

/** A file of the user's own. Nothing of it is read until it is asked for, so look at its size first. */
export interface ChosenFile {
  /** Without its folder. */
  readonly name: string;
  /** Guessed from the name, and empty where that says nothing. */
  readonly type: string;
  readonly size: number;
  /** The browser's handle to it, which can be streamed or played without being read into memory. */
  readonly content: Blob;
  /** All of it, or a part. Fails with "gone" when the file was moved or changed since it was chosen. */
  read(from?: number, length?: number): Promise<Uint8Array>;
}

interface SharedPicture {
  readonly name: string;
  readonly png: Uint8Array;
}

/** Where the computer is, as its browser knows it. */
export interface Locator {
  /** Asks the user when they haven't been asked yet. "off": there is no such service. */
  ask(): Promise<"granted" | "denied" | "off">;
  /** Fails where the computer can't tell, and on some it never settles. */
  position(): Promise<Position>;
}

export interface Power {
  /** Nothing where the machine doesn't tell. */
  read(): Promise<PowerFacts | undefined>;
}

/** Whatever the machine knows of it. */
export interface PowerFacts {
  /** Of the battery, in percent. */
  level?: number;
  charging?: boolean;
  /** The user has told the computer to save power. */
  saver?: boolean;
  /** How hot it is, in the system's own word. */
  thermal?: string;
  tempC?: number;
}

/** What a browser knows about pictures. */
export interface Pictures {
  /** Fills a square of so many pixels, or this SVG path in it, with the picture, its overflow cut off. Gives a PNG. */
  thumbnail(picture: Picture, size: number, edge?: string): Promise<Uint8Array>;
  /**
   * Gives the photo of a HEIC file, which browsers can't read, as an upright JPEG. Fails with "damaged" when it can't be decoded or
   * has more pixels than these.
   */
  fromHeic(file: Uint8Array, mostPixels: number): Promise<Uint8Array>;
  /**
   * Encodes the picture anew: upright, never enlarged, and without the place, time and camera that its file named.
   * Fails with "damaged" when it can't be decoded.
   */
  scaled(picture: Picture, how: Scaling): Promise<ScaledPicture>;
  /** Encodes this part of the upright picture anew, in the same way. It keeps its own size unless it is given one. */
  cropped(picture: Picture, part: Rectangle, how: Cropping): Promise<Uint8Array>;
  /** Paints a ground, and a picture onto it. Gives a PNG. Fails with "damaged" when the picture can't be decoded. */
  painted(how: Painting): Promise<Uint8Array>;
  /** The frames of an animation, ready to be drawn. Whoever asks closes them. */
  frames(picture: Picture, how: FrameChoice): Promise<ImageBitmap[]>;
  /** Encodes a GIF anew with its timing, and without what else its file says. Nothing when it gets too large. */
  gif(picture: Picture, how: GifScaling): Promise<Uint8Array | undefined>;
}

export interface Painting {
  readonly width: number;
  readonly height: number;
  /** As CSS writes them: one colour, or those of a gradient from the upper left corner to the lower right one. */
  readonly ground: readonly string[];
  readonly picture?: PaintedPicture | undefined;
}

/** A picture in a painting. It is fitted whole into the middle, then scaled around that, and moved by parts of the painting's width. */
interface PaintedPicture {
  readonly bytes: Picture;
  readonly zoom: number;
  readonly x: number;
  readonly y: number;
}

export interface GifScaling {
  /** The most pixels that its longer side may have. */
  readonly longest: number;
  readonly mostBytes: number;
}

/** Looks for QR codes beside the page's thread, until it is closed. */
export interface CodeReader {
  /** The text of a code in the picture, or in what a camera's preview shows just now. Nothing when there is none. */
  read(from: Picture | HTMLVideoElement): Promise<string | undefined>;
  close(): void;
}

/** What is done with photos of faces. Nothing of them leaves the machine. */
export interface FacePhotos {
  /** The face alone, ready to be drawn into something. Whoever asks closes it. */
  cut(photo: Picture, how: FaceChoice): Promise<ImageBitmap>;
  /** A PNG of this side, white within the outline and black around it, with a soft edge. */
  mask(outline: readonly { x: number; y: number }[], side: number): Promise<Uint8Array>;
  /** The outlines in the one face on a photo, by their names, with the detector's own under "engine". Nothing without a face. */
  landmarks(photo: Picture): Promise<Readonly<Record<string, unknown>> | undefined>;
}

export interface FaceChoice {
  /** Of the same size as the photo. It is white where the face is, and the rest becomes transparent. */
  readonly mask: Picture | undefined;
  /** Looks as if it were drawn. */
  readonly toon: boolean;
  /** The most pixels that its longer side may have. */
  readonly longest: number;
}

export interface FrameChoice {
  /** The most pixels that the longer side of a frame may have. */
  readonly longest: number;
  /** No more than so many, from the first one on. */
  readonly most: number;
}

/** In pixels, which needn't be whole. */
export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface Cropping extends Omit<Scaling, "longest"> {
  readonly size?: Pick<Rectangle, "width" | "height">;
}

export interface Scaling {
  /** The most pixels that its longer side may have. */
  readonly longest: number;
  /** From 0 to 100. */
  readonly quality: number;
  /** In a JPEG, what was transparent is white. */
  readonly type: "image/jpeg" | "image/png" | "image/webp";
}

export interface ScaledPicture {
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/**
 * What a browser can do with a video at an address that this window's players can load. Each fails with "damaged" for
 * what isn't a video, and with "not-available" for one that it has no codec for.
 */
export interface Videos {
  /** Needs no codec. */
  measure(address: string, signal?: AbortSignal): Promise<VideoMeasures>;
  /** Its first frame, as a JPEG. */
  poster(address: string, signal?: AbortSignal): Promise<Uint8Array>;
  /** At most so many small JPEGs, spread evenly over its length. */
  frames(address: string, count: number, signal?: AbortSignal): Promise<Uint8Array[]>;
  /** An MP4 of this range, encoded anew: it holds nothing of what was cut, and none of the file's tags. */
  trim(address: string, range: VideoRange, signal?: AbortSignal): Promise<Uint8Array>;
  /**
   * The whole video as a smaller MP4 in the size of 720p, without the file's tags. `onProgress` is told how far it is, from 0
   * to 1.
   */
  smaller(address: string, onProgress: (done: number) => void, signal?: AbortSignal): Promise<Uint8Array>;
  /** What a camera recorded, as an MP4 that every device plays: H.264 and AAC, with its length in front. */
  portable(recorded: Blob, audioBitRate: number, signal?: AbortSignal): Promise<Uint8Array>;
}

/**
 * A language's speech model: it is here, can be fetched, is being fetched, has to be added in the system's settings, or
 * there is none.
 */
export type SpeechPackStatus = "installed" | "download" | "downloading" | "settings" | "unsupported";

/** The system's own speech engine. Nothing of what it hears leaves the device. */
export interface Speech {
  packStatus(locale: string): Promise<SpeechPackStatus>;
  /** "scheduled": the system fetches it later. Progress goes from 0 to 1. */
  downloadPack(
    locale: string,
    onProgress: (done: number) => void,
  ): Promise<"installed" | "scheduled" | "failed">;
  /** By their tags, with or without a country. */
  languages(locale: string): Promise<SpeechLanguages>;
  /** In the system's words; nothing when it can't. */
  summarize(text: string): Promise<string | undefined>;
}

export interface SpeechLanguages {
  readonly installed: readonly string[];
  readonly supported: readonly string[];
  /** The languages into which it translates. */
  readonly translate: readonly string[];
}

/** A payment provider's own form. */
interface Checkout {
  /** Settles once the user has paid or closed it. */
  pay(order: PayOrder): Promise<Payment>;
}

/** What the relay has ordered from the payment provider. */
export interface PayOrder {
  readonly id: string;
  readonly amount: number;
  readonly currency: string;
  /** The id by which the provider knows who sells. It is no secret. */
  readonly keyId: string;
  /** The price as people read it. */
  readonly display?: string | undefined;
}

export interface Payment {
  readonly outcome: "paid" | "dismissed" | "failed";
  /** What the provider says of a failure. */
  readonly message?: string | undefined;
}

export interface Telephony {
  /** Nothing when the device can't tell. */
  simState(): Promise<SimState | undefined>;
  /** Asks the user for leave where that is needed. */
  readSims(): Promise<SimRead>;
}

export interface SimState {
  readonly present: boolean;
  /** The codes of its country and network, as digits. */
  readonly operator: string;
  /** In lower case. */
  readonly country: string;
}

export interface SimRead {
  readonly state: "denied" | "read";
  /** One for each slot, the lowest first. */
  readonly numbers: readonly SimNumber[];
}

export interface SimNumber {
  readonly slot: number;
  /** As the SIM reports it, if it does. */
  readonly number: string | undefined;
  readonly carrier: string;
}

/** A safety model is given pictures of so many pixels a side, in three colours. */
export const safetyInputSide = 384;
export const safetyInputLength = 3 * safetyInputSide ** 2;

/** Runs the safety model, one call at a time. A score goes from 0 to 1, and is higher for what is more likely explicit. */
export interface SafetyRunner {
  /** Replaces the model with the one in this folder, and gives the name of what computes it. */
  load(path: string, signal?: AbortSignal): Promise<string>;
  scoreImageBytes(picture: Picture, how: Scoring): Promise<number>;
  scoreVideo(address: string, how: Scoring): Promise<number>;
  /** For an input that is ready for the model. */
  scoreTensor(data: Float32Array, signal?: AbortSignal): Promise<number>;
}

/** What moves has the highest score of its frames: of so many, and up to the first that reaches `stopAt`. */
export interface Scoring {
  readonly maxFrames: number;
  readonly stopAt: number;
  readonly signal?: AbortSignal;
}

/** As it is shown, so upright. */
export interface VideoMeasures {
  readonly durationMs: number;
  readonly width: number;
  readonly height: number;
}

export interface VideoRange {
  readonly startMs: number;
  readonly endMs: number;
}

export interface Cameras {
  /** Until the user has allowed one, a browser names at most one, without id or direction. */
  list(): Promise<CameraFacts[]>;
  /** Without an id, the browser chooses by the direction. `onLost` is told when it is unplugged or taken away. */
  open(camera: CameraFacts, preset: CameraPreset, onLost: () => void): Promise<OpenCamera>;
}

export interface CameraFacts {
  readonly id: string;
  /** A webcam is "external". */
  readonly direction: "front" | "back" | "external";
}

/** The most that it has, 1080 lines, or 720. */
export type CameraPreset = "maximum" | "veryHigh" | "high";

export interface OpenCamera {
  readonly id: string;
  /** The `srcObject` of a `<video>`. */
  readonly preview: object;
  /** 1 is the lens's natural view. Both are 1 for one that can't zoom. */
  readonly zoomRange: { readonly min: number; readonly max: number };
  readonly hasTorch: boolean;
  /** As a webcam does. People know themselves from mirrors, so the preview is one. */
  readonly facesUser: boolean;
  setZoom(zoom: number): Promise<void>;
  setTorch(on: boolean): Promise<void>;
  /** A frame of the preview, as a JPEG. */
  takePhoto(flash: "auto" | "on" | "off"): Promise<ScaledPicture>;
  /** Records into memory. Only now does it ask for the microphone, and without one there is no sound. */
  record(how: FilmFormat): Promise<Filming>;
  /** Frees the camera and the microphone at once. */
  close(): void;
}

export interface FilmFormat {
  readonly videoBitRate: number;
  readonly audioBitRate: number;
  /** Told about every second how many bytes there are. */
  readonly onGrown: (bytes: number) => void;
}

export interface Filming {
  /** There is no microphone, or it was refused. */
  readonly isSilent: boolean;
  /** In the browser's own format. The camera may be closed while this is awaited. */
  stop(): Promise<Blob>;
}

/** Plays what has no player on the screen, such as a ringtone. */
export interface Speaker {
  /** A browser stays silent until the user has touched its page. */
  readonly allowed: boolean;
  /** Settles when it has ended or was stopped. Fails with "refused" while it isn't allowed, else with "damaged". */
  play(sound: Sound, how?: { loop?: boolean; signal?: AbortSignal }): Promise<void>;
  /** Loads it without a sound. Fails with "damaged" when it can't be played. */
  check(sound: Sound): Promise<void>;
  /** The computer's own sounds. */
  own(use: SoundUse): Promise<OwnSounds>;
}

export type SoundUse = "ringtone" | "notification";

export interface OwnSounds {
  /** The system has one that is made for this use. */
  readonly hasUsual: boolean;
  readonly all: readonly { readonly id: string; readonly title: string }[];
}

/**
 * One of Velmura's own, as "audio/ringback.wav", or whatever this window's players can load, or one of the computer's by its id. In
 * place of one that is gone, or without an id, its usual one for this use is played.
 */
type Sound =
  | { readonly asset: string }
  | { readonly address: string }
  | { readonly own: string; readonly use: SoundUse };

export interface Microphone {
  /**
   * Records into memory, without gain control or any filter. Nothing when the user doesn't allow it. `onLost` is told when the
   * microphone is gone, as one that was unplugged: nothing more is heard then.
   */
  record(format: SoundFormat, onLost: () => void): Promise<Recording | undefined>;
}

/** Of AAC-LC in an MP4. */
export interface SoundFormat {
  readonly bitRate: number;
  readonly sampleRate: number;
  readonly channels: number;
}

/** Ending it in either way frees the microphone at once. */
export interface Recording {
  /** How loud it is now, in decibels below full scale: 0 is the loudest. */
  readonly level: number;
  /** Frees the microphone for good. What it has recorded until then is kept for `stop`. */
  pause(): void;
  stop(): Promise<Uint8Array>;
  cancel(): void;
}

/** What other programs ask Velmura to open. */
export interface DeepLinks {
  /** Links that were waiting for a window come first. A new call replaces the earlier listener. */
  follow(take: (link: string) => void): Promise<void>;
}

/** Files of the user's that they have opened with Velmura outside its window. Until they are taken, only their paths are kept. */
export interface HandedFiles {
  /** Told when some wait: at once, and with any that come later. A new call replaces the earlier listener. */
  follow(tell: () => void): Promise<void>;
  take(): Promise<WaitingFiles>;
}

export interface WaitingFiles {
  readonly files: readonly WaitingFile[];
  readonly folders: number;
}

/** Opening it makes a copy for the window, so look at its size first. */
interface WaitingFile extends Pick<ChosenFile, "name" | "size"> {
  open(): Promise<ChosenFile>;
}

/** A reader for fingers that the system leaves to its programs. */
export interface FingerReader {
  /** There is one, and it knows the user. */
  possible(): Promise<boolean>;
  /** `missed` is told of each finger that isn't the user's. After some of them it gives up. */
  verify(cancelled: AbortSignal, missed: () => void): Promise<boolean>;
}

/** Whether the user has the application before them. */
export interface Front {
  readonly inFront: boolean;
  /** They can see it, but may be using something else. */
  readonly visible: boolean;
  /** Returns a function that removes the listener. */
  follow(change: () => void): () => void;
}

/** The computer's own screen. */
export interface Display {
  /** The system's lock is up. False wherever that isn't known. */
  readonly locked: boolean;
  /** Returns a function that removes the listener. */
  follow(change: () => void): () => void;
  /** Asks the user, in answer to a tap, whether Velmura may know of the lock. Gives whether it does now. */
  askToSeeLock(): Promise<boolean>;
  /** Told of each picture that is taken of the window, as far as anybody notices. Returns a function that removes the listener. */
  followCaptures(take: () => void): () => void;
  /** Keeps it on, and so the computer awake, whenever the window can be seen. Returns a function that ends that. */
  keepAwake(): () => void;
}
