import { Family } from "#core/family.ts";
import { Lane } from "#core/lane.ts";
import { Serial } from "#core/serial.ts";
import { logError } from "#platform/log-error.ts";
import type { Picture } from "#records/media/picture.ts";
import { type PictureHeader, readPictureHeader } from "#records/media/picture-header.ts";
import type { Message } from "#records/message.ts";

/** A GIF or a WebP may move, and scaling would leave its first frame only. So up to this size it stays as it is. */
const mostMovingPixels = 2_000_000;
const largeFromPixels = 8_000_000;
/** No tile shows more of a picture than three times its width. */
const tallest = 3;

/** Small copies of pictures, so that a list never holds a photo's full size in pixels. */
export class Thumbs extends Family {
  /**
   * By the plain bytes and the width. So a thumb lives as long as the storage keeps those bytes in memory, and goes with
   * a deletion or the lock as they do.
   */
  readonly #made = new WeakMap<Picture, Map<number, Picture>>();
  /** What was drawn last is the newest message of a chat, or what has just been scrolled to. */
  readonly #lane = new Lane(4, "lastCome");
  /** The largest picture that is admitted takes 260 MB while it is scaled, so large ones take turns. */
  readonly #large = new Serial();

  /**
   * The picture of a message, or the poster of a video: about this wide, or without a width as it is. Nothing when it can't
   * be opened or decoded, or when the signal fired before its turn came.
   */
  async pictureOf(
    message: Message,
    width: number | undefined,
    unwanted: AbortSignal,
  ): Promise<Picture | undefined> {
    const { files, posters } = this.app.media;
    const open = () =>
      message.mediaKind === "video" ? posters.posterOf(message) : files.mediaPicture(message);
    if (width === undefined) return open();
    return this.#lane.run(async () => {
      const picture = unwanted.aborted ? undefined : await open();
      return picture && this.#scaled(picture, width);
    }, unwanted);
  }

  async #scaled(picture: Picture, width: number): Promise<Picture | undefined> {
    const made = this.#made.get(picture) ?? new Map<number, Picture>();
    const header = readPictureHeader(picture);
    const longest = header && longestSideOfThumb(header, width);
    if (!longest || made.has(width)) return made.get(width) ?? picture;
    try {
      const type = header.type === "image/jpeg" ? header.type : "image/webp";
      const scale = () =>
        this.app.program.platform.pictures.scaled(picture, {
          longest,
          quality: 88,
          type,
        });
      const { bytes } = await (header.width * header.height < largeFromPixels
        ? scale()
        : this.#large.run(scale));
      this.#made.set(picture, made.set(width, bytes as Picture));
      return made.get(width);
    } catch (error) {
      logError(this.app.log, "thumb_fail", error);
      return undefined;
    }
  }
}

/** Nothing for a picture that is shown as it is. */
function longestSideOfThumb({ type, width, height }: PictureHeader, wanted: number): number | undefined {
  const mayMove = type === "image/gif" || type === "image/webp";
  if (mayMove && width * height <= mostMovingPixels) return undefined;
  const longest = Math.round(wanted * Math.min(Math.max(height / width, 1), tallest));
  return Math.max(width, height) > longest ? longest : undefined;
}
