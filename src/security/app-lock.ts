import { Family } from "../app/family.ts";
import { utf8 } from "../crypto/encoding.ts";
import { sameBytes } from "../crypto/primitives.ts";
import { appPin } from "./app-pin.ts";
import { duress } from "./duress.ts";
import { PinLimiter } from "./pin-limiter.ts";

/** Keeps the chats behind a PIN while the user is away. */
export class AppLock extends Family {
  /** The user wants it, whether or not it is closed now. */
  appLockEnabled = false;
  /** It is closed: neither the history nor the relay may be opened. */
  locked = false;
  hasAppPin = false;
  /** Those from earlier versions have 4. */
  pinDigits = 6;
  #limiter = new PinLimiter(this.app.clock);

  async load(): Promise<void> {
    const { clock, secureStore } = this.app;
    this.appLockEnabled = await secureStore.appLock.read();
    this.#know(await secureStore.appPin.read());
    this.#limiter = new PinLimiter(clock, await secureStore.appPinFail.read());
  }

  wipe(): void {
    this.appLockEnabled = false;
    this.#know(undefined);
    this.#limiter.reset();
  }

  /** After too many wrong PINs no other is looked at for a while. */
  get pinLockoutRemainingMs(): number {
    return this.#limiter.remainingMs();
  }

  /** Gives why it can't be this one. */
  async setAppPin(pin: string): Promise<string | undefined> {
    const { log, program, quiet, secureStore } = this.app;
    const refusal = appPin.validate(pin);
    if (refusal) return refusal;
    if (quiet.decoyActive) {
      this.hasAppPin = true;
      this.app.changed();
      return undefined;
    }
    if (await this.duressCollides(pin)) return appPin.tooEasy;
    const iterations = await program.pinCost.calibrate();
    const record = await appPin.makeRecord(pin, iterations, program.platform.jobs);
    await secureStore.appPin.save(record);
    this.#know(record);
    this.#forgetTries();
    log("security", "pin_set", { it: iterations });
    this.app.changed();
    return undefined;
  }

  /** For a proof that somebody owns the account. A wrong PIN counts. */
  async verifyAppPin(pin: string): Promise<boolean> {
    const { log, program, secureStore } = this.app;
    if (this.pinLockoutRemainingMs > 0) return false;
    if (await appPin.verify(pin, await secureStore.appPin.read(), program.platform.jobs)) {
      this.#forgetTries();
      return true;
    }
    this.#limiter.fail();
    this.#keepTries();
    log("security", "pin_wrong", { n: this.#limiter.failures });
    this.app.changed();
    return false;
  }

  /** Nobody may choose what opens the quiet session, and nobody is told that it does. */
  async duressCollides(candidate: string): Promise<boolean> {
    const { secureStore } = this.app;
    const check = await secureStore.duressCheck.read();
    if (!check) return false;
    const salt = await secureStore.readOrCreateDuressSalt();
    return sameBytes(utf8(duress.check(salt, candidate)), utf8(check));
  }

  /** From then on a week may pass until the PIN is asked for again. */
  async pinTyped(): Promise<void> {
    await this.app.secureStore.pinLastTyped.save(this.app.clock.now());
  }

  #know(record: string | undefined): void {
    this.hasAppPin = appPin.decodeRecord(record) !== undefined;
    this.pinDigits = appPin.digitsOf(record) ?? 6;
  }

  #forgetTries(): void {
    if (this.#limiter.reset()) this.#keepTries();
  }

  /** What can't be stored still counts until the end of this run. */
  #keepTries(): void {
    this.app.aside("pin_tries_unsaved", this.app.secureStore.appPinFail.save(this.#limiter.encode()));
  }
}
