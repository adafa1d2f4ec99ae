import { Family } from "#core/family.ts";
import { sealMediaWithKey } from "#crypto/media/media.ts";
import { decodeMediaKey } from "#crypto/media/media-key.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { hkdf } from "#crypto/primitives/primitives.ts";
import type { Message } from "#records/message.ts";
import { admitPicture, type Picture } from "#records/picture.ts";
import { posterPathFor } from "#storage/velmura-storage.ts";

/** The still picture of a video, which lies sealed beside it and may be there first. */
export class Posters extends Family {
  /** Counts the posters that were written, so that a view knows when to ask again. */
  written = 0;

  async posterOf(message: Message): Promise<Picture | undefined> {
    const place = this.#placeOf(message);
    if (!place || !(await this.hasPoster(message))) return undefined;
    return admitPicture(await this.app.storage.readSealed(place.path, place.key), "poster");
  }

  hasPoster(message: Message): Promise<boolean> {
    return this.app.storage.hasSealed(this.#placeOf(message)?.path);
  }

  /** Replaces the one that it has. A video that may be seen once gets none. */
  async keepPoster(message: Message, jpeg: Uint8Array): Promise<void> {
    const place = this.#placeOf(message);
    if (!place) return;
    await this.app.storage.writeSealed(place.path, await sealMediaWithKey(jpeg, place.key));
    this.written++;
    this.app.changed(message);
  }

  /** For a copy of a video that has a file and a key of its own. The copy can do without. */
  async copyPoster(from: Message, to: Message): Promise<void> {
    const poster = await this.posterOf(from);
    if (poster) await this.app.aside("poster_copy_fail", this.keepPoster(to, poster));
  }

  #placeOf(message: Message): { path: string; key: string } | undefined {
    const { mediaKey, mediaKind, viewOnce } = message;
    const video = this.app.media.files.videoHomePath(message);
    if (mediaKind !== "video" || viewOnce || !video || !mediaKey) return undefined;
    return { path: posterPathFor(video), key: posterKeyOf(mediaKey) };
  }
}

/** A poster is sealed in one piece. The key of a video in parts has its own nonces, so it isn't used as it is. */
function posterKeyOf(mediaKey: string): string {
  const inParts = decodeMediaKey(mediaKey);
  return inParts ? toBase64(hkdf(inParts.key, "velmura/media-poster/v1")) : mediaKey;
}
