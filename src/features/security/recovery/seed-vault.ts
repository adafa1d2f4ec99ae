import { asText, readJsonObject } from "#core/json.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";

/** A locked key ring may wait for its user for ever. */
export const ringPatience = 4000;

export interface VaultSeed {
  readonly words: string;
  /** What the face or finger is checked against. It lies beside the words, since a new installation has nothing else. */
  readonly bioKey: string;
}

export function hashOfWords(words: string): string {
  return shaHex(words.trim());
}

/** The words of at most one account, in the system's key ring. Only taking them out fails, and then they may still be there. */
export class SeedVault {
  constructor(private readonly platform: Platform) {}

  /** False when the system wouldn't keep it. */
  async put(seed: VaultSeed): Promise<boolean> {
    return (await this.#logged(this.platform.vault.put(JSON.stringify(seed)))) ?? false;
  }

  async peek(): Promise<VaultSeed | undefined> {
    return this.#logged(this.#read());
  }

  clear(): Promise<void> {
    return this.platform.vault.clear();
  }

  /** Leaves the words of another account alone. */
  async forget(words: string | undefined): Promise<void> {
    if (words) await this.forgetByHash(hashOfWords(words));
  }

  /** The same for words that are only in there any more. */
  async forgetByHash(hash: string): Promise<void> {
    const kept = await this.#read();
    if (kept && hashOfWords(kept.words) === hash) await this.clear();
  }

  async #read(): Promise<VaultSeed | undefined> {
    const { clock, vault } = this.platform;
    const kept = readJsonObject((await clock.within(ringPatience, () => vault.peek())) ?? "");
    const [words, bioKey] = [asText(kept?.words)?.trim(), asText(kept?.bioKey)];
    return words && bioKey && isValidMnemonic(words) ? { words, bioKey } : undefined;
  }

  #logged<Answer>(work: Promise<Answer>): Promise<Answer | undefined> {
    return work.catch((error) => void logError(this.platform.log, "seed_vault", error));
  }
}
