import { fromBase64 } from "#crypto/primitives/encoding.ts";
import type { ArchiveToWrite, ListedFile, WrittenArchive } from "#platform/archives.ts";
import type { Database } from "#platform/database.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Place } from "#records/conversation.ts";
import { type Message, messageToJson } from "#records/message.ts";
import { loadAllMessages, loadMessagesById, loadReadable, rowsOfChat } from "../history/chats.ts";
import { orIfDamaged } from "../history/report.ts";
import { resolveMedia } from "../moved-paths.ts";
import type { ArchiveMachine, BlockingFile } from "./archive-machine.ts";
import { type ChainState, fileKey, hashesIn, hashOf, metaHashOf, readState } from "./chain-state.ts";
import {
  beginning,
  bucketOf,
  headerAt,
  mustBeReadable,
  overhead,
  padFor,
  padKey,
  SealedText,
  unsealedPieces,
} from "./container.ts";

/** A file in the archive, as its header lists it. */
interface Entry {
  c?: string;
  id?: string;
  cat: string;
  n: string;
  len: number;
  role?: string;
  who?: string;
  k?: string | null;
}

/** By chat and id, the only messages that an archive is to hold: with their files, or without. */
export type Chosen = Map<string, ReadonlyMap<string, "whole" | "text">>;

interface Listed {
  entry: Entry;
  path: string;
}

const pieceSize = 1 << 20;
const idsAtOnce = 200;
/** In bytes. So much of the disk a large archive leaves to all other programs. */
const spared = 100 << 20;

/** Writes one archive: everything, or with `since` what has changed after the last one of a chain. */
export class ArchiveWriter {
  readonly #key: Uint8Array;
  readonly #listed: Listed[] = [];
  #last: ChainState | undefined;
  #messages = 0;
  #gone = 0;
  /** Messages and files that the disk doesn't give any more. Where even their number is unknown, one. */
  #unread = 0;
  /** Files of messages that have vanished from the disk. */
  #vanished = 0;

  constructor(
    private readonly machine: ArchiveMachine,
    private readonly db: Database,
    private readonly job: ArchiveToWrite,
    private readonly only?: Chosen,
  ) {
    this.#key = fromBase64(job.key);
  }

  async write(): Promise<WrittenArchive> {
    const { machine } = this;
    const { path, since, state } = this.job;
    if (since !== undefined) {
      this.#last = await readState(machine, since, this.#key);
      if (!this.#last) throw new PlatformError("damaged", "the chain's state can't be read");
    }
    const file = machine.open(path, "write");
    try {
      const written = await this.#fill(file);
      file.close();
      if (written.unchanged) machine.remove(path);
      return written;
    } catch (error) {
      file.close();
      machine.remove(path);
      if (state !== undefined) machine.remove(state);
      throw error;
    }
  }

  async #fill(file: BlockingFile): Promise<WrittenArchive> {
    const { machine } = this;
    const { fields, files, media, most = Infinity, state } = this.job;
    const header = new SealedText(machine, file, headerAt, this.#key);
    header.write("{");
    for (const [name, value] of Object.entries(fields))
      header.write(`${JSON.stringify(name)}:${JSON.stringify(value)},`);
    const hashes = await this.#writeMessages(header);
    if (media) for (const one of files) this.#list(one);
    const fresh = this.#last ? this.#listed.filter((one) => this.#isNew(one)) : this.#listed;
    const filesAt = header.plainLength;
    const length = this.#endHeader(header, fresh);

    const meta = metaHashOf(machine, fields);
    const counts = { chats: hashes.size, messages: this.#messages, files: fresh.length };
    if (this.#last && this.#messages + this.#gone + fresh.length === 0 && meta === this.#last.meta)
      return { ...counts, unread: this.#allUnread, size: 0, bytesOfFiles: 0, unchanged: true };

    let end = headerAt + length;
    const bytes = fresh.reduce((sum, { entry }) => sum + entry.len, 0);
    // Told before gigabytes are copied.
    if (bytes > 0 && end + bytes > most) throw new PlatformError("too-long", "the files don't fit");
    this.#expectRoom(end, bucketOf(end + bytes) - end);
    const there: Listed[] = [];
    for (const one of fresh) {
      if (!(await this.#copy(one, file, end))) continue;
      there.push(one);
      end += one.entry.len;
    }
    if (there.length < fresh.length) this.#listOnly(there, file, { length, filesAt });
    file.write(0, beginning(length));
    const size = this.#fillUp(file, end);
    if (state !== undefined) this.#writeState(state, hashes, there, size);
    return {
      ...counts,
      unread: this.#allUnread,
      size,
      files: there.length,
      unchanged: false,
      bytesOfFiles: end - headerAt - length,
    };
  }

  get #allUnread(): number {
    return this.#unread + this.#vanished;
  }

  /** Gives the JSON of all hashes by chat, also of messages that haven't changed. */
  async #writeMessages(header: SealedText): Promise<Map<string, string[]>> {
    const hashes = new Map<string, string[]>();
    const gone: [chat: string, ids: string[]][] = [];
    header.write('"messages":{');
    let chats = 0;
    for (const chat of this.#chats()) {
      const before = this.#last && hashesIn(this.#last.messages.get(chat));
      const parts: string[] = [];
      hashes.set(chat, parts);
      let count = 0;
      const unreadBefore = this.#unread;
      const open = () => header.write(`${chats++ > 0 ? "," : ""}${JSON.stringify(chat)}:[`);
      if (!before) open();
      for (const page of this.#pagesOf(chat)) {
        const pageHashes: string[] = [];
        for (const message of page) {
          const json = JSON.stringify(messageToJson(message));
          const hash = hashOf(this.machine, json);
          pageHashes.push(`${JSON.stringify(message.id)}:"${hash}"`);
          const known = before?.get(message.id);
          before?.delete(message.id);
          this.#listFileOf(chat, message, known === undefined);
          if (known === hash) continue;
          if (before && count === 0) open();
          header.write(count++ > 0 ? `,${json}` : json);
        }
        parts.push(pageHashes.join());
        mustBeReadable(header.plainLength);
        this.#expectRoom(header.plainLength, 0);
        await this.#breathe();
      }
      if (!before || count > 0) header.write("]");
      this.#messages += count;
      if (!before || before.size === 0) continue;
      if (this.#unread === unreadBefore) gone.push([chat, [...before.keys()]]);
      // Some of them are only unreadable, and nobody knows which.
      else parts.push(Array.from(before, ([id, hash]) => `${JSON.stringify(id)}:"${hash}"`).join());
    }
    header.write("}");
    for (const [chat, raw] of this.#last?.messages ?? [])
      if (!hashes.has(chat)) gone.push([chat, [...hashesIn(raw).keys()]]);
    const lists = gone.filter(([, ids]) => ids.length > 0);
    this.#gone = lists.reduce((sum, [, ids]) => sum + ids.length, 0);
    if (this.#last) header.write(`,"gone":${JSON.stringify(Object.fromEntries(lists))}`);
    return hashes;
  }

  *#pagesOf(chat: string): Generator<Message[]> {
    const only = this.only && [...(this.only.get(chat)?.keys() ?? [])];
    if (only)
      for (let at = 0; at < only.length; at += idsAtOnce)
        yield loadMessagesById(this.db, chat, only.slice(at, at + idsAtOnce));
    else
      for (let last: Message | undefined; ; ) {
        const after = last && { at: last.ts, id: last.id };
        const page = orIfDamaged(() => loadAllMessages(this.db, chat, after));
        if (!page) return yield* this.#readableOf(chat, after);
        last = page.at(-1);
        if (!last) return;
        yield page;
      }
  }

  /** A part of the history is damaged: gives what can be read after this message, and counts the rest. */
  *#readableOf(
    chat: string,
    { at: from, id: last }: Place = { at: -Infinity, id: "" },
  ): Generator<Message[]> {
    const rows = orIfDamaged(() => rowsOfChat(this.db, chat, from));
    if (!rows) this.#unread++;
    for (let at = 0; at < (rows?.length ?? 0); at += idsAtOnce) {
      const found = loadReadable(this.db, rows?.slice(at, at + idsAtOnce) ?? [], () => this.#unread++);
      yield found.filter(({ id, ts }) => ts > from || id > last);
    }
  }

  /** As the header lists them. */
  #chats(): string[] {
    const { contacts } = this.job.fields;
    return (contacts as { id: string }[]).map(({ id }) => id);
  }

  /** A reference in a notebook shows the file of its source. What may be seen once isn't kept. */
  #listFileOf(chat: string, message: Message, isNew: boolean): void {
    const { deleted, expiresAt, id, mediaGone, mediaKey, mediaPath, refWire, viewOnce } = message;
    if (this.only?.get(chat)?.get(id) === "text") return;
    if (!this.job.media || !mediaPath || deleted || viewOnce || refWire !== undefined) return;
    const path = resolveMedia(mediaPath, this.job);
    const cat = path.includes("/files/") ? "files" : "media";
    const entry = this.#list({ cat, path }, { c: chat, id });
    // A file that is still being sealed has no key. Messages that disappear lose their files first.
    if (!entry && mediaKey && !mediaGone && expiresAt === 0) this.#vanished++;
    // Two messages can share a file, and each needs its own line.
    if (entry && isNew) this.#last?.files.delete(fileKey(entry));
  }

  #list({ cat, path, ...more }: ListedFile, of: { c?: string; id?: string } = {}): Entry | undefined {
    const len = this.machine.sizeOf(path);
    if (!len) return undefined;
    const entry: Entry = { ...of, cat, n: path.slice(path.lastIndexOf("/") + 1), len, ...more };
    this.#listed.push({ entry, path });
    return entry;
  }

  #isNew({ entry }: Listed): boolean {
    return !this.#last?.files.has(fileKey(entry));
  }

  /** Gives its sealed length. With `length`, that of the text, it is filled up to that. */
  #endHeader(header: SealedText, files: Listed[], length?: number): number {
    const { begins } = this.job;
    const chain = this.#last
      ? { id: this.#last.chain, seq: this.#last.seq + 1 }
      : begins && { id: begins, seq: 0 };
    header.write(',"media":[');
    for (const [index, { entry }] of files.entries())
      header.write((index > 0 ? "," : "") + JSON.stringify(entry));
    header.write("]");
    if (chain) header.write(`,"chain":${JSON.stringify(chain)}`);
    const letters =
      length === undefined ? padFor(header.plainLength + 1) : length - header.plainLength - 1 - padKey;
    if (letters !== undefined) {
      header.write(',"pad":"');
      for (let left = letters; left > 0; left -= 65_536) header.write("x".repeat(Math.min(left, 65_536)));
      header.write('"');
    }
    header.write("}");
    return header.end();
  }

  /**
   * Files went while they were copied, so the header is sealed anew, in place: without them, and as long as before. Each
   * piece is read before anything is written there.
   */
  #listOnly(files: Listed[], file: BlockingFile, { length, filesAt }: { length: number; filesAt: number }) {
    const { machine } = this;
    const next = unsealedPieces(machine, { file, at: headerAt, length }, this.#key);
    let piece = next()?.slice();
    const header = new SealedText(machine, file, headerAt, this.#key);
    for (; piece && header.plainLength < filesAt; piece = next()?.slice())
      header.writeBytes(piece.subarray(0, filesAt - header.plainLength));
    this.#endHeader(header, files, length - overhead);
  }

  /** Gives the size of the whole archive. */
  #fillUp(file: BlockingFile, end: number): number {
    const size = Math.max(end, Math.min(bucketOf(end), this.job.most ?? Infinity));
    for (let at = end; at < size; at += pieceSize)
      file.write(at, this.machine.random(Math.min(pieceSize, size - at)));
    return size;
  }

  #writeState(path: string, hashes: Map<string, string[]>, files: Listed[], size: number): void {
    const { begins: chain, fields, startedAt } = this.job;
    const last = this.#last;
    const facts = last
      ? { chain: last.chain, seq: last.seq + 1, base_at: last.baseAt, base_bytes: last.baseBytes }
      : { chain, seq: 0, base_at: startedAt, base_bytes: size };
    const start = { v: 1, ...facts, delta_bytes: last ? last.deltaBytes + size : 0 };
    const file = this.machine.open(path, "write");
    try {
      const text = new SealedText(this.machine, file, 0, this.#key);
      text.write(JSON.stringify({ ...start, meta: metaHashOf(this.machine, fields) }).slice(0, -1));
      text.write(',"msgs":{');
      let chats = 0;
      for (const [chat, pages] of hashes) {
        text.write(`${chats++ > 0 ? "," : ""}${JSON.stringify(chat)}:{`);
        for (const [index, page] of pages.entries()) text.write((index > 0 ? "," : "") + page);
        text.write("}");
      }
      const sent = new Set([...(last?.files ?? []), ...files.map(({ entry }) => fileKey(entry))]);
      text.write(`},"files":${JSON.stringify([...sent])}}`);
      text.end();
    } finally {
      file.close();
    }
  }

  async #breathe(): Promise<void> {
    await this.machine.turn();
    this.job.signal?.throwIfAborted();
  }

  /** So much is written, and so much is still to come. */
  #expectRoom(written: number, more: number): void {
    if (this.machine.roomAt(this.job.path) < more + Math.min(written + more, spared))
      throw new PlatformError("full", "the disk has no room for the archive");
  }

  /** False for a file that can't be read, or is no longer what was listed: messages expire and are deleted meanwhile. */
  async #copy({ entry, path }: Listed, to: BlockingFile, at: number): Promise<boolean> {
    const from = this.#orUnread(() => this.machine.open(path, "read"));
    if (!from) return false;
    try {
      if (from.size !== entry.len) return false;
      for (let done = 0; done < entry.len; ) {
        const piece = this.#orUnread(() => from.read(done, Math.min(pieceSize, entry.len - done)));
        if (!piece?.length) return false;
        to.write(at + done, piece);
        done += piece.length;
        if (done % (pieceSize * 8) === 0) await this.#breathe();
      }
      return true;
    } finally {
      from.close();
    }
  }

  /** One damaged file doesn't keep all else from being backed up. */
  #orUnread<Result>(read: () => Result): Result | undefined {
    try {
      return read();
    } catch (error) {
      if (!(error instanceof PlatformError && error.code === "missing")) this.#unread++;
      return undefined;
    }
  }
}
