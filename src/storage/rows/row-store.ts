import { orNone } from "#core/or-none.ts";
import { Rounds } from "#core/serial.ts";
import { fromUtf8, toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { isDamage } from "../history/report.ts";
import { formerKeyOf } from "./former-keys.ts";
import { RowCatalogue } from "./row-catalogue.ts";
import { type RowChange, type RowTable, rowFileName } from "./row-file.ts";
import { textOf } from "./row-forms.ts";
import type { RowKeeper, Rows } from "./rows.ts";

/** How long changes that the disk refused wait for their next try. */
const retryPause = 30_000;

/** The rows that the quiet session begins with, as JSON, by table and id. */
export type QuietRows = ReadonlyMap<string, ReadonlyMap<string, string>>;

/**
 * Keeps the rows of one account in a database of their own. They aren't in the history, which may be set aside or
 * swapped for the quiet one: without a peer's row, whatever key the relay names would be pinned. For the same reason
 * no row can be changed until all have been read.
 */
export class RowStore extends RowCatalogue {
  readonly #file = this.app.program.platform.rowFile(this.app.slot);
  #state: "unread" | "open" | "unreadable" | "closed" = "unread";
  #prepared: Promise<void> | undefined;
  #opening: Promise<boolean> | undefined;
  /** By table and id. */
  #unwritten = new Map<string, RowChange>();
  readonly #writes = new Rounds(() => this.#write());
  #hasFile = false;
  /** The file was gone. What it held may be in older backups. */
  #isLost = false;
  #retry: Timer | undefined;

  /**
   * Only opens the file, and doesn't wait for that. Reading it now would hold up the start's small calls behind large
   * answers, so `open` does that while the history's key is being stretched.
   */
  override load(): void {
    if (this.#quietRows) return;
    this.#prepared = this.#prepare();
    // A failure shows where this is waited for.
    this.#prepared.catch(() => {});
  }

  override chatDeleted({ contact }: Conversation): void {
    for (const rows of this.chatTables) rows.delete(contact.id);
  }

  /** All rows have been read. Until then, a missing row doesn't mean that there is none. */
  get isOpen(): boolean {
    return this.#state === "open";
  }

  /** The last try to open them failed. */
  get unreadable(): boolean {
    return this.#state === "unreadable";
  }

  /** Gives whether all rows are at hand. After a failure, the next call tries again. */
  open(): Promise<boolean> {
    this.#opening ??= this.#open();
    return this.#opening;
  }

  /** Settles when all changes so far are on the disk, and fails when the disk refuses them. */
  saved(): Promise<void> {
    return this.#writes.run();
  }

  /** What the quiet session may have of them. `chosen` has the ids of its chats and of the people in them. */
  quietRows(chosen: ReadonlySet<string>): QuietRows {
    const textsOf = ({ all, form }: Rows<unknown>) =>
      [...chosen].flatMap((id) => {
        const text = textOf(form, all.get(id));
        return text === null ? [] : [[id, text] as const];
      });
    return new Map([...this.quietTables].map(([name, rows]) => [name, new Map(textsOf(rows))]));
  }

  /** In the quiet session, the file is never opened and changes stay in memory. */
  get #quietRows(): QuietRows | undefined {
    return this.app.quiet.decoyActive ? this.app.program.quietSwitch.session?.rows : undefined;
  }

  /** Writes what is left, if it can. */
  async close(): Promise<void> {
    this.#state = "closed";
    await this.saved().catch((error) => logError(this.app.log, "rows_write_fail", error));
    // The file's thread, or the way to it, may be gone already.
    await this.#file.close().catch(() => {});
  }

  protected keeperOf(table: RowTable): RowKeeper {
    const placeOf = (id: string) => `${table.name}|${id}`;
    return {
      keep: (id, text) => {
        if (!this.isOpen) throw new PlatformError("gone", "the rows aren't open");
        if (this.app.quiet.decoyActive) return;
        if (this.#unwritten.size === 0) this.#writeAside();
        this.#unwritten.set(placeOf(id), [table, id, text]);
      },
      fetch: async (id) =>
        this.#unwritten.get(placeOf(id))?.[2] ?? this.#asking(() => this.#file.read(table, id)),
    };
  }

  #writeAside(): void {
    this.app.aside("rows_write_fail", this.saved());
  }

  async #write(): Promise<void> {
    const changes = this.#unwritten;
    if (changes.size === 0) return;
    this.#unwritten = new Map();
    try {
      await this.#beginFile();
      await this.#asking(() => this.#file.write([...changes.values()]));
    } catch (error) {
      this.#unwritten = new Map([...changes, ...this.#unwritten]);
      this.#retry?.stop();
      this.#retry = this.app.clock.after(retryPause, () => this.#writeAside());
      throw error;
    }
  }

  /** When the thread beside the file has ended, another opens it again. Rows beside a damaged page go on in a new file. */
  async #asking<T>(ask: () => Promise<T>): Promise<T> {
    try {
      return await ask();
    } catch (error) {
      const key = await this.app.secureStore.rowsKey.read();
      const isGone = error instanceof PlatformError && error.code === "gone";
      if (!(isGone || isDamage(error)) || !key) throw error;
      await (isGone ? this.#openFile(key) : this.#salvage(key));
      return ask();
    }
  }

  /** The keys of some people are lost, as when the whole file is gone: the next ones that the relay names are pinned. */
  async #salvage(key: string): Promise<void> {
    const { backups, ended, log, losses } = this.app;
    ended.throwIfAborted();
    log("security", "rows_damaged");
    await losses.note("missing_keys");
    await backups.spared.beginGap();
    await this.#file.salvage(key, [...this.tables.keys()]);
  }

  async #open(): Promise<boolean> {
    const { ended, log } = this.app;
    try {
      if (this.#quietRows) this.#restore(this.#quietRows);
      else await (this.#prepared ?? this.#prepare());
      if (this.#hasFile) await this.#read();
      ended.throwIfAborted();
      if (this.#isLost) await this.app.backups.spared.beginGap();
      this.#isLost = false;
      this.#state = "open";
    } catch (error) {
      if (ended.aborted) return false;
      logError(log, "rows_unreadable", error);
      this.#state = "unreadable";
      this.#prepared = undefined;
      this.#opening = undefined;
    }
    this.app.changed();
    return this.isOpen;
  }

  async #prepare(): Promise<void> {
    const { secureStore } = this.app;
    // Then a key that is stored reads as none.
    if (secureStore.memoryOnly) throw new PlatformError("not-available", "the key store doesn't answer");
    const key = await secureStore.rowsKey.read();
    if (key) {
      // Nothing brings a file back that is gone, so they begin anew, and the user has to be told.
      // A power failure can leave an empty one.
      if (!(await this.app.program.platform.files.stat(this.#path))?.size) {
        this.app.log("security", "rows_lost");
        await this.app.losses.note("missing_keys");
        this.#isLost = true;
      }
      await this.#openFile(key);
      this.#hasFile = true;
    }
    await this.#takeOver();
  }

  async #openFile(key: string): Promise<void> {
    this.app.ended.throwIfAborted();
    await this.#file.open(key);
  }

  get #path(): string {
    return `${this.app.program.platform.files.support}/${rowFileName(this.app.slot)}`;
  }

  /** With the first row. The key is kept after the empty file and before any row, so a key without a file means a loss. */
  async #beginFile(): Promise<void> {
    if (this.#hasFile) return;
    const { program, secureStore } = this.app;
    const { files } = program.platform;
    // A file without a key is what the wipe of an earlier account couldn't delete, or an empty one.
    await this.#file.close();
    if (await files.stat(this.#path)) await files.remove(this.#path);
    const key = toHex(randomBytes(32));
    await this.#openFile(key);
    await secureStore.rowsKey.save(key);
    this.#hasFile = true;
  }

  /**
   * Moves here what earlier versions kept in the key store. It is deleted there only once it is on the disk here, and
   * nothing changes before that, so a start that is killed on the way can simply be repeated.
   */
  async #takeOver(): Promise<void> {
    const { log, secureStore } = this.app;
    const taken = new Set<string>();
    for (const [table, { form }] of this.tables) {
      const { key, split } = formerKeyOf(table.name);
      const former = await secureStore.read(key);
      if (former === undefined) continue;
      const changes = split(orNone(() => JSON.parse(former))).flatMap(([id, json]): RowChange[] => {
        const text = textOf(form, form.read(json));
        return text === null ? [] : [[table, id, text]];
      });
      await this.#beginFile();
      await this.#file.write(changes, { onlyMissing: true });
      taken.add(key);
    }
    await Promise.all([...taken].map((key) => secureStore.remove(key)));
    if (taken.size > 0) log("lifecycle", "rows_taken_over", { keys: taken.size });
  }

  #restore(given: QuietRows): void {
    for (const [name, rows] of this.quietTables)
      for (const [id, text] of given.get(name) ?? []) rows.restore(id, JSON.parse(text));
  }

  async #read(): Promise<void> {
    const json = await this.#asking(() => this.#file.readAll([...this.tables.keys()]));
    const found: unknown[][] = JSON.parse(fromUtf8(json));
    for (const [index, rows] of [...this.tables.values()].entries()) {
      const list = found[index] ?? [];
      for (let at = 0; at < list.length; at += 2) rows.restore(list[at] as string, list[at + 1]);
    }
  }
}
