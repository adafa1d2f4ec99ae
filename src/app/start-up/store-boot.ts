import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { deriveDbKey } from "#crypto/identity/word-keys.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import { isOver, Over } from "#platform/over.ts";
import { historyNames } from "#storage/history/names.ts";
import { damagedPage, isDamage, threadEnded } from "#storage/history/report.ts";
import type { Opening } from "#storage/history/schema/opening.ts";
import { diskIsFull } from "#ui/attempt.ts";

/** How long the start waits for the history before it shows itself without. */
const patience = 12_000;

/** How long one family may keep the others, and what arrives, waiting. */
const longestFilling = minute;

/** Opens the encrypted history and brings the chats back from it. */
export class StoreBoot extends Family {
  /** The chats are loaded, or the start has given up waiting for them. Never becomes false again. */
  dataReady = false;
  /** The history has been read at least once, and isn't being read now. */
  storeSettled = false;
  /** A newer Velmura wrote the history: the version of its tables. */
  dbFromFuture: number | undefined;
  /** The last try to read the history failed. */
  unreadable = false;
  /** Stands for the time between two locks: whoever waits finds another one when the lock has come meanwhile. */
  opening: symbol | undefined;
  /** Why the history has last refused to write something. */
  lastWriteError = "";
  #turns = new Serial();
  #reading: Promise<void> | undefined;

  /** The chats are there, and what is written is kept. */
  get isOpen(): boolean {
    return this.opening !== undefined;
  }

  /** For what must be on the disk before it counts: with the history closed it fails, and is tried again. */
  expectOpen(): void {
    if (!this.isOpen) throw new Over("the history is closed");
  }

  override async load(): Promise<void> {
    await this.app.messageStore.onError((op, err) => {
      this.lastWriteError = err;
      this.app.log("error", "db_write_fail", { op, err });
      if (op === damagedPage || op === threadEnded) this.app.aside("store_mend_fail", this.#mend());
    });
  }

  /** `openStore` with a time limit, for the start. */
  async bootInitStore(): Promise<void> {
    const { clock, ended, log } = this.app;
    try {
      await clock.within(patience, () => this.openStore());
      log("lifecycle", "boot_store_ok");
    } catch (error) {
      if (ended.aborted) return;
      logError(log, "boot_store_timeout", error);
    }
    this.publishDataReady();
  }

  /** Done as soon as the chats are there. False when they can't be read. */
  async openStore(): Promise<boolean> {
    this.app.aside("store_boot_fail", this.initStore());
    await this.#turns.idle();
    return this.isOpen;
  }

  /** Opens the history and fills the application from it. Whoever asks meanwhile waits for the same reading. */
  initStore(): Promise<void> {
    if (this.#reading) return this.#reading;
    const reading = this.#read().finally(() => {
      // A lock and an unlock may have started a newer reading meanwhile.
      if (this.#reading !== reading) return;
      this.#reading = undefined;
      this.storeSettled = true;
      this.app.changed();
      void this.app.formerKeys.tellFamilies();
    });
    this.#reading = reading;
    return reading;
  }

  /** Settles once the chats are there, also after a lock. Fails when the account ends first. */
  async whenOpen(): Promise<void> {
    const { ended } = this.app;
    await this.app.until(() => this.isOpen || ended.aborted);
    if (ended.aborted) throw new Over("the account has ended");
  }

  /** Does this with the open history, and once more after the lock if that cuts it off. */
  async whileOpen<Result>(work: () => Promise<Result>): Promise<Result> {
    for (;;) {
      await this.whenOpen();
      try {
        return await work();
      } catch (error) {
        if (!isOver(error)) throw error;
      }
    }
  }

  /** For the lock: nothing more can be read until `initStore`, and no chat stays in memory. */
  closeStore(): Promise<void> {
    this.#reading = undefined;
    return this.#turns.run(async () => {
      await this.app.aside("delete_fail", this.app.messages.commitPendingDelete());
      this.opening = undefined;
      this.storeSettled = false;
      this.app.conversations.replaceAll([]);
      this.app.connection.holdInbox();
      this.app.outbox.forget();
      this.app.groups.forget();
      const told = this.app.announceAtOnce("storeClosed");
      for (const kept of this.app.untilLock) kept.clear();
      await this.app.aside("store_closed_fail", told);
      await this.app.messageStore.close();
    });
  }

  /** Closes the chats and reads them anew. Behind the lock, the next unlock does so. */
  async reopen(): Promise<void> {
    await this.#reading?.catch(() => {});
    if (!this.isOpen) return;
    await this.closeStore();
    if (!this.app.appLock.locked) await this.initStore();
  }

  /** Takes a closed history off the disk. */
  async eraseHistory(): Promise<void> {
    const { program, slot } = this.app;
    const { files } = program.platform;
    const { main } = historyNames(slot);
    for (const { name } of await files.list(files.support))
      if (name === main || name.startsWith(`${main}-`)) await files.remove(`${files.support}/${name}`);
  }

  publishDataReady(): void {
    if (this.dataReady) return;
    this.dataReady = true;
    this.app.log("lifecycle", "data_ready", { convos: this.app.conversations.all.length });
    this.app.changed();
  }

  /** Nothing before there is an account. */
  async dbKeyFor(): Promise<string | undefined> {
    const { secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    if (words) return this.dbKeyFromWords(words);
    return (await secureStore.linkedSecrets.read()) ? secureStore.dbKey.read() : undefined;
  }

  /** An account that has moved to new words keeps the history under the key of the old ones. */
  async dbKeyFromWords(words: string): Promise<string> {
    const kept = readJsonObject((await this.app.secureStore.wordsDbKey.read()) ?? "");
    const hash = shaHex(words.trim());
    const fits = typeof kept?.key === "string" && (kept.for === hash || kept.was === hash);
    return fits ? (kept.key as string) : deriveDbKey(words);
  }

  /**
   * Keeps the key of the history for new words. Until these are in force, it is also found with the former ones, or as a device without
   * words keeps it.
   */
  async keepDbKeyFor(words: string, { was }: { was?: string } = {}): Promise<void> {
    const key = await this.dbKeyFor();
    await this.app.secureStore.wordsDbKey.save(keyRecord(key, words, was));
  }

  /** Gives an account its words that had none here. A kill leaves it without them, or with all that a start needs to go on with them. */
  async storeWords(words: string, { dbKey, mnemonic, wordsDbKey } = this.app.secureStore): Promise<void> {
    await wordsDbKey.save(keyRecord(await dbKey.read(), words));
    await mnemonic.save(words);
  }

  /** For what opening it again mends. A backup has the file open meanwhile, which can't be replaced then. */
  async #mend(): Promise<void> {
    const { backups, ended } = this.app;
    await this.app.until(() => ended.aborted || !backups.run.backupRunning);
    await this.reopen();
  }

  async #read(): Promise<void> {
    const { clock, connection } = this.app;
    const opened = await this.#turns
      .run(() =>
        this.#open().catch(async (error) => {
          if (!isDamage(error)) throw error;
          // The second opening builds the indexes anew.
          await this.app.messageStore.close();
          return this.#open();
        }),
      )
      .catch((error) => {
        this.unreadable = true;
        throw error;
      });
    if (!opened) return;
    const { opening } = this;
    await this.app.aside(
      "drain_store_unsettled",
      clock.within(longestFilling, () => this.app.announce("storeOpened")),
    );
    if (!opening || opening !== this.opening) return;
    connection.drainPreHydrationInbox();
  }

  /** False when there is nothing new to read. */
  async #open(): Promise<boolean> {
    const { backups, chatHistory, clock, conversations, ended, log, messageStore } = this.app;
    const { losses, onboarding, outgoing, quiet, start } = this.app;
    const key = await (quiet.decoyActive ? this.app.secureStore.storeBKey.read() : this.dbKeyFor());
    if (this.isOpen || !key || ended.aborted) return false;
    const history = await messageStore[quiet.decoyActive ? "openStoreB" : "open"](key, clock.now());
    this.#note(history);
    this.unreadable = !history.open;
    if (history.isCramped) this.app.snacks.showVelmuraSnack(diskIsFull, { kind: "error" });
    // A newcomer had none, and whoever brings an earlier installation back knows.
    if (onboarding.onboarded && !start.reinstallRecovery && !quiet.decoyActive) {
      if (history.reset) await losses.note("damaged_history");
      else if (!history.existed) await losses.note("missing_history");
    }
    if (!history.open) return false;
    // The names of people lie in there. Chats are shown even if that fails.
    await this.app.rows.open();
    await messageStore.migrateLegacySavedToFocus();
    await this.app.aside("media_paths_fail", this.app.media.oldFiles.repairMediaPaths());
    await this.app.aside("store_b_fail", quiet.beginCopying());
    await this.app.aside("delete_fail", this.app.messages.finishDeletion());
    // Before the chats are loaded, so that no new message can take an id that is in use.
    await outgoing.reseedCounters();
    if (await messageStore.isEmpty()) {
      // A start that was cut off here finds it empty again.
      if (!quiet.decoyActive) await backups.spared.beginGap();
      await messageStore.seedAll([...conversations.all]);
    } else
      conversations.replaceAll(await messageStore.loadConversations(chatHistory.messageOrder === "received"));
    // Before anybody sees the chats, or what has disappeared meanwhile would show once more.
    await this.app.aside("sweep_fail", this.app.disappearing.sweepExpiredMessages());
    this.opening = Symbol("opening");
    log("lifecycle", "store_rows", { convos: conversations.all.length });
    this.app.changed();
    return true;
  }

  #note({ path, existed, reset, error, futureVersion }: Opening): void {
    const parts = path.split("/").filter(Boolean);
    const p = parts.length > 3 ? parts.slice(-3).join("/") : path;
    // The name of its file would give the quiet history away.
    if (this.app.quiet.decoyActive) return;
    this.app.log("lifecycle", "store_path", { p, existed, ...(reset && { reset }), err: error });
    if (futureVersion === undefined) return;
    this.dbFromFuture = futureVersion;
    this.app.log("lifecycle", "db_from_future", { v: futureVersion });
  }
}

/** Tells by which words the history's key is found. */
function keyRecord(key: string | undefined, words: string, was?: string): string {
  if (key === undefined) throw new Error("the history's key is gone");
  return JSON.stringify({ for: shaHex(words.trim()), ...(was && { was: shaHex(was.trim()) }), key });
}
