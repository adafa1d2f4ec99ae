import { Family } from "#core/family.ts";
import type { OwnPrompt } from "#platform/credentials.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Words } from "#ui/language/lang.ts";

/** What the window asks for while the reader waits for a finger. */
interface FingerPrompt {
  readonly reason: Words;
  /** The last one wasn't the user's. */
  readonly missed: boolean;
  cancel(): void;
}

export const bioMismatch = "Face ID / fingerprint did not match.";

/**
 * The computer's check of its user, as a proof of owning the account. A page can only trust a check that signs with a
 * key which it was given earlier, so the owner has to turn it on first. No operation fails: a fault counts as a refusal.
 */
export class BiometricAuth extends Family {
  #offered = false;
  #key: string | undefined;
  #prompt: FingerPrompt | undefined;

  override async load(): Promise<void> {
    this.#key = await this.app.secureStore.bioKey.read();
    // Not awaited: the system may take its time to answer, and the first screen doesn't depend on it.
    void this.isAvailable();
  }

  /** The computer could check its user when it was last asked, so that it can be offered to switch this on. */
  get offered(): boolean {
    return this.#offered;
  }

  /** The user has switched it on, and so wants it to be asked for. */
  get isOn(): boolean {
    return this.#key !== undefined;
  }

  /** Only where the system has no prompt of its own. */
  get prompt(): FingerPrompt | undefined {
    return this.#prompt;
  }

  /** Whether the owner of the account in `slot` can prove themselves with it. */
  async hasBiometrics(slot = this.app.slot): Promise<boolean> {
    return (await this.#keyOf(slot)) !== undefined && this.isAvailable();
  }

  async authenticate(reason: Words, slot = this.app.slot): Promise<boolean> {
    const key = await this.#keyOf(slot);
    return key !== undefined && this.verify(key, reason);
  }

  /** Checks the user against a key that is kept elsewhere. */
  async verify(key: string, reason: Words): Promise<boolean> {
    const { biometrics } = this.app.program.platform;
    return (await this.#prompted(reason, (prompt) => biometrics.verify(key, prompt))) ?? false;
  }

  /**
   * Where the computer can check its user at all: a function that does, and gives a key for `verify`. That is the
   * account's own, or else a new one that opens no lock.
   */
  async keyProver(reason: Words): Promise<(() => Promise<string | undefined>) | undefined> {
    return (await this.isAvailable()) ? () => this.#provenKey(reason) : undefined;
  }

  /** The caller has made sure that this is the owner. Gives why it didn't work. */
  async setOn(on: boolean): Promise<string | undefined> {
    const { log, secureStore } = this.app;
    const key = on ? await this.#enrol("Face ID / fingerprint") : undefined;
    if (on && !key) return bioMismatch;
    await (key ? secureStore.bioKey.save(key) : secureStore.bioKey.remove());
    this.#key = key;
    log("security", "bio_unlock", { on });
    this.app.changed();
    return undefined;
  }

  /** Whether the computer can check its user at all. */
  async isAvailable(): Promise<boolean> {
    const possible = (await this.#ask(this.app.program.platform.biometrics.possible())) ?? false;
    if (possible !== this.#offered) {
      this.#offered = possible;
      this.app.changed();
    }
    return possible;
  }

  async #enrol(reason: Words): Promise<string | undefined> {
    const { biometrics } = this.app.program.platform;
    return (await this.#prompted(reason, (prompt) => biometrics.enrol(prompt))) || undefined;
  }

  async #provenKey(reason: Words): Promise<string | undefined> {
    if (this.#key === undefined) return this.#enrol(reason);
    return (await this.verify(this.#key, reason)) ? this.#key : undefined;
  }

  async #prompted<Answer>(
    reason: Words,
    ask: (prompt: OwnPrompt) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const over = new AbortController();
    const show = (missed: boolean) => {
      this.#prompt = { reason, missed, cancel: () => over.abort() };
      this.app.changed();
    };
    // The prompt lies above the card of a call that begins to ring behind the lock.
    const { ring } = this.app.calls;
    const known = ring.wakeCid;
    const unfollow = this.app.listen(() => {
      if (this.#prompt && ring.wakeCid && ring.wakeCid !== known) over.abort();
    });
    try {
      return await this.#ask(
        ask({
          cancelled: AbortSignal.any([over.signal, this.app.ended]),
          show: () => show(false),
          missed: () => show(true),
        }),
      );
    } finally {
      unfollow();
      over.abort();
      this.#prompt = undefined;
      this.app.changed();
    }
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
