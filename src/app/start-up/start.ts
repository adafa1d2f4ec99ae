import { Family } from "#core/family.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import { completeRotation } from "#features/security/new-words/finish-rotation.ts";
import type { Known } from "./boot-hint.ts";

/** How long the start waits for the key store. */
const patience = 4000;

/** How long a start may take. After that the first screen shows, whatever is still missing. */
const longestStart = 8000;

/** The order in which an account comes to life. */
export class Start extends Family {
  /** The first screen can be shown. */
  bootstrapped = false;
  /** This is a new installation, or somebody asked for it, and accounts of an earlier one can come back. */
  reinstallRecovery = false;
  /** Read before all else, since the first screen and the lock depend on it. */
  #known: Known | undefined;
  #certain = false;

  /** The key store couldn't be read. The user must not be treated as a newcomer then: that would bypass the lock. */
  get keysOutOfReach(): boolean {
    return !this.#known;
  }

  /** Whether neither the history nor the relay may be opened: the account is locked or being erased, or nobody can tell yet. */
  get isClosed(): boolean {
    const isUsable = this.bootstrapped && !this.reinstallRecovery && !this.keysOutOfReach;
    return !isUsable || this.app.appLock.locked || this.app.program.lostRun.lostPhase === "securing";
  }

  /**
   * Brings the account to life: its keys, then what its families keep, then the first screen or the lock, its history
   * and the relay. However much of that fails or hangs, there is something to show at the end.
   */
  async loadSettings(): Promise<void> {
    const { accounts, clock, ended, log, onboarding, program } = this.app;
    log("lifecycle", "app_start", { main_ms: clock.now() - program.startedAt });
    const watchdog = clock.after(longestStart, () => {
      log("lifecycle", "boot_watchdog_fired");
      this.#show();
    });
    await this.loadAccount();
    await this.app.aside("fresh_install_fail", this.#noticeReinstall());
    if (ended.aborted) return;
    watchdog.stop();
    this.#show();
    if (this.#known) {
      log("lifecycle", "boot_ready", { onboarded: this.#known.onboarded });
      this.rememberHint();
    }
    if (onboarding.onboarded && this.app.identity) {
      this.app.aside("remember_account_fail", accounts.rememberAccount());
    }
    this.app.aside("notif_due_fail", this.app.notices.showDueNotices());
    if (this.isClosed) this.#stayClosed();
    else this.app.aside("open_fail", this.#open());
    void this.app.rows.open();
  }

  /** All that a background task needs but the chats. The relay isn't connected. */
  async loadAccount(): Promise<void> {
    await this.#readyKeys();
    if (!this.keysOutOfReach) await this.app.aside("rotation_complete_fail", completeRotation(this.app));
    await this.app.announce("load");
    this.app.log("lifecycle", "settings_hydrated");
  }

  /** Saves the boot hint for the next start. Call it whenever `onboarded` or the app lock changes. */
  async rememberHint(): Promise<void> {
    const { appLock, onboarding, program, slot } = this.app;
    const known = { onboarded: onboarding.onboarded, locked: appLock.appLockEnabled };
    await program.bootHint.save(slot, known);
  }

  async #readyKeys(): Promise<void> {
    const { clock, ended, log, secureStore, storage } = this.app;
    await this.app.aside("storage_init_fail", storage.init());
    try {
      await clock.within(patience, () => secureStore.primeCache());
    } catch {
      if (ended.aborted) return;
      secureStore.degradeToMemory();
      return log("lifecycle", "vault_unresponsive_degraded");
    }
    await this.app.aside("boot_unread", this.#recognise());
  }

  async #recognise(): Promise<void> {
    const { appLock, onboarded } = this.app.secureStore;
    this.#known = { onboarded: await onboarded.read(), locked: await appLock.read() };
    // The screen that is shown already went by the boot hint, so correct it.
    if (this.bootstrapped) this.#show();
  }

  /**
   * Detects a new installation that still has the keys of the old one. A missing marker file isn't enough, or deleting
   * it would bypass the lock: the history must be gone as well.
   */
  async #noticeReinstall(): Promise<void> {
    const { log, messageStore, onboarding, program, recovery } = this.app;
    const { comingBack } = recovery;
    if (this.keysOutOfReach || (await program.platform.files.stat(this.#marker))) return;
    const { onboarded } = onboarding;
    const isNew = !onboarded || (comingBack.bioRecovery && (await messageStore.databaseBytes()) === 0);
    const gate = isNew && (await comingBack.look());
    this.reinstallRecovery = gate;
    log("lifecycle", "fresh_install", { gate, vault: gate && !onboarded });
    // The offer stands until it is answered, also when the window is closed first.
    if (!gate) await this.markInstalled();
  }

  /** For somebody who asks for what a new installation offers by itself. */
  offerReturn(): void {
    this.reinstallRecovery = true;
    this.app.changed();
  }

  /** The user has taken the account of the earlier installation back, or has turned it down. */
  async leaveWelcomeBack(): Promise<void> {
    this.reinstallRecovery = false;
    this.app.changed();
    await this.markInstalled();
    if (this.app.identity) this.app.aside("open_fail", this.#open());
  }

  /** Marks this installation as known, so that nobody is asked any more whether they were here before. */
  markInstalled(): Promise<void> {
    return this.app.program.platform.files.write(this.#marker, new Uint8Array());
  }

  get #marker(): string {
    return `${this.app.program.platform.files.support}/velmura.installed`;
  }

  /**
   * Lets the first screen be shown. While the key store is unread, it goes by the boot hint. Once the stored values are
   * applied it does nothing more, since the user may have unlocked meanwhile.
   */
  #show(): void {
    if (this.#certain) return;
    const { appLock, onboarding, program, quiet } = this.app;
    const { onboarded, locked } = this.#known ?? program.bootHint;
    onboarding.onboarded ||= onboarded;
    appLock.appLockEnabled ||= locked;
    appLock.locked = locked && onboarded && !this.reinstallRecovery && !quiet.decoyActive;
    this.bootstrapped = true;
    this.#certain = this.#known !== undefined;
    this.app.changed();
  }

  #stayClosed(): void {
    this.app.log("security", "boot_locked", { store: "not opened" });
    this.app.storeBoot.publishDataReady();
    if (!this.app.appLock.locked) return;
    this.app.identity = undefined;
    forgetSeed();
    void this.app.lost.checkLostQuietly("boot_locked");
  }

  /** Loads the chats before connecting, since signing in keeps the page's thread busy. */
  async #open(): Promise<void> {
    const { connection, log, settings, storeBoot } = this.app;
    await storeBoot.bootInitStore();
    if (this.isClosed) return;
    if (connection.relayStatus === "registered") log("relay", "reconnect_on_launch");
    if (settings.connectedMode) await connection.connectChannel();
  }
}
