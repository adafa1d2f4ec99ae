import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import type { DraftFile } from "../state/v4-records.ts";

type Sealed = Pick<DraftFile, "id" | "key">;

/** What is attached to the user's drafts, in sealed files. Only the drafts have their keys, so behind the lock nobody can open them. */
export class DraftFiles extends Family {
  /** Sealed bytes that aren't on the disk yet, which may be full, by their ids. */
  readonly #unwritten = new Map<string, Uint8Array>();
  readonly #writes = new Rounds(() => this.#write());

  /** Gives its key. It counts at once, and `saved` waits for the disk. */
  async add(plain: Uint8Array, id: string): Promise<string> {
    const { blob, keyB64 } = await this.app.program.platform.seals.seal(plain);
    this.#unwritten.set(id, blob);
    return keyB64;
  }

  /** Adds a copy of a file, which may be too large for the memory, and gives its key. It is on the disk afterwards. */
  addCopyOf(plain: string, id: string): Promise<string> {
    const { ended, program, storage } = this.app;
    const sealed = storage.sealedBlobPath("drafts", id);
    return program.platform.jobs.sealFile({ plain, sealed, signal: ended });
  }

  /** Nothing when it isn't there, as on another device. */
  async read({ id, key }: Sealed): Promise<Uint8Array | undefined> {
    const { program, storage } = this.app;
    const unwritten = this.#unwritten.get(id);
    return unwritten
      ? program.platform.seals.open(unwritten, key)
      : storage.readSealed(storage.sealedBlobPath("drafts", id), key);
  }

  /** A plain copy, which whoever asked disposes of. */
  async copyOf({ id, key }: Sealed): Promise<string | undefined> {
    const { storage } = this.app;
    const path = storage.sealedBlobPath("drafts", id);
    return (await storage.hasSealed(path)) ? storage.tmpPlainCopy(path, key, "clip.mp4") : undefined;
  }

  /** Settles when all of them are on the disk. What it refuses is tried again with the next ones. */
  saved(): Promise<void> {
    return this.#writes.run();
  }

  async #write(): Promise<void> {
    for (const [id, sealed] of this.#unwritten) {
      await this.app.storage.writeSealedBlob("drafts", id, sealed);
      this.#unwritten.delete(id);
    }
  }
}
