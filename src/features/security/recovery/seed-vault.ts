import type { Program } from "#core/hall.ts";
import { asText, readJsonObject } from "#core/json.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";
import { GlobalStore } from "#storage/global-store.ts";
import { textSet } from "#storage/stored-value.ts";

/** A locked key ring may wait for its user for ever. */
const ringPatience = 4000;

/** What the system's key ring keeps of an account, so that it can come back to a new installation. */
export interface VaultSeed {
  readonly words: string;
  /** Without the colon. */
  readonly handle?: string | undefined;
  /** What the face or finger is checked against. It lies beside the words, since a new installation has nothing else. */
  readonly bioKey: string;
}

/** The words of everybody on this computer who wants to come back, each in an entry of their own in the system's key ring. */
export class SeedVault {
  readonly #platform: Platform;
  readonly #store: GlobalStore;

  constructor({ build, platform }: Pick<Program, "build" | "platform">) {
    this.#platform = platform;
    this.#store = new GlobalStore(platform.secrets, build.flavour);
  }

  /** False when the system wouldn't keep it. */
  async put(seed: VaultSeed): Promise<boolean> {
    const name = entryOf(seed.words);
    const isKept = (await this.#logged(this.#platform.vault.put(name, JSON.stringify(seed)))) ?? false;
    if (isKept) await this.#logged(this.#setOwed((await this.#owed()).filter((one) => one !== name)));
    return isKept;
  }

  /** All words that the key ring has. None while it is closed. */
  async all(): Promise<readonly VaultSeed[]> {
    const { clock, vault } = this.#platform;
    const texts = await this.#logged(clock.within(ringPatience, () => vault.all()));
    return (texts ?? []).map(read).filter((seed) => seed !== undefined);
  }

  async find(words: string): Promise<VaultSeed | undefined> {
    return (await this.all()).find((seed) => seed.words === words.trim());
  }

  /** Fails when the key ring is closed: then they are still there. */
  remove(words: string): Promise<void> {
    return this.#platform.vault.remove(entryOf(words));
  }

  /** Removes words that leave this computer whatever the key ring says. False when they only go with a later start. */
  async forget(words: string): Promise<boolean> {
    const name = entryOf(words);
    if (await this.#drop(name)) return true;
    await this.#setOwed([...(await this.#owed()), name]);
    return false;
  }

  async forgetOwed(): Promise<void> {
    const left: string[] = [];
    for (const name of await this.#owed()) if (!(await this.#drop(name))) left.push(name);
    await this.#logged(this.#setOwed(left));
  }

  async #drop(name: string): Promise<boolean> {
    const { clock, vault } = this.#platform;
    const removal = clock.within(ringPatience, () => vault.remove(name));
    return (await this.#logged(removal.then(() => true))) ?? false;
  }

  /** The entries that a closed key ring has kept, though their words had left. */
  async #owed(): Promise<string[]> {
    return [...textSet.decode(await this.#store.read("vault_owed"))];
  }

  async #setOwed(names: readonly string[]): Promise<void> {
    const text = names.length > 0 ? textSet.encode(new Set(names)) : undefined;
    if (text !== (await this.#store.read("vault_owed"))) await this.#store.write("vault_owed", text);
  }

  #logged<Answer>(work: Promise<Answer>): Promise<Answer | undefined> {
    return work.catch((error) => void logError(this.#platform.log, "seed_vault", error));
  }
}

/** Known to whoever has the words, also when the key ring doesn't show what it holds. */
function entryOf(words: string): string {
  return shaHex(words.trim());
}

function read(text: string): VaultSeed | undefined {
  const kept = readJsonObject(text);
  const words = asText(kept?.words)?.trim();
  const handle = asText(kept?.handle);
  const bioKey = asText(kept?.bioKey);
  return words && bioKey && isValidMnemonic(words) ? { words, handle, bioKey } : undefined;
}
