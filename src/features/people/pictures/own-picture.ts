import * as v from "valibot";
import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import { fetchAvatar, isPassing } from "#features/media/receiving/fetch-blob.ts";
import type { Retriable } from "#features/media/transfers.ts";
import { upTo } from "#features/messaging/kinds/wire-fields.ts";
import { logError } from "#platform/log-error.ts";

/** The user's picture by the name of its file, which is the same on all their devices, with the blob that brings it to another. */
export const ownPicture = v.object({
  name: v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-][A-Za-z0-9_.-]{0,120}\.enc$/)),
  blob: v.optional(v.object({ blobId: v.pipe(upTo(512), v.nonEmpty()), key: upTo(64) })),
});
type OwnPictureValue = v.InferOutput<typeof ownPicture>;

/** Brings the user's own picture to all their devices. */
export class OwnPicture extends Family implements Retriable {
  readonly #fetching = new Rounds(() => this.#fetch());
  #hasAsked = false;

  override storeOpened(): void {
    this.#fetchSoon();
  }

  override joined(): void {
    this.#fetchSoon();
  }

  get hasWaiting(): boolean {
    return Boolean(this.#told?.blob);
  }

  retryWaiting(): Promise<void> {
    return this.#fetching.run();
  }

  /** The picture that is here. */
  get value(): { name: string } | undefined {
    return ownPictureAt(this.app.avatars.myAvatarPath);
  }

  /** Notes that the user has chosen a picture on this device, or none. `hold` puts it in the place of the last one. */
  decided(path: string | undefined, hold: () => Promise<void>): Promise<void> {
    return this.app.book.decided("picture", "", ownPictureAt(path) ?? null, hold);
  }

  isDecided(path: string): boolean {
    return this.#told?.name === ownPictureAt(path)?.name;
  }

  /** Adds a blob from which the user's other devices get the picture. Nothing where that isn't here any more. */
  async packed(told: OwnPictureValue): Promise<OwnPictureValue | undefined> {
    if (told.blob) return told;
    const { name } = told;
    const { avatars, devices, program, relay } = this.app;
    const path = avatars.myAvatarPath;
    const picture =
      path && devices.hasOthers !== false && this.value?.name === name && (await avatars.files.read(path));
    if (!picture) return undefined;
    const { blob, keyB64: key } = await program.platform.seals.seal(picture);
    return { name, blob: { blobId: await relay.uploadBlob("image/jpeg", blob, { holders: 1 }), key } };
  }

  /** Another device of the user has decided so, or this one before a kill. A new picture is fetched after that, unless it lies here. */
  async follow(told: OwnPictureValue | null): Promise<void> {
    const { avatars, storage } = this.app;
    if (!told) {
      if (this.value) await avatars.followMine(undefined, () => this.#told === null);
      return;
    }
    const path = storage.sealedBlobPath("profile", told.name);
    const key = storage.avatarKeyFor(path);
    if (key && this.value?.name !== told.name)
      await avatars.followMine({ path, key }, () => this.#told?.name === told.name);
    this.#fetchSoon();
  }

  get #told(): OwnPictureValue | null | undefined {
    return this.app.book.last("picture", "")?.value as OwnPictureValue | null | undefined;
  }

  #fetchSoon(): void {
    if (this.hasWaiting) this.app.aside("avatar_download_fail", this.#fetching.run());
  }

  async #fetch(): Promise<void> {
    const { avatars, book, connection, ended, log, media, storage, storeBoot } = this.app;
    const told = this.#told;
    if (!told?.blob || !connection.channelJoined || !storeBoot.isOpen) return;
    try {
      if (this.value?.name !== told.name) {
        const { picture } = await fetchAvatar(this.app, told.blob);
        const kept = await storage.sealAndWrite("profile", told.name, picture);
        await avatars.followMine(kept, () => this.#told === told);
      }
      this.#settle(told);
    } catch (error) {
      if (ended.aborted) return;
      logError(log, "avatar_download_fail", error);
      if (isPassing(error)) return media.transfers.scheduleTransferRetry();
      // The relay doesn't have the picture any more, as after a long absence. Another device may still have it.
      this.#settle(told);
      if (!this.#hasAsked) await book.askOthers();
      this.#hasAsked = true;
    }
  }

  /** Nothing waits any more, unless the user has decided anew. */
  #settle(told: OwnPictureValue): void {
    const { book } = this.app;
    const last = book.last("picture", "");
    if (last?.value === told) book.heard("picture", "", { name: told.name }, last.at);
    else this.#fetchSoon();
  }
}

function ownPictureAt(path: string | undefined): { name: string } | undefined {
  return path === undefined ? undefined : { name: path.slice(path.lastIndexOf("/") + 1) };
}
