import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { readJsonObject } from "#core/json.ts";
import { Rounds } from "#core/serial.ts";
import { fromUtf8, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { hkdf, shaHex } from "#crypto/primitives/primitives.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk, PlatformError } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";

export interface Taking {
  /** The document takes the place of what there is, as at a start. One from a backup only adds to it. */
  readonly replace: boolean;
  readonly document: Readonly<Record<string, unknown>>;
}

/** How one key of a document is read and written. */
export interface KeptForm<Value> {
  empty(): Value;
  /** What the value is once the stored one has been taken in. That may be anything, or nothing. */
  take(stored: unknown, present: Value, how: Taking): Value;
  /** What is undefined isn't written. */
  write(value: Value): unknown;
}

/** One key of a document, held by the family that it belongs to. */
export interface Kept<Value> {
  value: Value;
}

interface Row<Value = unknown> extends Kept<Value> {
  readonly form: KeptForm<Value>;
}

/** How long changes may wait that come with every look at a feed. */
const shortly = 5000;
const retryPause = 30_000;

/**
 * A JSON object in a sealed file, with keys that several families own. It is there while the history is open, and goes
 * from memory with the lock.
 *
 *     readonly #tags = this.document.keep("freqs", textList);
 *     this.#tags.value.push(tag);
 *     this.document.save();
 */
export class KeptDocument extends Family {
  readonly #rows = new Map<string, Row>();
  /** What a later version has written under keys of its own. */
  #strange: Readonly<Record<string, unknown>> = {};
  #state: "closed" | "open" | "unwritable" = "closed";
  readonly #writes = new Rounds(() => this.#write());
  #soon: Timer | undefined;
  #isDirty = false;
  #isCramped = false;
  /** What the lock or the end of the account found unwritten. */
  #last: string | undefined;
  /** What is on the disk. Many a look at what is new changes nothing, and then nothing is written. */
  #written: string | undefined;
  #file: { readonly name: string; readonly key: string } | undefined;

  constructor(
    app: AppState,
    private readonly name: string,
  ) {
    super(app);
  }

  keep<Value>(key: string, form: KeptForm<Value>): Kept<Value> {
    const row: Row<Value> = { value: form.empty(), form };
    this.#rows.set(key, row as unknown as Row);
    return row;
  }

  /** What was stored is at hand. Before that, and behind the lock, nothing is kept. */
  get isOpen(): boolean {
    return this.#state !== "closed";
  }

  /** What is changed now lasts. In the quiet session and while nobody can tell what is stored, it goes with the lock. */
  get isWritable(): boolean {
    return this.#state === "open";
  }

  override async storeOpened(): Promise<void> {
    const { storeBoot } = this.app;
    const { opening } = storeBoot;
    const stored = await this.#read();
    // On a slow disk, the lock may have come and gone, and the user have changed what was read since.
    if (opening !== storeBoot.opening) return;
    this.#clear();
    this.#state = stored ? "open" : "unwritable";
    this.take(stored ?? {}, { replace: true });
    this.#strange = Object.fromEntries(Object.entries(stored ?? {}).filter(([key]) => !this.#rows.has(key)));
    this.app.changed();
  }

  override storeClosed(): Promise<void> {
    return this.#close();
  }

  override stop(): Promise<void> {
    return this.#close();
  }

  /** Takes in a whole document, each key by itself: one that can't be read leaves the others as they are. */
  take(document: Readonly<Record<string, unknown>>, { replace }: Pick<Taking, "replace">): void {
    for (const [key, row] of this.#rows) {
      try {
        row.value = row.form.take(document[key] ?? undefined, row.value, { replace, document });
      } catch (error) {
        logError(this.app.log, "zidure_key_unread", error, { doc: this.name, key });
      }
    }
  }

  /** As it is stored, and as backups have it. */
  toJson(): Record<string, unknown> {
    const entries = [...this.#rows].map(([key, { form, value }]) => [key, form.write(value)] as const);
    return { ...this.#strange, ...Object.fromEntries(entries.filter(([, value]) => value !== undefined)) };
  }

  /**
   * Changes that come together are written together. A failure is logged, and all of it is tried again until it is written. Of a full
   * disk the user is told, once. Whoever waits for it learns of neither.
   */
  save(): Promise<void> {
    const saved = this.saved().catch((error) => {
      const isFull = isFullDisk(error);
      if (isFull && !this.#isCramped) this.app.snacks.showVelmuraSnack(diskIsFull, { kind: "error" });
      this.#isCramped ||= isFull;
      throw error;
    });
    return this.app.aside("zidure_save_fail", saved);
  }

  /** Settles when all changes so far are on the disk. */
  async saved(): Promise<void> {
    if (this.#state !== "open") return;
    this.#isDirty = true;
    await this.#writes.run();
  }

  /** Waits for the disk like `saved`, for what others must not hear of before. Fails when nothing can be written. */
  async stored(): Promise<void> {
    if (this.#state !== "open") throw new Error("there is nowhere to write it to");
    await this.saved();
  }

  /** For what changes all the time, and may be lost with a crash. */
  saveSoon(pause = shortly): void {
    if (this.#state !== "open") return;
    this.#isDirty = true;
    this.#soon ??= this.app.clock.after(pause, () => {
      this.#soon = undefined;
      this.save();
    });
  }

  /** Nothing when nobody can tell what is stored. Then nothing may be written in its place either. */
  async #read(): Promise<Record<string, unknown> | undefined> {
    const { log, program, quiet, storage, storeBoot } = this.app;
    const { opening } = storeBoot;
    const history = quiet.decoyActive ? undefined : await storeBoot.dbKeyFor();
    if (!history) return undefined;
    this.#file = fileOf(this.name, history);
    const path = storage.sealedBlobPath("zidure", this.#file.name);
    // A disk that can't be asked isn't an empty one, and what is there would be written over.
    const isMissing = await program.platform.files.stat(path).then(
      (found) => !found,
      () => false,
    );
    if (isMissing) return {};
    const outOfReach = () => void log("echo", "document_out_of_reach", { doc: this.name });
    const sealed = await storage.readRaw(path);
    if (!sealed) return outOfReach();
    let document: Record<string, unknown> | undefined;
    try {
      const plain = await program.platform.seals.open(sealed, this.#file.key, { spent: true });
      document = readJsonObject(fromUtf8(plain));
    } catch (error) {
      // The page may lack a worker to open it with, while all that is in it is whole.
      if (error instanceof PlatformError && error.code !== "damaged") return outOfReach();
    }
    // After a lock, another one may be in its place.
    if (document || opening !== storeBoot.opening) return document;
    log("echo", "document_set_aside", { doc: this.name });
    await program.platform.files.rename(path, `${path}.unread`);
    return {};
  }

  async #write(): Promise<void> {
    const text = this.#last ?? (this.#state === "open" ? JSON.stringify(this.toJson()) : undefined);
    const file = this.#file;
    if (text === undefined || !file) return;
    this.#isDirty = false;
    if (text === this.#written) return;
    try {
      const { program, storage } = this.app;
      const { blob } = await program.platform.seals.seal(utf8(text), file.key);
      await storage.writeSealedBlob("zidure", file.name, blob);
      this.#isCramped = false;
      this.#written = this.isOpen ? text : undefined;
    } catch (error) {
      this.#isDirty = true;
      this.#written = undefined;
      // The lock came meanwhile, and has only this text left for its own try.
      if (!this.isOpen) this.#last ??= text;
      this.saveSoon(retryPause);
      throw error;
    }
  }

  /** Nothing stays in memory, so what isn't written yet is put into its text first. */
  async #close(): Promise<void> {
    if (!this.isOpen) return;
    this.#soon?.stop();
    this.#soon = undefined;
    if (this.#isDirty) this.#last = JSON.stringify(this.toJson());
    this.#state = "closed";
    this.#clear();
    try {
      // Waits for what is being written just now as well.
      await this.#writes.run();
    } finally {
      this.#last = undefined;
    }
  }

  #clear(): void {
    for (const row of this.#rows.values()) row.value = row.form.empty();
    this.#strange = {};
    this.#written = undefined;
  }
}

/** A family with keys in a document. */
export abstract class Keeper extends Family {
  constructor(
    app: AppState,
    protected readonly document: KeptDocument,
  ) {
    super(app);
  }
}

/** The file of a document. It belongs to one history, which stays when the account moves to new words, and isn't there for other words. */
function fileOf(name: string, history: string): { name: string; key: string } {
  const key = toBase64(hkdf(utf8(history), `velmura/zidure-document/v1:${name}`));
  return { name: `${name}-${shaHex(key).slice(0, 16)}.enc`, key };
}
