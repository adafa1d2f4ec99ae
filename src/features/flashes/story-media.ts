import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { OpenedFiles } from "#storage/opened-files.ts";
import type { StoryItem } from "./story-item.ts";

/** What a sender may say that it is. Players and pictures go by the bytes. */
const mediaTypes = /^$|^(audio|image|video)\//;

/** The photos, videos and sounds of Flashes. What is opened is only ever in memory. */
export class StoryMedia extends Family {
  /** By the id of the Vazad. A few are enough for paging back. */
  readonly #photos = this.untilLock(new OpenedFiles(6, 12 << 20));
  readonly #fetching = new Map<string, Promise<Picture | undefined>>();
  /** Sealed videos and sounds that lie in "tmp" for the next showing, by the id of the Vazad. */
  readonly #sealed = new Map<string, string>();

  override storeClosed(): void {
    for (const id of this.#sealed.keys()) this.forget(id);
  }

  /** Nothing when it can't be had, or is no picture that may be shown. Whoever asks meanwhile gets the same one. */
  fetchStoryImage(item: StoryItem): Promise<Picture | undefined> {
    const { id, blobKey = "" } = item;
    const known = this.#photos.get(id, blobKey);
    if (known) return Promise.resolve(known as Picture);
    const running = this.#fetching.get(id);
    if (running) return running;
    const fetching = this.#fetched(item, async () => {
      const { seals } = this.app.program.platform;
      const plain = await seals.open(await this.#download(item), blobKey, { spent: true });
      const picture = admitPicture(plain, "message");
      if (picture && this.#isWanted(item)) this.#photos.put(id, blobKey, picture);
      return picture;
    }).finally(() => this.#fetching.delete(id));
    this.#fetching.set(id, fetching);
    return fetching;
  }

  /** Fetches a video or a sound; nothing when it can't be had. Its sealed download stays for the next showing. */
  fetchStoryMedia(item: StoryItem): Promise<Uint8Array | undefined> {
    const { id, blobKey = "" } = item;
    // The sender chooses the id, and it becomes part of a name here.
    if (!/^[\w-]+$/.test(id)) return Promise.resolve(undefined);
    return this.#fetched(item, async () => {
      const path = this.#sealed.get(id);
      const kept = path && (await this.app.storage.readRaw(path));
      const sealed = kept || (await this.#download(item));
      const plain = await this.app.program.platform.seals.open(sealed, blobKey);
      if (!kept) await this.app.aside("story_keep_fail", this.#keep(item, sealed));
      return plain;
    });
  }

  /** The Vazad has ended or was taken back. */
  forget(id: string): void {
    this.#photos.evict(id);
    const path = this.#sealed.get(id);
    if (path && this.#sealed.delete(id))
      this.app.aside("story_delete_fail", this.app.storage.disposeTmp(path));
  }

  async #fetched<Media>(
    item: StoryItem,
    fetch: () => Promise<Media | undefined>,
  ): Promise<Media | undefined> {
    const { ended, log } = this.app;
    if (!item.blobId || !item.blobKey || !mediaTypes.test(item.contentType ?? "")) return undefined;
    try {
      const media = await fetch();
      // The Flash may have ended, or the lock have closed, during the download.
      return this.#isWanted(item) ? media : undefined;
    } catch (error) {
      if (!ended.aborted) logError(log, "story_fetch_fail", error);
      return undefined;
    }
  }

  async #download({ blobId = "" }: StoryItem): Promise<Uint8Array> {
    const { media, relay } = this.app;
    return (await relay.downloadBlob(blobId, undefined, media.limits.oneRequestBytes)).ciphertext;
  }

  async #keep(item: StoryItem, sealed: Uint8Array): Promise<void> {
    const { program, storage } = this.app;
    const path = await storage.newScratchFile(`storyc_${item.id}.enc`, { mayGo: true });
    this.#sealed.set(item.id, path);
    await program.platform.files.write(path, sealed);
    if (!this.#isWanted(item)) this.forget(item.id);
  }

  #isWanted({ id }: StoryItem): boolean {
    return this.app.flashes.list.byId(id) !== undefined;
  }
}
