import { choosePicture } from "#ui/choose-picture.ts";
import type { Place } from "#ui/over/place.ts";

interface PhotoWish {
  /** What the photo is for, such as "Group photo". */
  readonly title: string;
  /** The most pixels of its longer side. */
  readonly longest?: number;
}

/** Gives the bytes of a photo that the user chooses. Nothing when they left, or were told why it won't do. */
export function pickOnePhoto(here: Place, { longest = 1600 }: PhotoWish): Promise<Uint8Array | undefined> {
  return choosePicture(here, { longest, quality: 90, type: "image/jpeg" });
}
