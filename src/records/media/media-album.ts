import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { isAlbumItem, type Json, type Message, type MessageStatus, messageStatuses } from "../message.ts";

/** One row of a conversation: a message, or the pictures and videos that were sent in one go. */
export interface DisplayRow {
  /** Of an album, the first that is there. */
  readonly message: Message;
  /** In their order. */
  readonly album?: readonly Message[];
  /** How many the sender has announced; 0 for a single message. */
  readonly albumCount: number;
  /** The places of those that were deleted, as bits. */
  readonly albumGone: number;
  readonly albumKey?: string;
}

const mostItems = 30;

/** Stays the same while more of an album arrives. */
export function rowKey({ albumKey, message }: DisplayRow): string {
  return albumKey === undefined ? message.id : `album:${albumKey}`;
}

export function messagesOf({ album, message }: DisplayRow): readonly Message[] {
  return album ?? [message];
}

/** By a message's id or its wire id. */
export function contains(row: DisplayRow, id: string): boolean {
  return messagesOf(row).some((message) => message.id === id || message.wireId === id);
}

/** Whether a message is shown as a part of its album. */
function renders(message: Message): boolean {
  return isAlbumItem(message) && !message.deleted && !message.system;
}

/** Two senders never share an album, whatever they call theirs. */
function groupKey({ albumId, mine, senderId = "~peer" }: Message): string {
  return `${mine ? "~me" : senderId}|${albumId}`;
}

function byPlace(a: Message, b: Message): number {
  return (a.albumIdx ?? 0) - (b.albumIdx ?? 0);
}

/** An album stands where the first of its items does. */
function rows(messages: readonly Message[], removed: ReadonlyMap<string, number> = new Map()): DisplayRow[] {
  const albums = new Map<string, Message[]>();
  const gone = new Map(removed);
  const heads = messages.filter((message) => {
    noteGone(gone, message, message.deleted);
    if (!renders(message)) return true;
    const key = groupKey(message);
    const album = albums.get(key);
    if (album) album.push(message);
    else albums.set(key, [message]);
    return !album;
  });
  return heads.map((message) => {
    if (!renders(message)) return { message, albumCount: 0, albumGone: 0 };
    const albumKey = groupKey(message);
    const album = albums.get(albumKey)?.sort(byPlace) ?? [];
    const albumCount = Math.max(...album.map(({ albumN = 0 }) => albumN));
    const albumGone = gone.get(albumKey) ?? 0;
    return { message: album[0] ?? message, album, albumCount, albumGone, albumKey };
  });
}

/** As one bit; none for a message that has no place in an album. */
function placeOf(message: Message): number {
  return isAlbumItem(message) ? 1 << (message.albumIdx ?? 0) : 0;
}

/** What a message knows of its album, and its own place when it goes itself. */
function noteGone(gone: Map<string, number>, message: Message, goes = true): void {
  const places = (message.albumGone ?? 0) | (goes ? placeOf(message) : 0);
  if (places === 0) return;
  const key = groupKey(message);
  gone.set(key, (gone.get(key) ?? 0) | places);
}

function membersOf(loaded: readonly Message[], message: Message): Message[] {
  if (!renders(message)) return [message];
  const key = groupKey(message);
  const members = loaded.filter((one) => renders(one) && groupKey(one) === key);
  return members.length > 0 ? members.sort(byPlace) : [message];
}

/** An album's status is that of its least advanced item. */
function combinedStatus(messages: readonly Message[]): MessageStatus {
  return messageStatuses.find((least) => messages.some(({ status }) => status === least)) ?? "read";
}

/** What the body of a message says of its album. */
function wire({ albumId: ab, albumIdx: ai = -1, albumN: an = 0 }: Message): Json {
  return ab !== undefined && an >= 2 && ai >= 0 && ai < an ? { ab, ai, an } : {};
}

function parse({
  ab: id,
  ai: index,
  an: count,
}: Json): { id: string; index: number; count: number } | undefined {
  if (typeof id !== "string" || !/^[\w-]{1,32}$/.test(id) || !isWhole(index) || !isWhole(count))
    return undefined;
  return count >= 2 && count <= mostItems && index >= 0 && index < count ? { id, index, count } : undefined;
}

function isWhole(value: unknown): value is number {
  return Number.isInteger(value);
}

function newId(): string {
  return b64u(randomBytes(12));
}

/** Pictures and videos that were sent in one go. Each travels as a message of its own that knows its place. */
export const MediaAlbum = {
  combinedStatus,
  groupKey,
  membersOf,
  newId,
  noteGone,
  parse,
  renders,
  rows,
  wire,
};
