import type { MessageStore } from "../../storage/message-store.ts";
import type {
  Abilities,
  Device,
  Files,
  Http,
  HttpAnswer,
  HttpClient,
  Jobs,
  Net,
  OpenFile,
  Platform,
  Remote,
  Secrets,
  Socket,
  Tasks,
  WebSocketLink,
} from "../platform.ts";

/**
 * What a call gives: `data`; or `kept`, data too, but the functions that it was handed are called later;
 * or `last`, after which its object is gone; or the kind of object that it opens. A `fact` is no call, but
 * a value that travels with its object.
 */
type Gives = "data" | "kept" | "last" | "fact" | ObjectKind;
type ObjectKind = "openFile" | "httpClient" | "httpAnswer" | "webSocket" | "socket" | "messageStore";
export interface MessageStores {
  of(slot: string): Remote<MessageStore>;
}
type Every<T> = { readonly [K in keyof T]-?: Gives };

/** Whole files stream over HTTP, so that no large one holds up the calls behind it. */
type WholeFiles = "read" | "write";

/** All that may be called from another side, by name. Whatever isn't here can't be reached. */
export const surface = {
  can: { notify: "fact", clipboard: "fact", share: "fact" } satisfies Every<Abilities>,
  device: { name: "fact", word: "fact", language: "fact" } satisfies Every<Device>,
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
    link: "data",
  } satisfies Every<Omit<Files, WholeFiles>>,
  openFile: {
    size: "fact",
    read: "data",
    write: "data",
    flush: "data",
    close: "last",
  } satisfies Every<OpenFile>,
  secrets: { readAll: "data", read: "data", write: "data", remove: "data" } satisfies Every<Secrets>,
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
  webSocket: { send: "data", close: "data", closed: "last" } satisfies Every<WebSocketLink>,
  net: { dial: "socket", lookUp: "data", connect: "socket", interfaces: "data" } satisfies Every<Net>,
  socket: { remoteAddress: "fact", read: "data", write: "data", close: "last" } satisfies Every<Socket>,
  jobs: {
    sealFile: "data",
    openFile: "data",
    resealFile: "data",
    digestFile: "data",
    rootOfFile: "data",
    stretchPin: "data",
    argon2id: "data",
    solvePowChallenge: "data",
  } satisfies Every<Jobs>,
  tasks: { schedule: "data", cancel: "data", attend: "kept" } satisfies Every<Tasks>,
  messageStores: { of: "messageStore" } satisfies Every<MessageStores>,
  messageStore: {
    open: "data",
    close: "data",
    saveSession: "data",
    loadSession: "data",
    quickCheck: "data",
  } satisfies Every<Remote<MessageStore>>,
  journal: { log: "data" } satisfies Every<Pick<Platform, "log">>,
} as const;

export type Kind = keyof typeof surface;

/** What `name` of a `kind` gives, or nothing when it isn't on the list. */
export function gives(kind: Kind, name: string): Gives | undefined {
  const members: Readonly<Record<string, Gives>> = surface[kind];
  return Object.hasOwn(members, name) ? members[name] : undefined;
}
