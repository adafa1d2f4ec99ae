import { Family } from "#core/family.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { EchoApi } from "../service/echo-api.ts";

const mostCached = 48 << 20;
/** A large one would push out a whole feed's others. */
const mostOfOne = 8 << 20;

const pictureTypes = ["image/jpeg", "image/png", "image/webp", "image/gif"] as const;

export type PublicFile =
  | { readonly type: (typeof pictureTypes)[number]; readonly bytes: Picture }
  | { readonly type: "video/mp4"; readonly bytes: Uint8Array };

/**
 * Fetches what public posts and profiles show, by its address: `pictures.fetch(addresses.avatar(id, version))`. A page can't
 * load it by itself. Those who ask at a time share one fetch, and what came last is kept for the next look.
 */
export class PublicPictures extends Family {
  /** Grows when what couldn't be fetched is worth another try. */
  tries = 0;
  /** The latest at the end. */
  #cached = new Map<string, PublicFile>();
  #cachedBytes = 0;
  #loading = new Map<string, Promise<PublicFile | undefined>>();

  /** The line may be back. */
  override joined(): void {
    this.tryAgain();
  }

  override storeClosed(): void {
    this.#cached = new Map();
    this.#cachedBytes = 0;
    this.#loading = new Map();
  }

  tryAgain(): void {
    this.tries++;
    this.app.changed();
  }

  /** Nothing when there is none, or what comes is neither a picture nor a clip. */
  fetch(address: string | undefined): Promise<PublicFile | undefined> {
    if (!address) return Promise.resolve(undefined);
    const cached = this.#cached.get(address);
    if (cached) {
      this.#cached.delete(address);
      this.#cached.set(address, cached);
      return Promise.resolve(cached);
    }
    const loading = this.#loading.get(address) ?? this.#load(address, this.#loading);
    this.#loading.set(address, loading);
    return loading;
  }

  async picture(address: string | undefined): Promise<Picture | undefined> {
    const file = await this.fetch(address);
    return file?.type === "video/mp4" ? undefined : file?.bytes;
  }

  /** A clip for whoever plays it now. It isn't fetched to its end when they have turned to another. */
  async clip(address: string | undefined, unwanted: AbortSignal): Promise<Uint8Array | undefined> {
    if (!address) return undefined;
    const file = publicFileOf(
      await this.#wayTo(address)
        .fetchAt(address, unwanted)
        .catch(() => undefined),
    );
    return file?.type === "video/mp4" ? file.bytes : undefined;
  }

  async #load(address: string, turn: Map<string, unknown>): Promise<PublicFile | undefined> {
    try {
      const file = publicFileOf(await this.#wayTo(address).fetchAt(address));
      // The lock empties the cache, and nothing from before may come into it.
      if (file && turn === this.#loading) this.#cache(address, file);
      return file;
    } catch {
      return undefined;
    } finally {
      turn.delete(address);
    }
  }

  #wayTo(address: string): EchoApi {
    const [, , , echo = ""] = address.split("/");
    return this.app.zidure.access.apiIn(echo);
  }

  /** Keeps a fetched file in memory, but no clip: whoever turns from one to the next looks at each once. */
  #cache(address: string, file: PublicFile): void {
    if (file.type === "video/mp4" || file.bytes.length > mostOfOne) return;
    this.#cached.set(address, file);
    this.#cachedBytes += file.bytes.length;
    for (const [oldest, { bytes }] of this.#cached) {
      if (this.#cachedBytes <= mostCached) return;
      this.#cached.delete(oldest);
      this.#cachedBytes -= bytes.length;
    }
  }
}

/** What a file is, by its first bytes, whatever it is called. */
export function publicFileOf(bytes: Uint8Array | undefined): PublicFile | undefined {
  if (!bytes) return undefined;
  if (String.fromCharCode(...bytes.subarray(4, 8)) === "ftyp") return { type: "video/mp4", bytes };
  const type = pictureTypes.find((one) => one === readPictureHeader(bytes)?.type);
  const picture = type && admitPicture(bytes, "post");
  return picture && { type, bytes: picture };
}
