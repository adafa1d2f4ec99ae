import { utf8 } from "#crypto/primitives/encoding.ts";
import type { Platform } from "#platform/platform.ts";
import { VelmuraStorage } from "#storage/velmura-storage.ts";

export type LostPhase = "none" | "securing" | "erased";

/**
 * How far the erasing of a lost device has come. It belongs to the process, since it outlasts the account that it erases.
 * A marker file outlasts the process too, so that killing it doesn't save the chats. It goes with the account's files.
 */
export class LostRun {
  #phase: LostPhase = "none";
  #allGone = true;
  /** Of the chats, before they are erased. */
  #backup: "none" | "running" | "done" = "none";

  constructor(private readonly platform: Platform) {}

  get lostPhase(): LostPhase {
    return this.#phase;
  }

  get backup(): "none" | "running" | "done" {
    return this.#backup;
  }

  noteBackup(backup: "none" | "running" | "done"): void {
    this.#backup = backup;
  }

  /** False when something couldn't be deleted. */
  get allGone(): boolean {
    return this.#allGone;
  }

  /** Takes up a run that was cut off. */
  async load(slot: string): Promise<void> {
    const marker = await this.platform.files.stat(this.#markerOf(slot)).catch(() => undefined);
    if (marker) this.#phase = "securing";
  }

  /** The phase changes at once; the promise is that of the marker. A disk that refuses it doesn't stop the run. */
  async begin(slot: string): Promise<void> {
    const { clock, files } = this.platform;
    this.#phase = "securing";
    await files.write(this.#markerOf(slot), utf8(String(clock.now()))).catch(() => {});
  }

  end(allGone: boolean): void {
    this.#phase = "erased";
    this.#allGone = allGone;
  }

  #markerOf(slot: string): string {
    return `${new VelmuraStorage(this.platform, slot).root}/lost.run`;
  }
}
