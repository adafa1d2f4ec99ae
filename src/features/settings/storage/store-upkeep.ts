import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import type { WalHealth } from "#storage/message-store.ts";

const sweepEvery = 20_000;

/** While nobody can see the window, messages whose time is over go in every so many sweeps only. */
const sweepsInBackground = 15;

/** By then nobody waits for the history any more. */
const quietTime = 5 * minute;

/** Copies of that age belong to nobody any more. */
const oldCopies = day;

/** Bytes that the history may leave beside its file. */
const longestWal = 8 * 1024 * 1024;

/** What the history needs from time to time. */
export class StoreUpkeep extends Family {
  #started = false;

  override async storeOpened(): Promise<void> {
    if (!this.#started) this.#start();
    await this.#sweep(true);
  }

  /**
   * True when the file was written anew, without the room that deleted messages had left. When the disk has no room for that, it
   * gives how many bytes it takes.
   */
  async compactDatabase(): Promise<boolean | number> {
    const { log, messageStore } = this.app;
    const before = await messageStore.databaseBytes();
    const outcome = await messageStore.vacuum();
    // Until then the new file lies beside the old one.
    await messageStore.walHealth(true);
    const after = await messageStore.databaseBytes();
    log("db", outcome === true ? "vacuum_ok" : "vacuum_fail", { before, after });
    this.app.changed();
    return outcome;
  }

  /** "ok" when the file is sound. */
  checkDatabase(): Promise<string> {
    return this.app.messageStore.quickCheck();
  }

  /** Brings the file up to date when too much lies beside it. Nothing while the history is closed. */
  async storageHealth(): Promise<WalHealth | undefined> {
    const { log, messageStore } = this.app;
    const found = await messageStore.walHealth();
    if (!found || (found.wal <= longestWal && found.wal <= found.db / 2)) return found;
    const health = await messageStore.walHealth(true);
    log("db", "wal_checkpoint", { wal: found.wal, after: health?.walAfter, forced: false });
    return health;
  }

  /** The timers go on while the lock closes the history. */
  #start(): void {
    const { clock, messageStore, program, storeBoot } = this.app;
    this.#started = true;
    let sweeps = 0;
    clock.every(sweepEvery, async () => {
      sweeps++;
      if (!storeBoot.isOpen) return;
      await this.#sweep(sweeps % sweepsInBackground === 0);
      await this.app.aside("erase_fail", messageStore.eraseDeleted());
      await this.app.aside("room_fail", messageStore.keepRoom());
    });
    clock.after(quietTime, () => this.#pruneProofs());
    const health = clock.every(quietTime, async () => {
      // For seconds, a large history can't do anything else.
      if (program.platform.front.inFront || !storeBoot.isOpen) return;
      health.stop();
      await this.#checkHealth();
    });
  }

  async #sweep(thorough: boolean): Promise<void> {
    const { disappearing, lifecycle, scheduled } = this.app;
    // Each fails while the disk is full, and is tried again with the next sweep.
    if (thorough || !lifecycle.inBackground)
      await this.app.aside("sweep_fail", disappearing.sweepExpiredMessages());
    await this.app.aside("schedule_fail", scheduled.sweepScheduledSends());
  }

  /** In slices, so that others get their turn. */
  async #pruneProofs(): Promise<void> {
    let after: number | undefined = 0;
    while (after !== undefined) after = await this.app.messageStore.pruneProofs(after);
  }

  async #checkHealth(): Promise<void> {
    const { log, storage } = this.app;
    const health = await this.storageHealth();
    if (!health) return;
    const { db, walAfter: wal, freelist: free, journal } = health;
    const check = await this.checkDatabase();
    log("db", "health", {
      db,
      wal,
      free,
      journal,
      check,
      tmp_freed: await storage.sweepTmpOlderThan(oldCopies),
      // By then the relay no longer has the rest.
      parts_freed: await storage.sweepPartsOlderThan(retentionWindow),
    });
  }
}
