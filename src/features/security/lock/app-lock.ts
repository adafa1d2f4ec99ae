import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { appPin } from "../pin/app-pin.ts";
import { PinLimiter } from "../pin/asking/pin-limiter.ts";

const week = 7 * day;

/** Keeps the chats behind a PIN while the user is away. */
export class AppLock extends Family {
  /** The lock is switched on, whether or not it is closed right now. */
  appLockEnabled = false;
  /** The lock is closed: neither the history nor the relay may be opened. */
  locked = false;
  hasAppPin = false;
  /** PINs set by earlier versions have 4 digits. */
  pinDigits = 6;
  /** Chosen in the quiet session by somebody who would notice if it didn't work. It opens that session and nothing else. */
  #quietPin: string | undefined;
  #limiter = new PinLimiter(this.app.clock);
  #unlocking: Promise<boolean> | undefined;
  /** Set while the keys, the history and the connection are being closed. Unlocking waits for it. */
  #locking: Promise<void> | undefined;

  override async load(): Promise<void> {
    const { clock, secureStore } = this.app;
    this.appLockEnabled = await secureStore.appLock.read();
    await this.#takePending();
    this.#know(await secureStore.appPin.read());
    this.#limiter = new PinLimiter(clock, await secureStore.appPinFail.read());
  }

  /** Whether the lock is being opened. */
  get unlocking(): boolean {
    return this.#unlocking !== undefined;
  }

  /** After too many wrong PINs, further tries are refused for this long. */
  get pinLockoutRemainingMs(): number {
    return this.#limiter.remainingMs();
  }

  /** Wrong PINs since the last right one. */
  get pinFailures(): number {
    return this.#limiter.failures;
  }

  /** Without a PIN it can't be turned on. It closes with the next start, or when the user wants it to. */
  async setAppLockEnabled(on: boolean): Promise<void> {
    const { log, program, secureStore, start } = this.app;
    if (on && !this.hasAppPin) return;
    await secureStore.appLock.save(on);
    this.appLockEnabled = on;
    // What the desktop shows outlives the window, and would still be there at the next, locked start.
    if (on) void program.push.cancelAll();
    else this.#setLocked(false);
    log("security", on ? "app_lock_on" : "app_lock_off");
    await start.rememberHint();
    this.app.changed();
  }

  async lockNow(): Promise<void> {
    if (this.appLockEnabled && this.app.onboarding.onboarded) await this.close();
  }

  /** Closes the keys, the history and the connection, also when the lock is switched off. */
  async close(): Promise<void> {
    const { accounts, program } = this.app;
    // Let a running unlock finish. We lock again before the next frame, so the chats never flash.
    if (this.#unlocking) await this.#unlocking;
    if (this.locked && this.#locking) return this.#locking;
    this.#setLocked(true);
    void program.push.cancelAll();
    this.app.lost.armLostLockedTick();
    this.#locking = accounts.teardownSession();
    await this.#locking;
  }

  /** For somebody who has shown who they are. False when the history can't be opened; then it stays locked. */
  unlock(): Promise<boolean> {
    const { quiet } = this.app;
    if (!this.locked) return Promise.resolve(true);
    if (quiet.switching) return Promise.resolve(false);
    if (quiet.decoyActive) return quiet.endForOwner();
    this.#unlocking ??= this.#unlock().finally(() => {
      this.#unlocking = undefined;
      this.app.changed();
    });
    return this.#unlocking;
  }

  async #unlock(): Promise<boolean> {
    const { accounts, connection, log, settings, storeBoot } = this.app;
    this.app.changed();
    await this.#locking;
    try {
      this.app.identity = await accounts.storedIdentity();
      if (!(await storeBoot.openStore())) throw new Error("the history can't be opened");
    } catch (error) {
      logError(log, "unlock_restore_fail", error);
      await accounts.teardownSession();
      return false;
    }
    this.noteOpened();
    this.#forgetTries();
    if (settings.connectedMode) this.app.aside("connect_fail", connection.connectChannel());
    return true;
  }

  /** The history is open again, the real one or the quiet one. Whoever taps the pattern has shown nothing, so wrong PINs still count. */
  noteOpened(): void {
    this.#setLocked(false);
    this.app.log("security", "unlocked", { store: "reopened" });
  }

  /**
   * Takes the PIN that is known here alone: the relay could let anybody in. A wrong one counts as a failure, unless the lock was opened
   * another way while it was being checked.
   */
  async tryUnlockWithPin(typed: string): Promise<boolean> {
    if (this.pinLockoutRemainingMs > 0) return false;
    if (!this.locked || this.#unlocking) return this.unlock();
    // The PIN and the secret are always both checked, so that the time it takes doesn't tell which of them was typed.
    const [isPin, isSecret] = await Promise.all([
      this.#matches(typed.trim()),
      this.duressCollides(typed.trim()),
    ]);
    if (typed.trim() === this.#quietPin) return this.app.quiet.unlockDecoy();
    if (isPin) {
      this.app.aside("pin_typed_unsaved", this.pinTyped());
      return this.unlock();
    }
    if (isSecret) return this.app.quiet.unlockDecoy();
    if (!this.locked || this.#unlocking) return true;
    this.#countFailure();
    return false;
  }

  /** Wrong words don't count: nobody guesses twelve of them. */
  async tryUnlockWithPhrase(typed: string): Promise<boolean> {
    const [isPhrase, isSecret] = await Promise.all([
      this.checkRecoveryPhrase(typed),
      this.duressCollides(typed.trim()),
    ]);
    return isPhrase ? this.unlock() : isSecret && this.app.quiet.unlockDecoy();
  }

  /** For somebody whose face or finger was checked. That can be forced, so it never ends the quiet session. */
  unlockByBiometrics(): Promise<boolean> {
    const { quiet } = this.app;
    return quiet.decoyActive ? quiet.unlockDecoy() : this.unlock();
  }

  checkRecoveryPhrase(typed: string): Promise<boolean> {
    const { onboarding, program, quiet } = this.app;
    return quiet.decoyActive ? program.quietSwitch.isOwnersPhrase(typed) : onboarding.phraseMatches(typed);
  }

  /** Gives why it can't be this one. */
  async setAppPin(pin: string): Promise<string | undefined> {
    const { quiet, secureStore } = this.app;
    const refusal = appPin.validate(pin);
    if (refusal) return refusal;
    if (quiet.decoyActive) {
      this.#quietPin = pin;
      this.hasAppPin = true;
      this.pinDigits = pin.length;
      this.app.changed();
      return undefined;
    }
    if (await this.duressCollides(pin)) return appPin.tooEasy;
    const record = await this.recordOf(pin);
    await secureStore.appPin.save(record);
    await this.#noteSet(record);
    return undefined;
  }

  /** What the lock keeps of a PIN. */
  async recordOf(pin: string): Promise<string> {
    const { pinCost, platform } = this.app.program;
    return appPin.makeRecord(pin, await pinCost.calibrate(), platform.jobs);
  }

  /** That PIN opens the lock from now on, whatever the disk says. */
  async takeRecord(record: string): Promise<void> {
    await this.app.secureStore.appPin.keep(record);
    await this.#noteSet(record);
  }

  async #noteSet(record: string): Promise<void> {
    const { log, program, slot } = this.app;
    const isFirst = !this.hasAppPin;
    this.#know(record);
    this.#forgetTries();
    log("security", "pin_set", { it: appPin.decodeRecord(record)?.iterations });
    this.app.changed();
    // Whoever has another account here may be the next to start Velmura, which opens the one that was used last.
    if (isFirst && program.accountSlots.entries.some((other) => other.slot !== slot))
      await this.app.aside("app_lock_fail", this.setAppLockEnabled(true));
  }

  /** A change of the PIN that was cut off counts: the account may have taken it, or will. */
  async #takePending(): Promise<void> {
    const { secureStore } = this.app;
    const pending = await secureStore.pinPending.read();
    const record = pending && (await secureStore.pinPendingLock.read()).get(pending);
    if (record) await secureStore.appPin.keep(record);
  }

  /** For a proof that somebody owns the account. A wrong PIN counts. */
  async verifyAppPin(pin: string): Promise<boolean> {
    if (this.pinLockoutRemainingMs > 0) return false;
    const right = (await this.#matches(pin)) || pin === this.#quietPin;
    if (right) this.#forgetTries();
    else this.#countFailure();
    return right;
  }

  /** Whether a new PIN equals the secret that opens the quiet session. It is then refused, without saying why. */
  duressCollides(candidate: string): Promise<boolean> {
    return this.app.quiet.isSecret(candidate);
  }

  /** From then on a week may pass until the PIN is asked for again. */
  async pinTyped(): Promise<void> {
    await this.app.secureStore.pinLastTyped.save(this.app.clock.now());
  }

  /** The PIN is asked for once a week, so that the user doesn't forget it. */
  async pinDueThisWeek(): Promise<boolean> {
    const last = await this.app.secureStore.pinLastTyped.read();
    return !last || this.app.clock.now() - last > week;
  }

  /** For somebody who came in without the PIN: they choose a new one before they go on. */
  requirePinChange(): void {
    const { accountPin, log, quiet, secureStore } = this.app;
    if (quiet.decoyActive) return;
    accountPin.pinMustChange = true;
    this.app.aside("pin_must_change_unsaved", secureStore.pinMustChange.keep(true));
    log("security", "pin_forgot_here");
    this.app.changed();
  }

  async #matches(pin: string): Promise<boolean> {
    const { program, secureStore } = this.app;
    try {
      return await appPin.verify(pin, await secureStore.appPin.read(), program.platform.jobs);
    } catch (error) {
      logError(this.app.log, "pin_unread", error);
      return false;
    }
  }

  #setLocked(locked: boolean): void {
    this.locked = locked;
    this.app.aside("locked_unsaved", this.app.secureStore.locked.keep(locked));
    this.app.changed();
  }

  #know(record: string | undefined): void {
    this.hasAppPin = appPin.decodeRecord(record) !== undefined;
    this.pinDigits = appPin.digitsOf(record) ?? 6;
  }

  #countFailure(): void {
    this.#limiter.fail();
    this.#keepTries();
    this.app.log("security", "pin_wrong", { n: this.#limiter.failures });
    this.app.changed();
  }

  #forgetTries(): void {
    // Otherwise a PIN of one's own would buy further guesses at the real one.
    if (this.#quietPin === undefined && this.#limiter.reset()) this.#keepTries();
  }

  /** Saves the count of wrong PINs. While the disk is full, each start of Velmura would otherwise allow as many again. */
  #keepTries(): void {
    const { diskRoom, secureStore } = this.app;
    const save = () => secureStore.appPinFail.save(this.#limiter.encode());
    this.app.aside("pin_tries_unsaved", diskRoom.writeAnyway(save));
  }
}
