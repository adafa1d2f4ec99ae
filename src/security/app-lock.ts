import { Family } from "../app/family.ts";
import { utf8 } from "../crypto/encoding.ts";
import { sameBytes } from "../crypto/primitives.ts";
import { appPin } from "./app-pin.ts";
import { duress } from "./duress.ts";

/** Keeps the chats behind a PIN while the user is away. */
export class AppLock extends Family {
  /** The user wants it, whether or not it is closed now. */
  appLockEnabled = false;
  /** It is closed: neither the history nor the relay may be opened. */
  locked = false;
  hasAppPin = false;
  /** Those from earlier versions have 4. */
  pinDigits = 6;

  async load(): Promise<void> {
    const { secureStore } = this.app;
    this.appLockEnabled = await secureStore.appLock.read();
    this.#know(await secureStore.appPin.read());
  }

  wipe(): void {
    this.appLockEnabled = false;
    this.#know(undefined);
  }

  /** Gives why it can't be this one. */
  async setAppPin(pin: string): Promise<string | undefined> {
    const { log, program, secureStore } = this.app;
    const refusal = appPin.validate(pin);
    if (refusal) return refusal;
    if (await this.duressCollides(pin)) return appPin.tooEasy;
    const iterations = await program.pinCost.calibrate();
    const record = await appPin.makeRecord(pin, iterations, program.platform.jobs);
    await secureStore.appPin.save(record);
    this.#know(record);
    log("security", "pin_set", { it: iterations });
    this.app.changed();
    return undefined;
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
}
