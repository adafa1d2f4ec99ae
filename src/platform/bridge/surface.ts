import type { EventLog } from "#storage/event-log.ts";
import type { MessageStore } from "#storage/message-store.ts";
import type { RowFile } from "#storage/rows/row-file.ts";
import type { Archives, ForeignArchive } from "../archives.ts";
import type { Vault } from "../credentials.ts";
import type {
  Background,
  BackupFolders,
  DeepLinks,
  DoNotDisturb,
  Exports,
  Files,
  FingerReader,
  HandedFiles,
  Http,
  HttpAnswer,
  HttpClient,
  Installer,
  Jobs,
  Listener,
  Locator,
  Net,
  Notices,
  OpenFile,
  OpenSocket,
  OpenStream,
  OwnServers,
  OwnSounds,
  Power,
  Remote,
  Secrets,
  SftpSession,
  Socket,
  SoundUse,
  Streams,
  SystemContacts,
  Task,
  Tasks,
  Telephony,
} from "../platform.ts";
import type { UpiPayment } from "../upi-link.ts";

/**
 * What a call gives: `data`; or `kept`, data too, but the functions that it was handed are called later;
 * or `last`, after which its object is gone; or the kind of object that it opens. A `fact` is no call, but
 * a value that travels with its object.
 */
type Gives = "data" | "kept" | "last" | "fact" | ObjectKind;
type ObjectKind =
  | "openFile"
  | "openStream"
  | "httpClient"
  | "httpAnswer"
  | "webSocket"
  | "socket"
  | "listener"
  | "sftpSession"
  | "foreignArchive"
  | "messageStore"
  | "rowFile";
export interface MessageStores {
  of(slot: string, beside?: boolean): Remote<MessageStore>;
}
export interface RowFiles {
  of(slot: string, beside?: boolean): Remote<RowFile>;
}
/** The user's own, which only the host can reach. */
export interface Browser {
  openTab(address: string): Promise<void>;
  openUpi(payment: UpiPayment): Promise<boolean>;
}
/** The sounds of the computer, which the page plays. */
export interface ComputerSounds {
  list(use: SoundUse): Promise<OwnSounds>;
  read(id: string, use: SoundUse): Promise<Uint8Array | undefined>;
}
export interface Modems extends Telephony {
  present(): Promise<boolean>;
}
/** A page may speak with its host alone, so that carries what its calls say to a call server. */
export interface CallServers {
  /** Gives an address of this window's own, which leads to this one and to no other. */
  open(url: string): Promise<OpenStream>;
}
/** The account, as the page that holds it sees that. */
export interface Hold {
  /** Gives it to the host until this task is done. The socket stays, and says when the window is called back. */
  rest(task: Task): void;
  /** Whether something would be lost with the page, for another one that wants the account. */
  noteUnkept(holds: boolean): void;
}
/** What a window is told of files that it may read from the host. */
export interface LentFiles {
  files: { name: string; size: number; address: string }[];
  folders: number;
}
export interface HostHandedFiles extends Pick<HandedFiles, "follow"> {
  take(): Promise<LentFiles>;
}
/** A page gets copied files only when the user pastes them with the keys. */
export interface HostClipboard {
  files(): Promise<LentFiles>;
}
/** The notices that the host showed while no page was there. */
export type HostNotices = Pick<Notices, "cancel" | "cancelAll" | "isShown" | "follow">;
type Every<T> = { readonly [K in keyof T]-?: Gives };

/** Whole files stream over HTTP, so that no large one holds up the calls behind it. */
type WholeFiles = "read" | "write" | "copyIn";

/** All that may be called from another side, by name. Whatever isn't here can't be reached, but for the operations of the message store. */
export const surface = {
  files: {
    documents: "fact",
    support: "fact",
    append: "data",
    open: "openFile",
    list: "data",
    stat: "data",
    rename: "data",
    makeFolder: "data",
    remove: "data",
    freeBytes: "data",
    lendRoom: "data",
    addressOf: "data",
  } satisfies Every<Omit<Files, WholeFiles>>,
  openFile: {
    size: "fact",
    read: "data",
    write: "data",
    flush: "data",
    close: "last",
  } satisfies Every<OpenFile>,
  exports: {
    chooseFolder: "data",
    save: "data",
    open: "data",
    openersOf: "data",
    openWith: "data",
    reveal: "data",
  } satisfies Every<Exports>,
  backupFolders: {
    synced: "data",
    passFor: "data",
    make: "data",
    tryWriting: "data",
    list: "data",
    store: "data",
    fetch: "data",
    readStart: "data",
    remove: "data",
  } satisfies Every<BackupFolders>,
  streams: { open: "openStream" } satisfies Every<Streams>,
  openStream: { address: "fact", close: "last" } satisfies Every<OpenStream>,
  secrets: { readAll: "data", read: "data", write: "data", remove: "data" } satisfies Every<Secrets>,
  vault: { put: "data", all: "data", remove: "data" } satisfies Every<Vault>,
  http: { send: "httpAnswer", webSocket: "webSocket", client: "httpClient" } satisfies Every<Http>,
  httpClient: { send: "httpAnswer", webSocket: "webSocket", close: "last" } satisfies Every<HttpClient>,
  httpAnswer: {
    status: "fact",
    headers: "fact",
    bytes: "last",
    save: "last",
    pieces: "last",
    close: "last",
  } satisfies Every<HttpAnswer>,
  webSocket: { send: "data", close: "data", closed: "last" } satisfies Every<OpenSocket>,
  net: {
    dial: "socket",
    lookUp: "data",
    connect: "socket",
    listen: "listener",
    interfaces: "data",
    isMetered: "data",
    follow: "data",
    ownRelay: "data",
  } satisfies Every<Net>,
  listener: { port: "fact", accept: "socket", close: "last" } satisfies Every<Listener>,
  socket: {
    remoteAddress: "fact",
    read: "data",
    write: "data",
    secure: "data",
    sendFile: "data",
    saveTo: "data",
    close: "last",
  } satisfies Every<Socket>,
  servers: { sftp: "sftpSession", mail: "data" } satisfies Every<OwnServers>,
  sftpSession: {
    exists: "data",
    makeFolder: "data",
    list: "data",
    send: "data",
    fetch: "data",
    readStart: "data",
    rename: "data",
    remove: "data",
    close: "last",
  } satisfies Every<SftpSession>,
  jobs: {
    sealFile: "data",
    openFile: "data",
    resealFile: "data",
    joinTracks: "data",
    digestFile: "data",
    sumPart: "data",
    checkFile: "data",
    stretchPin: "data",
    checkPack: "data",
    argon2id: "data",
    solvePowChallenge: "data",
  } satisfies Every<Jobs>,
  archives: {
    write: "data",
    chainIn: "data",
    keepState: "data",
    read: "data",
    manifest: "data",
    writeDelta: "data",
    restore: "data",
    openForeign: "foreignArchive",
  } satisfies Every<Archives>,
  foreignArchive: {
    opened: "fact",
    chats: "fact",
    messages: "data",
    close: "last",
  } satisfies Every<ForeignArchive>,
  tasks: { schedule: "data", cancel: "data", cancelAll: "data", attend: "kept" } satisfies Every<Tasks>,
  installer: { install: "data", dropped: "data", hasRoom: "data" } satisfies Every<Installer>,
  deepLinks: { follow: "kept" } satisfies Every<DeepLinks>,
  handedFiles: { follow: "kept", take: "data" } satisfies Every<HostHandedFiles>,
  clipboard: { files: "data" } satisfies Every<HostClipboard>,
  hostNotices: {
    cancel: "data",
    cancelAll: "data",
    isShown: "data",
    follow: "kept",
  } satisfies Every<HostNotices>,
  background: { status: "data", allow: "data" } satisfies Every<Background>,
  power: { read: "data" } satisfies Every<Power>,
  contacts: {
    canRead: "data",
    readAll: "data",
    canKeepCards: "data",
    keepCards: "data",
  } satisfies Every<SystemContacts>,
  doNotDisturb: { read: "data", openSettings: "data" } satisfies Every<DoNotDisturb>,
  callServers: { open: "openStream" } satisfies Every<CallServers>,
  computerSounds: { list: "data", read: "data" } satisfies Every<ComputerSounds>,
  fingerReader: { possible: "data", verify: "data" } satisfies Every<FingerReader>,
  geoClue: { position: "data" } satisfies Every<Pick<Locator, "position">>,
  modems: { present: "data", simState: "data", readSims: "data" } satisfies Every<Modems>,
  browser: { openTab: "data", openUpi: "data" } satisfies Every<Browser>,
  hold: { rest: "data", noteUnkept: "data" } satisfies Every<Hold>,
  rowFiles: { of: "rowFile" } satisfies Every<RowFiles>,
  rowFile: {
    open: "data",
    salvage: "data",
    readAll: "data",
    read: "data",
    write: "data",
    close: "data",
  } satisfies Every<Remote<RowFile>>,
  messageStores: { of: "messageStore" } satisfies Every<MessageStores>,
  /** Operations of the message store that aren't named here give data. */
  messageStore: {
    onError: "kept",
    onReferences: "kept",
    onWatchedGone: "kept",
  } satisfies Partial<Every<Remote<MessageStore>>>,
  eventLog: {
    log: "data",
    events: "data",
    sessionId: "data",
    follow: "data",
    muteUntil: "data",
    noteWakeHealth: "data",
    clear: "data",
    erase: "data",
    export: "data",
    saveToFile: "data",
    flush: "data",
  } satisfies Every<Remote<EventLog>>,
} as const;

export type Kind = keyof typeof surface;

/** What `name` of a `kind` gives, or nothing when it can't be called. */
export function gives(kind: Kind, name: string): Gives | undefined {
  const members: Readonly<Record<string, Gives>> = surface[kind];
  if (Object.hasOwn(members, name)) return members[name];
  return kind === "messageStore" ? "data" : undefined;
}
