import { asInteger, asMap, asObject, asTexts, readJsonObject } from "#core/json.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import type { ManifestToMake } from "#platform/archives.ts";
import type { Database, SqlValue } from "#platform/database.ts";
import type { Json } from "#platform/platform.ts";
import { type Contact, isFocus, syncKeyFor } from "#records/conversation.ts";
import type { ChangeTimes } from "#records/last-change.ts";
import { byUser, changeable } from "#records/message.ts";
import { reactionTimes } from "#records/reactions.ts";
import type { ArchiveMachine } from "../archive/archive-machine.ts";
import { rowsOfChat } from "../history/chats.ts";
import { timesOf } from "../history/columns.ts";
import { orIfDamaged } from "../history/report.ts";
import { resolveMedia } from "../moved-paths.ts";

/** A mark from before they named the author of what was deleted. */
const anybody = "?";

/** The chats that the user's devices give each other, by the keys that these have on all of them. */
export function sharedChats(db: Database, official: string): Map<string, Contact> {
  const rows = db.all<{ id: string; nickname: string; handle: string; account: string | null }>(
    "SELECT id, nickname, handle, account_id AS account FROM contacts ORDER BY sort_ts DESC",
  );
  const chats = new Map<string, Contact>();
  for (const { account, ...names } of rows) {
    const contact = { ...names, online: false, accountId: account ?? undefined };
    const key = sharedKeyOf(contact, official);
    if (key !== undefined) chats.set(key, contact);
  }
  return chats;
}

export function sharedKeyOf(contact: Contact, official: string): string | undefined {
  if (isFocus(contact) || contact.accountId === official) return undefined;
  return syncKeyFor(contact.id, contact.accountId);
}

/** Whether a message should have a file here, and where. One that is still to be downloaded needs none from another device. */
const columnsOfFile = `media_key IS NOT NULL AND deleted = 0 AND view_once = 0 AND (media_gone OR media_path IS NOT NULL),
  media_path`;

/**
 * The JSON text that tells another device of the user what this one holds. A message whose file is gone counts as missing, since that
 * device may still have it.
 */
export function manifestOf(
  machine: Pick<ArchiveMachine, "sizeOf">,
  db: Database,
  { device, official, recordings, root }: Omit<ManifestToMake, "history" | "take">,
): Uint8Array {
  const isThere = (path: SqlValue) =>
    typeof path === "string" && machine.sizeOf(resolveMedia(path, { root })) !== undefined;
  const chats = new Map<string, string[]>();
  const changed = new Map<string, Json>();
  const unopened = new Map<string, string[]>();
  for (const [key, { id }] of sharedChats(db, official)) {
    const columns = `wire_id, changed_at, view_once AND NOT viewed AND NOT mine, ${columnsOfFile}`;
    const named = { columns, which: "wire_id <> ''" };
    const times: Record<string, Json> = {};
    const waiting: string[] = [];
    const wires = pickMessages(db, id, named, ([wire, changedAt, isUnopened, needsFile, path = null]) => {
      if (needsFile && !isThere(path)) return undefined;
      const changes = changedAt ? timesOf(String(changedAt)) : new Map<string, number>();
      const told = [...reactionTimes(changes), ...rewrittenAt(changes)];
      if (told.length > 0) times[String(wire)] = Object.fromEntries(told);
      if (isUnopened) waiting.push(String(wire));
      return String(wire);
    });
    chats.set(key, wires);
    changed.set(key, times);
    unopened.set(key, waiting);
  }
  // Read after the messages: what is deleted meanwhile is named here.
  const cleared = db.all<{ k: string; at: number }>("SELECT k, at FROM sync_cleared");
  const deleted = db.all<{ wire: string; author: string | null }>("SELECT wire, author FROM sync_tombs");
  const byAuthor = new Map<string, string[]>();
  for (const { author, wire } of deleted) {
    const wires = byAuthor.get(author ?? anybody);
    if (wires) wires.push(wire);
    else byAuthor.set(author ?? anybody, [wire]);
  }
  return utf8(
    JSON.stringify({
      v: 1,
      dev: device,
      chats: Object.fromEntries(chats),
      tomb: deleted.map(({ wire }) => wire),
      // Wire ids can be guessed: what one person had deleted mustn't hide what another wrote.
      tomb_by: Object.fromEntries(byAuthor),
      cleared: Object.fromEntries(cleared.map(({ at, k }) => [k, at])),
      rec: recordings,
      rx: Object.fromEntries(changed),
      vo: Object.fromEntries(unopened),
      ak: 1,
    }),
  );
}

/** When the words of a message were changed last, or a request was marked as paid. */
export function rewrittenAt(changedAt: ChangeTimes): ChangeTimes {
  return new Map([...changedAt].filter(([name]) => name === changeable.text || name === changeable.paid));
}

/**
 * What `pick` makes of some messages of a chat, in the order of arrival. Those on a damaged page are left out: the other device may still
 * have them. In no snapshot: there, one damaged page fails all that follows it.
 */
export function pickMessages<Picked>(
  db: Database,
  chat: string,
  { columns, which }: { columns: string; which: string },
  pick: (row: SqlValue[]) => Picked | undefined,
): Picked[] {
  const pickFrom = (place: string, value: SqlValue) => {
    const picked: Picked[] = [];
    const sql = `SELECT ${columns} FROM messages WHERE ${place} = ? AND ${which} ORDER BY ts, id`;
    db.walk(sql, [value], (row) => {
      const one = pick(row);
      if (one !== undefined) picked.push(one);
      return true;
    });
    return picked;
  };
  const all = orIfDamaged(() => pickFrom("contact_id", chat));
  if (all) return all;
  return rowsOfChat(db, chat, -Infinity).flatMap((row) => orIfDamaged(() => pickFrom("rowid", row)) ?? []);
}

/** What another device holds, as far as its manifest can be read. */
export class SyncPeer {
  readonly chats: ReadonlyMap<string, ReadonlySet<string>>;
  readonly cleared: ReadonlyMap<string, number>;
  readonly recordings: ReadonlySet<string>;
  /** When people have reacted, edited their words and paid, by chat and message. */
  readonly #changes: ReadonlyMap<string, ReadonlyMap<string, ChangeTimes>>;
  /** Messages that may be seen once, and weren't opened there, by chat. */
  readonly unopened: ReadonlyMap<string, ReadonlySet<string>>;
  /** It opens what is sealed with the key that all devices of the account have, also those without the words. */
  readonly sharesKey: boolean;
  readonly #deleted: ReadonlySet<string>;
  readonly #deletedOf: ReadonlyMap<string, ReadonlySet<string>> | undefined;

  private constructor(json: Record<string, unknown>) {
    const setOf = (value: unknown) => (Array.isArray(value) ? new Set(asTexts(value)) : undefined);
    this.chats = asMap(json.chats, setOf);
    this.cleared = asMap(json.cleared, (at) => (typeof at === "number" ? Math.trunc(at) : undefined));
    this.recordings = setOf(json.rec) ?? new Set();
    this.unopened = asMap(json.vo, setOf);
    this.#changes = asMap(json.rx, (chat) => asMap(chat, (times) => asMap(times, asInteger)));
    this.sharesKey = json.ak === 1;
    this.#deleted = setOf(json.tomb) ?? new Set();
    this.#deletedOf = asObject(json.tomb_by) && asMap(json.tomb_by, setOf);
  }

  /** Nothing for what isn't a JSON object. */
  static parse(manifest: Uint8Array): SyncPeer | undefined {
    const json = readJsonObject(fromUtf8(manifest));
    return json && new SyncPeer(json);
  }

  /** The message was changed since, as these times say. */
  lacksSome(chat: string, wire: string, times: ChangeTimes): boolean {
    const known = this.#changes.get(chat)?.get(wire);
    return [...times].some(([name, at]) => at > (known?.get(name) ?? 0));
  }

  hasDeleted(wire: string, author: string): boolean {
    if (!this.#deletedOf) return this.#deleted.has(wire);
    return [author, anybody].some((name) => this.#deletedOf?.get(name)?.has(wire));
  }
}

/** What decides whether a message travels. */
export interface SyncedMessage {
  readonly wireId?: string | undefined;
  readonly viewOnce: boolean;
  /** 0 when it stays. */
  readonly expiresAt: number;
  readonly sentAt?: number | undefined;
}

/** The device that would get it. */
export interface Receiver {
  readonly holds: boolean;
  readonly hasDeleted: boolean;
  /** When it cleared the chat. */
  readonly clearedAt: number | undefined;
}

export function syncWanted(
  { expiresAt, sentAt, viewOnce, wireId }: SyncedMessage,
  { clearedAt, hasDeleted, holds }: Receiver,
  now: number,
): boolean {
  if (!wireId || viewOnce || holds || hasDeleted) return false;
  if (expiresAt > 0 && expiresAt <= now) return false;
  return clearedAt === undefined || sentAt === undefined || sentAt > clearedAt;
}

/** An account, or the user. */
export function authorOf(mine: boolean, sender: string | undefined, { accountId }: Contact): string {
  return mine ? byUser : (sender ?? accountId ?? "");
}
