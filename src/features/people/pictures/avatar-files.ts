import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import type { KeptAvatar } from "#records/peer.ts";

/** The sealed files of profile pictures. Each has a key of its own. */
export class AvatarFiles extends Family {
  #lastNamedAt = 0;
  /** Each change goes by what the one before it has stored. */
  readonly #keyChanges = new Serial();

  override async load(): Promise<void> {
    const { secureStore, storage } = this.app;
    for (const [name, key] of await secureStore.avatarKeys.read()) storage.avatarKeys.set(name, key);
  }

  /** Seals a picture under a new name. Views remember pictures by their paths, so no name is given twice, also within one millisecond. */
  async sealProfileImage(prefix: string, bytes: Uint8Array): Promise<KeptAvatar> {
    const { clock, storage } = this.app;
    for (;;) {
      this.#lastNamedAt = Math.max(clock.now(), this.#lastNamedAt + 1);
      const name = `${prefix}_${this.#lastNamedAt}.jpg.enc`;
      const isTaken = await storage.hasSealed(storage.sealedBlobPath("profile", name));
      if (!isTaken) return storage.sealAndWrite("profile", name, bytes);
    }
  }

  /** For the user's own picture, which the lock shows before any row is read. The keys of others lie in their rows. */
  keepKey({ path, key }: KeptAvatar): Promise<void> {
    const { secureStore, storage } = this.app;
    const name = path.slice(path.lastIndexOf("/") + 1);
    return this.#keyChanges.run(async () => {
      const kept = await secureStore.avatarKeys.read();
      for (const keys of [kept, storage.avatarKeys]) {
        if (key) keys.set(name, key);
        else keys.delete(name);
      }
      await secureStore.avatarKeys.save(kept);
    });
  }

  async deleteAvatarFile(path: string | undefined): Promise<void> {
    const { storage } = this.app;
    if (!path) return;
    await storage.deleteSealed(path);
    if (storage.avatarKeyFor(path)) await this.keepKey({ path, key: undefined });
  }

  /** Reads the sealed picture of a person or a group. */
  read(path: string): Promise<Uint8Array | undefined> {
    const { rows, storage } = this.app;
    if (!isSealed(path)) return storage.readRaw(path);
    const key =
      storage.avatarKeyFor(path) ?? [...rows.peerAvatars.all.values()].find((one) => one.path === path)?.key;
    return storage.readSealed(path, key);
  }

  /**
   * Seals a picture that an earlier version kept in the clear. `keep` stores what takes its place, which is nothing when
   * the file is gone. The plain file goes last, so that a crash in between loses nothing.
   */
  async sealPlain(path: string, keep: (sealed: KeptAvatar | undefined) => Promise<void>): Promise<void> {
    const { program, storage } = this.app;
    const { files } = program.platform;
    if (!(await storage.hasSealed(path))) return keep(undefined);
    const name = `${path.slice(path.lastIndexOf("/") + 1)}.enc`;
    await keep(await storage.sealAndWrite("profile", name, await files.read(path)));
    await files.remove(path);
  }
}

/** Whether a picture is encrypted. Those that earlier versions stored aren't. */
export function isSealed(path: string): boolean {
  return path.endsWith(".enc");
}
