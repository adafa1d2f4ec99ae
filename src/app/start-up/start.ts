import { Family } from "#core/family.ts";
import type { Known } from "./boot-hint.ts";

/** How long the start waits for the key store. */
const patience = 4000;

/** After that the first screen shows, whatever is still missing. */
const longestStart = 8000;

/** The order in which an account comes to life. */
export class Start extends Family {
  /** There is something to show. */
  bootstrapped = false;
  /** This is a new installation, and the keys of the one before are still here. */
  reinstallRecovery = false;
  /** Read before all else, since the first screen and the lock depend on it. */
  #known: Known | undefined;
  #certain = false;

  /** Nobody can tell who is here. Whoever was taken for a newcomer could get past the lock of the account. */
  get keysOutOfReach(): boolean {
    return !this.#known;
  }

  /** Neither the history nor the relay may be opened: it is locked, or nobody can tell yet whether it is. */
  get isClosed(): boolean {
    const isUsable = this.bootstrapped && !this.reinstallRecovery && !this.keysOutOfReach;
    return !isUsable || this.app.appLock.locked;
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
    await this.#load();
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
    if (this.isClosed) this.#stayClosed();
    else this.app.aside("open_fail", this.#open());
  }

  /** For work that falls due while nobody is here: afterwards the chats are there, and the relay wasn't told. */
  async loadAlone(): Promise<void> {
    await this.#load();
    if (!this.keysOutOfReach) await this.app.storeBoot.initStore();
  }

  async #load(): Promise<void> {
    await this.#readyKeys();
    await this.app.announce("load");
    this.app.log("lifecycle", "settings_hydrated");
  }

  /** For the next start. Whoever changes what it is made of calls this. */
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
    // What is shown already was a guess.
    if (this.bootstrapped) this.#show();
  }

  /**
   * What lies beside the keys can be gone without them. A file that somebody deleted is no new installation yet, or
   * it would open the lock: the history must be gone as well.
   */
  async #noticeReinstall(): Promise<void> {
    const { log, messageStore, onboarding, program, secureStore } = this.app;
    const { files } = program.platform;
    const marker = `${files.support}/velmura.installed`;
    if (this.keysOutOfReach || (await files.stat(marker))) return;
    const wanted = onboarding.onboarded && (await secureStore.bioRecovery.read());
    const kept = wanted && (await secureStore.mnemonic.read()) !== undefined;
    this.reinstallRecovery = kept && (await messageStore.databaseBytes()) === 0;
    log("lifecycle", "fresh_install", { gate: this.reinstallRecovery, vault: false });
    await files.write(marker, new Uint8Array());
  }

  /**
   * From here on there is a first screen. Families that still load are told who is here; what can't be read counts as
   * it was at the last start. Once it is certain it stays: the user may have opened the lock since.
   */
  #show(): void {
    if (this.#certain) return;
    const { appLock, onboarding, program } = this.app;
    const { onboarded, locked } = this.#known ?? program.bootHint;
    onboarding.onboarded ||= onboarded;
    appLock.appLockEnabled ||= locked;
    appLock.locked = locked && onboarded && !this.reinstallRecovery;
    this.bootstrapped = true;
    this.#certain = this.#known !== undefined;
    this.app.changed();
  }

  #stayClosed(): void {
    this.app.log("security", "boot_locked", { store: "not opened" });
    this.app.storeBoot.publishDataReady();
  }

  /** The chats first: signing in takes a page's whole attention. */
  async #open(): Promise<void> {
    const { connection, log, settings, storeBoot } = this.app;
    await storeBoot.bootInitStore();
    if (this.isClosed) return;
    if (connection.relayStatus === "registered") log("relay", "reconnect_on_launch");
    if (settings.connectedMode) await connection.connectChannel();
  }
}
