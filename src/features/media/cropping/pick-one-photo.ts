import type { Scaling } from "#platform/platform.ts";
import { choosePicture, scaleChosen } from "#ui/choose-picture.ts";
import type { Place } from "#ui/over/place.ts";
import { askPickSource, pickPhotoFromData } from "../data/data-media-picker.ts";

export interface PhotoWish {
  /** What the photo is for, such as "Group photo". */
  readonly title: string;
  /** The most pixels of its longer side. */
  readonly longest?: number;
}

/** Gives the bytes of a photo that the user chooses. Nothing when they left, or were told why it won't do. */
export async function pickOnePhoto(
  here: Place,
  { longest = 1600, title }: PhotoWish,
): Promise<Uint8Array | undefined> {
  const source = await askPickSource(here, { title, noun: "Photos", tabs: ["media"] });
  const choose = source === "data" ? choosePictureFromData : choosePicture;
  return source && choose(here, { longest, quality: 90, type: "image/jpeg" });
}

/** Like `choosePicture`, among the photos of the user's chats. */
export async function choosePictureFromData(here: Place, scaling: Scaling): Promise<Uint8Array | undefined> {
  const bytes = await pickPhotoFromData(here);
  return bytes && scaleChosen(here, bytes, scaling);
}
