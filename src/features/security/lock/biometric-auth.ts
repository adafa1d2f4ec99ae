import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";

export const bioMismatch = "Face ID / fingerprint did not match.";

/**
 * The computer's check of its user, as a proof of owning the account. A page can only trust a check that signs with a
 * key which it was given earlier, so the owner has to turn it on first. No operation fails: a fault counts as a refusal.
 */
export class BiometricAuth extends Family {
  #offered = false;
  #key: string | undefined;

  override async load(): Promise<void> {
    this.#key = await this.app.secureStore.bioKey.read();
    // Not awaited: the system may take its time to answer, and the first screen doesn't depend on it.
    void this.#isAvailable();
  }

  /** The computer could check its user when it was last asked, so that it can be offered to switch this on. */
  get offered(): boolean {
    return this.#offered;
  }

  /** The user has switched it on, and so wants it to be asked for. */
  get isOn(): boolean {
    return this.#key !== undefined;
  }

  /** Whether the owner of the account in `slot` can prove themselves with it. */
  async hasBiometrics(slot = this.app.slot): Promise<boolean> {
    return (await this.#keyOf(slot)) !== undefined && this.#isAvailable();
  }

  async authenticate(slot = this.app.slot): Promise<boolean> {
    const key = await this.#keyOf(slot);
    return key !== undefined && this.verify(key);
  }

  /** The same against a key that is kept elsewhere. */
  async verify(key: string): Promise<boolean> {
    return (await this.#ask(this.app.program.platform.biometrics.verify(key))) ?? false;
  }

  /**
   * Where the computer can check its user at all: a function that does, and gives a key for `verify`. That is the
   * account's own, or else a new one that opens no lock.
   */
  async keyProver(): Promise<(() => Promise<string | undefined>) | undefined> {
    return (await this.#isAvailable()) ? () => this.#provenKey() : undefined;
  }

  /** The caller has made sure that this is the owner. Gives why it didn't work. */
  async setOn(on: boolean): Promise<string | undefined> {
    const { log, secureStore } = this.app;
    const key = on ? await this.#enrol() : undefined;
    if (on && !key) return bioMismatch;
    await (key ? secureStore.bioKey.save(key) : secureStore.bioKey.remove());
    this.#key = key;
    log("security", "bio_unlock", { on });
    this.app.changed();
    return undefined;
  }

  /** Whether the computer can check its user at all. */
  async #isAvailable(): Promise<boolean> {
    const possible = (await this.#ask(this.app.program.platform.biometrics.possible())) ?? false;
    if (possible !== this.#offered) {
      this.#offered = possible;
      this.app.changed();
    }
    return possible;
  }

  #enrol(): Promise<string | undefined> {
    return this.#ask(this.app.program.platform.biometrics.enrol());
  }

  async #provenKey(): Promise<string | undefined> {
    if (this.#key === undefined) return this.#enrol();
    return (await this.verify(this.#key)) ? this.#key : undefined;
  }

  async #keyOf(slot: string): Promise<string | undefined> {
    return slot === this.app.slot ? this.#key : this.#ask(this.app.program.secureStoreOf(slot).bioKey.read());
  }

  async #ask<Answer>(question: Promise<Answer>): Promise<Answer | undefined> {
    try {
      return await question;
    } catch (error) {
      const closed = error instanceof PlatformError && error.code === "aborted";
      if (!closed) logError(this.app.log, "biometric_auth", error);
      return undefined;
    }
  }
}
