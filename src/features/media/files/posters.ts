import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { decodeMediaKey } from "#crypto/media/media-key.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { hkdf } from "#crypto/primitives/primitives.ts";
import { errorText } from "#platform/log-text.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { Message } from "#records/message.ts";
import { posterPathFor } from "#storage/velmura-storage.ts";

const longestDecoding = 10_000;

/** The still picture of a video, which lies sealed beside it and may be there first. */
export class Posters extends Family {
  /** Counts the posters that were written, so that a view knows when to ask again. */
  written = 0;
  /** The tries by the paths of videos, so that one that can't be decoded isn't tried with every drawing. */
  readonly #asked = this.untilLock(new Map<string, Promise<void>>());
  /** One decoder at a time. */
  readonly #making = new Serial();

  async posterOf(message: Message): Promise<Picture | undefined> {
    const place = this.#placeOf(message);
    if (!place || !(await this.hasPoster(message))) return undefined;
    return admitPicture(await this.app.storage.readSealed(place.path, place.key), "poster");
  }

  hasPoster(message: Message): Promise<boolean> {
    return this.app.storage.hasSealed(this.pathOf(message));
  }

  /** Where it lies, or would. */
  pathOf(message: Message): string | undefined {
    return this.#placeOf(message)?.path;
  }

  /** Makes one from the video's file, unless it has one. It is tried once for each video, and never fails. */
  async ensureVideoPoster(message: Message): Promise<void> {
    await (this.#asked.get(message.mediaPath ?? "") ?? this.#queue(message, { force: false }));
  }

  /** The video has been downloaded: its own first frame replaces the small one that came with the message. */
  posterForIncoming(message: Message): Promise<void> {
    return this.#queue(message, { force: true });
  }

  /** Replaces the one that it has. A video that may be seen once gets none. */
  async keepPoster(message: Message, jpeg: Uint8Array): Promise<void> {
    const place = this.#placeOf(message);
    if (!place) return;
    const { program, safety, storage } = this.app;
    const { blob } = await program.platform.seals.seal(jpeg, place.key);
    await storage.writeSealed(place.path, blob);
    safety.verdicts.judgeAnew(place.path);
    this.written++;
    this.app.changed(message);
  }

  /** For a copy of a video that has a file and a key of its own. The copy can do without. */
  async copyPoster(from: Message, to: Message): Promise<void> {
    const poster = await this.posterOf(from);
    if (poster) await this.app.aside("poster_copy_fail", this.keepPoster(to, poster));
  }

  async #queue(message: Message, { force }: { force: boolean }): Promise<void> {
    const { mediaPath } = message;
    if (!mediaPath || !this.#placeOf(message)) return;
    const made = this.#making
      .run(async () => {
        if (force || !(await this.hasPoster(message))) await this.#makePoster(message, mediaPath);
      })
      .catch((error) => this.app.log("media", "poster_fail", { err: errorText(error) }));
    this.#asked.set(mediaPath, made);
    await made;
  }

  async #makePoster(message: Message, videoPath: string): Promise<void> {
    const { clock, log, media, program, storage } = this.app;
    // With its file gone, a stream would fetch a deleted video from the relay.
    const address = (await storage.hasSealed(videoPath)) && (await media.stream.mediaPlayable(message));
    if (!address) return;
    try {
      const jpeg = await clock.within(longestDecoding, (late) =>
        program.platform.videos.poster(address, late),
      );
      await this.keepPoster(message, jpeg);
      log("media", "poster_ok", { bytes: jpeg.length });
    } finally {
      await media.stream.releasePlayable(address);
      storage.evict(videoPath);
    }
    // The message may have been deleted meanwhile. The poster goes with its video.
    if (!(await storage.hasSealed(videoPath))) await storage.deleteSealed(videoPath);
  }

  #placeOf(message: Message): { path: string; key: string } | undefined {
    const { mediaKey, mediaKind, viewOnce } = message;
    const video = this.app.media.files.videoHomePath(message);
    if (mediaKind !== "video" || viewOnce || !video || !mediaKey) return undefined;
    return { path: posterPathFor(video), key: posterKeyOf(mediaKey) };
  }
}

/** The key for a video's poster, which is sealed in one piece. The key of a video in parts has its own nonces, so it isn't used as it is. */
function posterKeyOf(mediaKey: string): string {
  const inParts = decodeMediaKey(mediaKey);
  return inParts ? toBase64(hkdf(inParts.key, "velmura/media-poster/v1")) : mediaKey;
}
