import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { type Platform, PlatformError } from "#platform/platform.ts";
import { KeyCatalogue } from "./key-catalogue.ts";
import { KeyScope } from "./key-scope.ts";
import { noteSetting } from "./settings-journal.ts";

/**
 * Values that must reach the disk. If one were only kept in memory, the next start would lock the user out, or not
 * lock at all.
 */
const vital = new Set([
  "velmura.mnemonic",
  "velmura.linked_secrets",
  "velmura.app_pin",
  "velmura.pin_verifier",
  "velmura.duress_check",
  "velmura.store_b_key",
]);

/** How long changes that the disk refused wait for their next try. */
const retryPause = 30_000;

/**
 * The settings and secrets of one account. It keeps the account that it was built for, and takes nothing more once
 * it is closed, so late work of one can't write into the next.
 */
export class SecureStore extends KeyCatalogue {
  #scope: KeyScope;
  /** All that is stored, once it has been read. */
  #stored: Map<string, string> | undefined;
  /** What changed before that. */
  #early = new Map<string, string | undefined>();
  #priming: Promise<void> | undefined;
  #memoryOnly = false;
  #closed = false;
  /** The last change of each value that counts whatever the disk says, until the disk has it or a later one. */
  readonly #owed = new Map<string, { text: string | undefined }>();
  #retry: Timer | undefined;

  constructor(
    private readonly platform: Pick<Platform, "clock" | "secrets" | "log">,
    flavour: string,
    slot: string,
  ) {
    super();
    this.#scope = new KeyScope(flavour, slot);
  }

  /** The disk didn't answer in time: changes last until the end of this run, and some are refused. */
  get memoryOnly(): boolean {
    return this.#memoryOnly;
  }

  async read(name: string): Promise<string | undefined> {
    if (this.#early.has(name)) return this.#early.get(name);
    if (this.#stored || this.#memoryOnly) return this.#stored?.get(name);
    return this.platform.secrets.read(this.#scope.keyOf(name));
  }

  async write(name: string, text: string): Promise<void> {
    this.#mustLast(name);
    noteSetting(this.platform.log, name, text);
    try {
      await this.#store(name, text);
    } catch (error) {
      // The user was promised that nothing records the use of the quiet switch.
      if (!name.startsWith("velmura.duress_"))
        logError(this.platform.log, "store_write", error, { k: name.replace("velmura.", "") });
      throw error;
    }
  }

  async remove(name: string): Promise<void> {
    this.#mustLast(name);
    noteSetting(this.platform.log, name);
    await this.#store(name, undefined);
  }

  async keep(name: string, text: string | undefined): Promise<void> {
    this.#mustLast(name);
    const change = { text };
    this.#owed.set(name, change);
    try {
      await (text === undefined ? this.remove(name) : this.write(name, text));
    } catch {
      this.#mustBeOpen();
      if (this.#owed.get(name) !== change) return;
      this.#remember(name, text);
      this.#retry ??= this.platform.clock.after(retryPause, () => {
        this.#retry = undefined;
        const [first] = this.#owed;
        return first && this.keep(first[0], first[1].text);
      });
    }
  }

  /** With all that is owed, which so reaches the disk no later than what came after it. */
  async #store(name: string, text: string | undefined): Promise<void> {
    const owed = new Map(this.#owed);
    if (!this.#memoryOnly) await this.#toDisk(new Map(owed).set(name, { text }));
    for (const [one, change] of owed) if (this.#owed.get(one) === change) this.#owed.delete(one);
    this.#remember(name, text);
  }

  async #toDisk(changes: ReadonlyMap<string, { text: string | undefined }>): Promise<void> {
    const { secrets } = this.platform;
    const keyed = [...changes].map(([name, { text }]) => [this.#scope.keyOf(name), text] as const);
    await Promise.all(
      keyed.map(([key, text]) => (text === undefined ? secrets.remove(key) : secrets.write(key, text))),
    );
  }

  /** Reads all that is stored. From then on nobody waits for the disk; if it fails, each value is read there. */
  async primeCache(): Promise<void> {
    if (this.#stored) return;
    this.#priming ??= this.#prime();
    await this.#priming;
    this.#priming = undefined;
  }

  /**
   * Goes on without the disk. Values that `primeCache` still delivers are used, unless they were changed meanwhile.
   */
  degradeToMemory(): void {
    this.#memoryOnly = true;
  }

  /** Deletes all that is stored for this account. */
  async clear(): Promise<void> {
    this.#mustBeOpen();
    this.#owed.clear();
    await this.#priming;
    const { secrets } = this.platform;
    const removals: Promise<void>[] = [];
    for (const [key] of await secrets.readAll()) {
      const name = this.#scope.nameOf(key);
      if (name === undefined) continue;
      this.#stored?.delete(name);
      removals.push(secrets.remove(key));
    }
    await Promise.all(removals);
    this.#early.clear();
  }

  /** Whatever is still owed gets one more try, which the machine waits for when it stops. */
  close(): void {
    this.#retry?.stop();
    if (!this.#closed && this.#owed.size > 0)
      this.#toDisk(this.#owed).catch((error) => logError(this.platform.log, "store_write", error));
    this.#closed = true;
  }

  async #prime(): Promise<void> {
    const { log, secrets } = this.platform;
    try {
      const stored = new Map<string, string>();
      for (const [key, text] of await secrets.readAll()) {
        const name = this.#scope.nameOf(key);
        if (name !== undefined) stored.set(name, text);
      }
      this.#stored = stored;
      for (const [name, text] of this.#early) this.#remember(name, text);
      this.#early.clear();
    } catch (error) {
      logError(log, "store_prime", error);
    }
  }

  #remember(name: string, text: string | undefined): void {
    if (!this.#stored) this.#early.set(name, text);
    else if (text === undefined) this.#stored.delete(name);
    else this.#stored.set(name, text);
  }

  /** Refuses to change a vital value while changes are only kept in memory. */
  #mustLast(name: string): void {
    this.#mustBeOpen();
    if (this.#memoryOnly && vital.has(name)) throw wouldBeLost();
  }

  #mustBeOpen(): void {
    if (this.#closed) throw new PlatformError("gone", "this account is closed");
  }
}

/** For the user, while changes are only kept in memory. */
export const storesNothing =
  "Velmura can't store anything right now, and this must not be lost. Close Velmura and open it again.";

function wouldBeLost(): PlatformError {
  return new PlatformError("not-available", storesNothing);
}
