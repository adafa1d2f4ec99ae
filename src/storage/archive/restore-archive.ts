/*
 * Reads a backup made of one or more archives, and writes into the database and the media folders
 * what isn't there yet. Reading and restoring both open the archives as one chain, stream the
 * messages from the sealed headers instead of holding them all, and close the archives at the end.
 * A restore first places the chats, then settles which archive speaks for which message, and only
 * then stores messages portion by portion. Within a portion, files are written to scratch places
 * and settled under their final names before the transaction that names them. Recordings,
 * transcripts and profile pictures come after the messages.
 */
import { asObject, asText, asTexts } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type {
  ArchivesToRead,
  ArchivesToRestore,
  ReadArchives,
  RestoredArchives,
} from "#platform/archives.ts";
import type { Database } from "#platform/database.ts";
import type { Json } from "#platform/platform.ts";
import { isOver, type Message, messageFromJson, messageStatuses } from "#records/message.ts";
import { reactionTimes } from "#records/reactions.ts";
import { keepDownload } from "../history/messages/media-rows.ts";
import {
  findMissing,
  placeChats,
  restoreMessages,
  restoreReactions,
  underFreeId,
  writeChats,
} from "../history/restore.ts";
import { resolveMedia } from "../moved-paths.ts";
import { Admission } from "../sync/admission.ts";
import { safeName } from "../velmura-storage.ts";
import type { ArchiveMachine } from "./archive-machine.ts";
import {
  ArchiveRefusal,
  type Body,
  closeMembers,
  contactsOf,
  headerOf,
  type Member,
  openMembers,
  type Places,
} from "./members.ts";

const pieceSize = 1 << 20;
/** Of messages that are kept at once. Other calls to the history wait for so long. */
const portion = { messages: 500, bytesOfFiles: 64 << 20 };
/**
 * Cut from the front, so that the end of a name with its extension survives.
 */
const longestName = 200;
/**
 * Archives hold a status as its index in this list, so it is compared as a number.
 */
const sending = messageStatuses.indexOf("sending");

/** Says what a backup holds, and where its chats are or will be. */
export async function readArchives(
  machine: ArchiveMachine,
  db: Database,
  job: ArchivesToRead,
): Promise<ReadArchives> {
  // Stays empty when opening fails: openMembers has then closed its archives itself, and the
  // finally below finds none.
  let members: Member[] = [];
  try {
    members = await openMembers(machine, job);
    const fields = Object.fromEntries(members.at(-1)?.fields ?? []) as Record<string, Json>;
    const largest = { local: 0, placed: 0 };
    const unsent = new Set<string>();
    for (const member of members)
      for await (const [, { id, mine, st, w }] of messagesOf(machine, member, job.signal)) {
        // Collected over the whole chain and held against the database only after the walk.
        if (mine === true && st === sending && typeof w === "string") unsent.add(w);
        // The highest numbers in use: an id "in12" notes 12 as placed, "m7" notes 7 as local, and
        // a wire id "w42-x" notes 42 as placed. An id of another form gives no digits and changes
        // nothing.
        const [, word, number] = /^([a-z]+)(\d+)$/.exec(String(id)) ?? [];
        const wire = /^w(\d+)-/.exec(String(w))?.[1];
        noteNumber(largest, word === "in" || word === "ss" ? "placed" : "local", number);
        noteNumber(largest, "placed", wire);
      }
    const openedWith = toBase64(members.at(-1)?.key ?? new Uint8Array());
    const ofOneChat = members.some((member) => member.ofOneChat);
    const isHere = (wire: string) => db.get("SELECT 1 FROM messages WHERE wire_id = ? AND mine = 1", wire);
    return {
      fields,
      largest,
      ofOneChat,
      openedWith,
      chats: placeChats(db, contactsOf(members)),
      unsent: [...unsent].filter((wire) => !isHere(wire)),
    };
  } catch (error) {
    // A refusal is an answer to the caller, with the count of archives that still form a chain.
    // Other errors, an abort among them, go on.
    if (error instanceof ArchiveRefusal)
      return { problem: error.problem, detail: error.message, whole: error.whole };
    throw error;
  } finally {
    closeMembers(members);
  }
}

/** Larger ones were never counted. */
const countable = Number.MAX_SAFE_INTEGER / 2;

/**
 * Missing digits count as 0, which never raises a maximum that begins at 0. A row of digits too
 * long for a number becomes Infinity, and fails the comparison like other numbers beyond the
 * limit.
 */
function noteNumber(
  largest: { local: number; placed: number },
  of: "local" | "placed",
  digits: string | undefined,
): void {
  const number = Number(digits ?? 0);
  if (number < countable) largest[of] = Math.max(largest[of], number);
}

/** What it holds of messages, each with the id of its chat. */
async function* messagesOf(
  machine: ArchiveMachine,
  member: Member,
  signal: AbortSignal | undefined,
  wanted = (_chat: string) => true,
): AsyncGenerator<[chat: string, json: Record<string, unknown>]> {
  // Each call walks the header anew from its beginning, so an archive can be gone through several
  // times without its messages staying in memory.
  const json = headerOf(machine, member);
  let count = 0;
  for (const name of json.keys()) {
    if (name !== "messages" || !json.isObject()) {
      json.skip();
      continue;
    }
    for (const chat of json.keys()) {
      // The walk must deal with each value before it asks for the next key, so an unwanted chat is
      // skipped, not just passed over. Skipping also saves parsing its messages.
      if (!json.isList() || !wanted(chat)) {
        json.skip();
        continue;
      }
      for (const _ of json.elements()) {
        const message = asObject(json.take());
        if (message) yield [chat, message];
        // Counts elements that are no objects too, so that a long list of them still lets others
        // have a turn and notices an abort.
        if (++count % 1000 > 0) continue;
        await machine.turn();
        signal?.throwIfAborted();
      }
    }
  }
  // Reached only by a caller that takes everything; one that leaves its loop early hasn't had the
  // rest of the header read.
  json.finish();
}

interface Portion {
  /** The id that the chat has here. */
  chat: string;
  /**
   * The message already bears the id it will have here. Its path is filled in once its file is
   * written.
   */
  missing: { message: Message; body: Body | undefined }[];
  /** Messages that are there, but whose files aren't. */
  without: { id: string; body: Body }[];
  /** Messages that are there, and to which people have reacted. */
  reacted: { id: string; copy: Message }[];
  /**
   * Counts files that are to be written, from `missing` and `without` alike.
   */
  bytesOfFiles: number;
}

/**
 * Holds the state of one restore. The verdicts, bodies and places must be complete before the
 * first message is added, since #add and #restoreMember only look them up.
 */
export class ArchiveRestore {
  /** By chat and message, the archive that has the last word on it; -1 where the message went later. */
  readonly #verdicts = new Map<string, Map<string, number>>();
  /**
   * By chat and message, as the archive calls them. Filled from the oldest archive to the newest,
   * so the newest file for a message stays.
   */
  readonly #bodies = new Map<string, Map<string, Body>>();
  /** By chat, the ids of messages that got another one. */
  readonly #renamed = new Map<string, Map<string, string>>();
  readonly #restored: RestoredArchives = { messages: 0, added: 0, files: 0, faces: [] };
  #places: Places = new Map();
  /** For what another device of the user has sent. */
  readonly #admission: Admission | undefined;
  /** Written, and not yet named by anything. */
  #unsettled: { from: string; to: string }[] = [];
  /**
   * Goes on counting through the whole restore, so that two fresh names never have the same
   * number.
   */
  #fresh = 0;
  #doneBytes = 0;
  /**
   * The sizes of whole archives, against which the bytes of files read so far are measured for the
   * progress.
   */
  #allBytes = 0;

  constructor(
    private readonly machine: ArchiveMachine,
    private readonly db: Database,
    private readonly job: ArchivesToRestore,
  ) {
    this.#admission = job.delta && new Admission(db, job.delta.official, job.now);
  }

  async restore(): Promise<RestoredArchives> {
    const members = await openMembers(this.machine, this.job);
    try {
      // At least 1, as the progress is divided by it.
      this.#allBytes = members.reduce((sum, { file }) => sum + file.size, 0) || 1;
      const contacts = contactsOf(members);
      this.#places =
        this.#admission?.place(contacts) ?? this.db.transaction(() => writeChats(this.db, contacts));
      // The first archive needs no judging: a message without a verdict counts as 0, which is its
      // index. One that is in archives 0 and 2 gets verdict 2, and is restored from archive 2
      // alone.
      for (const [index, member] of members.entries()) if (index > 0) await this.#judge(member, index);
      for (const { bodies } of members) for (const body of bodies) this.#noteBody(body);
      // Notebooks come last: their entries name messages of other chats, which may get other ids.
      for (const notebooks of [false, true])
        for (const [index, member] of members.entries()) await this.#restoreMember(member, index, notebooks);
      await this.#restoreOwnFiles(members);
      return this.#restored;
    } finally {
      closeMembers(members);
    }
  }

  /** A later archive of a chain has changed these messages, or no longer has them. */
  async #judge(member: Member, index: number): Promise<void> {
    for await (const [chat, json] of messagesOf(this.machine, member, this.job.signal)) {
      const { id } = json;
      if (typeof id === "string") nested(this.#verdicts, chat).set(id, index);
    }
    // After the messages, so that "gone" wins within one archive. A later archive that has the
    // message again replaces the -1 with its own index.
    for (const [chat, ids] of Object.entries(asObject(member.fields.get("gone")) ?? {}))
      for (const id of asTexts(ids)) nested(this.#verdicts, chat).set(id, -1);
  }

  #noteBody(body: Body): void {
    // A file that names no chat is left to #restoreOwnFiles.
    const { chat, message } = body;
    if (chat !== undefined && message !== undefined) nested(this.#bodies, chat).set(message, body);
  }

  async #restoreMember(member: Member, index: number, notebooks: boolean): Promise<void> {
    // A chat that got no place is left out altogether.
    const wanted = (chat: string) => this.#places.has(chat) && chat.startsWith("f:") === notebooks;
    let from = "";
    let next = newPortion("");
    for await (const [chat, json] of messagesOf(this.machine, member, this.job.signal, wanted)) {
      const count = next.missing.length + next.reacted.length;
      // Looked at before a message is added, so a portion may exceed its bytes by one file: after
      // 63 MiB, a file of 100 MiB still joins.
      const isFull = count >= portion.messages || next.bytesOfFiles >= portion.bytesOfFiles;
      if (isFull || chat !== from) {
        await this.#keep(next);
        from = chat;
        next = newPortion(this.#places.get(chat)?.id ?? chat);
      }
      // An id with verdict -1 matches no index, so a message that went later is restored from
      // nowhere.
      const verdict = this.#verdicts.get(chat)?.get(String(json.id)) ?? 0;
      // Whatever can't be read is left out, so that one odd message doesn't hold back the others.
      const message = verdict === index ? orNone(() => messageFromJson(json)) : undefined;
      if (message) this.#add(next, from, message);
    }
    // The last portion has no following message to push it out.
    await this.#keep(next);
  }

  /**
   * Sorts a message into the portion: to be inserted, or there already but short of its file or of
   * reactions. One that is there complete adds nothing, and one that is over is only counted.
   */
  #add(next: Portion, from: string, message: Message): void {
    const { filedFromChat: source } = message;
    this.#restored.messages++;
    if (isOver(message, this.job.now)) return;
    const body = this.#bodies.get(from)?.get(message.id);
    // For a sync, only what the admission wants is inserted. What it doesn't want may still bring
    // a file or reactions to a message that is there.
    if (this.#admission?.wants(next.chat, message)) {
      next.missing.push({ message: underFreeId(this.db, next.chat, message, from), body });
      next.bytesOfFiles += body?.len ?? 0;
      return;
    }
    if (source !== undefined) this.#follow(message, source);
    const { missing, there } = findMissing(this.db, next.chat, message, from);
    const id = missing?.id ?? there;
    // Kept under the archive's ids for both chat and message, since that is how entries of
    // notebooks refer to them.
    if (id !== undefined && id !== message.id) nested(this.#renamed, from).set(message.id, id);
    if (there !== undefined && reactionTimes(message.changedAt).size > 0)
      next.reacted.push({ id: there, copy: message });
    if (missing && !this.#admission) next.missing.push({ message: missing, body });
    else if (body && there && this.#lacksFile(next.chat, there, message.mediaKey))
      next.without.push({ id: there, body });
    else return;
    next.bytesOfFiles += body?.len ?? 0;
  }

  /** An entry of a notebook names the chat, and perhaps the message, that it was filed from. */
  #follow(entry: Message, source: string): void {
    // If "m7" of the source chat became "m9" here, "local:m7" turns into "local:m9". A reference
    // without that prefix stays as it is.
    entry.filedFromChat = this.#places.get(source)?.id ?? source;
    const [, id] = /^local:(.*)$/s.exec(entry.refWire ?? "") ?? [];
    const renamed = id === undefined ? undefined : this.#renamed.get(source)?.get(id);
    if (renamed !== undefined) entry.refWire = `local:${renamed}`;
  }

  #lacksFile(chat: string, id: string, key: string | undefined): boolean {
    const row = this.db.get<{ path: string | null; key: string | null; deleted: number }>(
      "SELECT media_path AS path, media_key AS key, deleted FROM messages WHERE contact_id = ? AND id = ?",
      chat,
      id,
    );
    // The copy must have the same key as the row, where no key equals null; otherwise its file
    // would belong to something else. A deleted message gets no file back.
    if (!row || row.deleted || row.key !== (key ?? null)) return false;
    return !row.path || this.machine.sizeOf(resolveMedia(row.path, this.job)) === undefined;
  }

  /** Files first, and on the disk, or a crash could leave messages that name none. */
  async #keep({ chat, missing, reacted, without }: Portion): Promise<void> {
    if (missing.length + reacted.length + without.length === 0) return;
    const written: string[] = [];
    const put = async (body: Body) => {
      const { isNew, path } = await this.#writeBody(body);
      if (isNew && path) written.push(path);
      return path;
    };
    const named = new Set<string | undefined>();
    try {
      // Messages to be viewed once and deleted ones come back without their file.
      for (const { body, message } of missing)
        if (body && !message.viewOnce && !message.deleted) message.mediaPath = await put(body);
      const found: { id: string; path: string | undefined }[] = [];
      for (const { body, id } of without) found.push({ id, path: await put(body) });
      await this.#settle();
      const added = this.db.transaction(() => {
        const changed = new Set<string>();
        for (const { id, path } of found) if (path && keepDownload(this.db, chat, id, path)) changed.add(id);
        for (const { copy, id } of reacted) if (restoreReactions(this.db, chat, id, copy)) changed.add(id);
        // A sync that has brought something mustn't say that there was nothing.
        if (this.#admission) this.#restored.added += changed.size;
        return this.#insert(chat, missing);
      });
      // The chat has gone: nothing is in `named`, so the finally removes each file that this
      // portion has written.
      if (!added) return;
      for (const { mediaPath } of added) named.add(mediaPath);
      for (const { path } of found) named.add(path);
      this.#restored.added += added.length;
    } finally {
      // `written` has new files only, so one that was there before the restore is never removed
      // here.
      const kept = written.filter((path) => named.has(path));
      this.#restored.files += kept.length;
      this.#takeBack(written.filter((path) => !named.has(path)));
    }
    await this.#breathe();
  }

  /** Gives those that were added; nothing when the chat has gone. What else has come or gone meanwhile counts as well. */
  #insert(chat: string, missing: Portion["missing"]): Message[] | undefined {
    const messages = missing.map(({ message }) => message);
    const admission = this.#admission;
    if (!admission) return restoreMessages(this.db, chat, messages) ? messages : undefined;
    return messages.filter((message) => {
      // Asked once more inside the transaction, as files were awaited since #add has asked.
      if (!admission.wants(chat, message)) return false;
      admission.begin(chat);
      return restoreMessages(this.db, chat, [message]);
    });
  }

  /**
   * Writes a file from an archive under its own name, or under a fresh one where another has that. One that is there already,
   * as after a restore that was cut off, is taken as it is. No path for a name that can't be one.
   */
  async #writeBody(body: Body): Promise<{ path?: string; isNew: boolean }> {
    const name = safeName(body.name).slice(-longestName);
    // Empty, or dots alone such as "..", which would lead out of the folder.
    if (/^\.*$/.test(name)) return { isNew: false };
    const folder = `${this.job.root}/${body.cat}`;
    let path = `${folder}/${name}`;
    const isTaken = (one: string) =>
      this.machine.sizeOf(one) !== undefined || this.#unsettled.some(({ to }) => to === one);
    if (await this.#isThere(body, path)) return { path, isNew: false };
    // Begins from the plain name each time, so prefixes don't pile up: with a time of 5, "a.jpg"
    // becomes "y5000-0-a.jpg", then "y5000-1-a.jpg". Files not yet settled count as taken too,
    // though nothing lies at their places yet.
    while (isTaken(path)) path = `${folder}/y${this.job.now * 1000}-${this.#fresh++}-${name}`;
    const from = this.machine.scratch();
    // Noted before the first byte is written, so that #takeBack finds the scratch file even if
    // writing breaks off.
    this.#unsettled.push({ from, to: path });
    const file = this.machine.open(from, "write");
    try {
      for await (const [at, piece] of this.#piecesOf(body)) file.write(at, piece);
    } finally {
      file.close();
    }
    return { path, isNew: true };
  }

  async #isThere(body: Body, path: string): Promise<boolean> {
    // The length is compared first, which spares reading most files that differ.
    if (this.machine.sizeOf(path) !== body.len) return false;
    const file = this.machine.open(path, "read");
    try {
      for await (const [at, piece] of this.#piecesOf(body)) {
        const there = file.read(at, piece.length);
        if (there.length !== piece.length || there.some((byte, index) => byte !== piece[index])) return false;
      }
      return true;
    } finally {
      file.close();
    }
  }

  /**
   * A file of 2.5 MiB comes as pieces at 0, 1 MiB and 2 MiB, the last of half the size. Comparing
   * and writing both read through here, so a file may count twice in the progress.
   */
  async *#piecesOf({ at, len, member }: Body): AsyncGenerator<[at: number, piece: Uint8Array]> {
    for (let done = 0; done < len; ) {
      const piece = member.file.read(at + done, Math.min(pieceSize, len - done));
      if (piece.length === 0) throw new ArchiveRefusal("damaged", "a file is cut off");
      yield [done, piece];
      done += piece.length;
      this.#doneBytes += piece.length;
      if (done % (pieceSize * 8) === 0) await this.#breathe();
    }
  }

  async #settle(): Promise<void> {
    await this.machine.settle(this.#unsettled);
    // Not reached when settling fails, so the list still tells #takeBack which scratch files to
    // remove.
    this.#unsettled = [];
  }

  #takeBack(written: string[]): void {
    for (const path of [...this.#unsettled.map(({ from }) => from), ...written]) this.machine.remove(path);
    this.#unsettled = [];
  }

  /** Pictures, recordings and transcripts. Of each picture only the newest counts, and nothing that is here is replaced. */
  async #restoreOwnFiles(members: Member[]): Promise<void> {
    const listed = namesListedIn(members.at(-1));
    const seen = new Set<string>();
    const written: string[] = [];
    let isKept = false;
    try {
      // From the newest archive back, so the first file seen under a key is the newest.
      for (const body of members.flatMap(({ bodies }) => bodies).reverse()) {
        const { cat, k, name, role, who } = body;
        // Pictures are told apart by whose they are, the others by a path such as
        // "recordings/a.enc", the form in which namesListedIn gives them.
        const key = cat === "profile" ? `${role}|${who}` : `${cat}/${name}`;
        const isWanted = cat === "profile" ? k !== undefined : listed.has(key);
        if (body.chat !== undefined || !isWanted || seen.has(key)) continue;
        seen.add(key);
        // The name alone decides here; the bytes aren't compared. Without a path, the file is then
        // passed over.
        const stays =
          cat !== "profile" && this.machine.sizeOf(`${this.job.root}/${cat}/${name}`) !== undefined;
        const { isNew, path } = stays ? { isNew: false } : await this.#writeBody(body);
        if (!path) continue;
        if (isNew) written.push(path);
        if (cat === "profile") this.#restored.faces.push({ role, who, path, k, isNew });
      }
      await this.#settle();
      this.#restored.files += written.length;
      // Until everything is settled, a failure takes back all new files of this step together.
      isKept = true;
    } finally {
      if (!isKept) this.#takeBack(written);
    }
  }

  async #breathe(): Promise<void> {
    // The abort is checked after the turn, so one that came during it is noticed. Portions stored
    // before stay.
    await this.machine.turn();
    this.job.signal?.throwIfAborted();
    // Held at 1, because bytes that are compared and then written count twice.
    this.job.onDone?.(Math.min(1, this.#doneBytes / this.#allBytes));
  }
}

/** The recordings and transcripts that a backup tells of, under safe names only, as "recordings/a.enc". */
function namesListedIn(member: Member | undefined): Set<string> {
  // A recording or transcript that the newest archive no longer lists isn't restored, even if an
  // older one has its bytes. Thumbnails count like the files they belong to.
  const names = new Set<string>();
  for (const [cat, index] of [
    ["recordings", "recording_index"],
    ["transcripts", "transcript_index"],
  ])
    for (const [name, record] of Object.entries(asObject(member?.fields.get(index as string)) ?? {}))
      for (const one of [name, asText(asObject(record)?.thumb)])
        if (one && one === safeName(one)) names.add(`${cat}/${one}`);
  return names;
}

function newPortion(chat: string): Portion {
  return { chat, missing: [], without: [], reacted: [], bytesOfFiles: 0 };
}

/**
 * Puts in an empty map where there was none, so it serves for writing; lookups use get and leave
 * the maps as they are.
 */
function nested<Value>(maps: Map<string, Map<string, Value>>, name: string): Map<string, Value> {
  const known = maps.get(name);
  if (known) return known;
  const map = new Map<string, Value>();
  maps.set(name, map);
  return map;
}
