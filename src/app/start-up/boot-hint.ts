import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import type { Files } from "#platform/platform.ts";

/** What has to be known of an account before anything of it is shown. */
export interface Known {
  onboarded: boolean;
  /** The app lock is on, whether or not it is closed now. */
  locked: boolean;
}

/**
 * What the last start found out about an account, used until this start has read it from the key store. Each account
 * has a small file for it; without one, the values of the account before stay.
 */
export class BootHint implements Known {
  onboarded = false;
  locked = false;

  constructor(private readonly files: Files) {}

  async load(slot: string): Promise<void> {
    const path = this.#pathOf(slot);
    try {
      if (!(await this.files.stat(path))) return;
      const text = fromUtf8(await this.files.read(path));
      this.#know({ onboarded: text.includes("o=1"), locked: text.includes("l=1") });
    } catch {
      this.#know({ onboarded: false, locked: false });
    }
  }

  async save(slot: string, known: Known): Promise<void> {
    this.#know(known);
    const text = `o=${Number(known.onboarded)};l=${Number(known.locked)}`;
    // Only a hint: when it can't be written, the next start uses the old one, or none.
    await this.files.write(this.#pathOf(slot), utf8(text)).catch(() => {});
  }

  async forget(slot: string): Promise<void> {
    await this.files.remove(this.#pathOf(slot));
  }

  #know({ onboarded, locked }: Known): void {
    this.onboarded = onboarded;
    this.locked = locked;
  }

  #pathOf(slot: string): string {
    return `${this.files.support}/boot${slot && `-${slot}`}.hint`;
  }
}
