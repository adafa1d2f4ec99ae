import { chosenFile } from "#platform/chosen-file.ts";
import { logError } from "#platform/log-error.ts";
import type { ChosenFile, Platform, ScaledPicture, VideoRange } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { VideoTrim } from "../composing/video-trim.ts";
import { coverCrop } from "./capture-policy.ts";

/** One photo, which is a JPEG, or one video. No file of ours holds it, so what is discarded leaves nothing behind. */
export interface Captured {
  readonly file: ChosenFile;
  readonly isVideo: boolean;
  /** The user has marked it so already. */
  readonly viewOnce: boolean;
  /** The review screen from which it was sent, and what was kept there. */
  readonly review?: Review;
  readonly trim?: Trim | undefined;
}

/** What the user keeps of a video that plays. */
export interface Trim extends VideoRange {
  readonly durationMs: number;
}

/** A handle that was moved by no more than this trims nothing. */
const slack = 250;

/** A capture between the shutter and Send. */
export class Review {
  /** Gives nothing when the crop has failed. */
  #cropped: Promise<ChosenFile | undefined> | undefined;
  /** The cut of whose failure the user has been told. */
  #failed: Trim | "crop" | undefined;

  private constructor(
    private readonly platform: Platform,
    readonly file: ChosenFile,
    readonly photo?: Picture,
  ) {}

  static ofVideo(platform: Platform, file: ChosenFile): Review {
    return new Review(platform, file);
  }

  /** Begins at once to cut it to what the view showed. */
  static ofPhoto(platform: Platform, taken: ScaledPicture, view: Size): Review {
    const photo = admitPicture(taken.bytes, "chosen");
    if (!photo) throw new Error("the camera gave no picture");
    const review = new Review(platform, photoFile(photo), photo);
    const part = coverCrop(taken, view);
    review.#cropped =
      part &&
      platform.pictures
        .cropped(photo, part, { type: "image/jpeg", quality: 95 })
        .then(photoFile, (error) => void logError(platform.log, "cam_crop_fail", error));
    return review;
  }

  /**
   * Gives nothing when it couldn't be cropped or trimmed: what the user has cut away must not leave without a word. Asked
   * again for the same, it gives the whole.
   */
  async send(viewOnce: boolean, trim?: Trim, signal?: AbortSignal): Promise<Captured | undefined> {
    const cut = trim ?? "crop";
    const file = this.#failed === cut ? this.file : await this.#cut(trim, signal);
    if (!file) {
      this.#failed = cut;
      return undefined;
    }
    const isVideo = !this.photo;
    this.platform.log("media", "cam_send", { video: isVideo, vo: viewOnce });
    return { file, isVideo, viewOnce, review: this, trim };
  }

  async #cut(trim: Trim | undefined, signal: AbortSignal | undefined): Promise<ChosenFile | undefined> {
    if (!trim) return this.#cropped ?? this.file;
    const { durationMs, startMs, endMs } = trim;
    if (startMs <= slack && endMs >= durationMs - slack) return this.file;
    const address = URL.createObjectURL(this.file.content);
    const bytes = await VideoTrim.trim(this.platform, address, { startMs, endMs }, signal);
    URL.revokeObjectURL(address);
    if (bytes) this.platform.log("media", "cam_trim", { was: durationMs, ms: endMs - startMs });
    return bytes && videoFile(bytes);
  }
}

export function photoFile(jpeg: Uint8Array): ChosenFile {
  return chosenFile(new File([jpeg as BlobPart], "photo.jpg", { type: "image/jpeg" }));
}

export function videoFile(content: Uint8Array | Blob, type = "video/mp4"): ChosenFile {
  return chosenFile(
    new File([content as BlobPart], type === "video/mp4" ? "video.mp4" : "video.webm", { type }),
  );
}
