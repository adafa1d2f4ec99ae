import { type PhotoWish, pickOnePhoto } from "#features/media/cropping/pick-one-photo.ts";
import { logError } from "#platform/log-error.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Gives the part of a photo that the user chose, as a JPEG of this quality. */
export type Encode = (quality: number) => Promise<Uint8Array>;

const qualities = [85, 75, 65, 55, 45];

/**
 * Lets the user choose a photo that anybody will see, and cut it. Nothing when they left, or were told why it won't do.
 * `cut` gives nothing when they leave it.
 */
export async function pickPublicPicture(
  here: Place,
  { mostBytes, ...wish }: PhotoWish & { readonly mostBytes: number },
  cut: (photo: Uint8Array) => Promise<Encode | undefined>,
): Promise<Picture | undefined> {
  try {
    const photo = await pickOnePhoto(here, wish);
    const encode = photo && !here.gone ? await cut(photo) : undefined;
    if (!encode || here.gone) return undefined;
    const picture = admitPicture(await smallEnough(encode, mostBytes), "chosen");
    if (here.gone) return undefined;
    if (!picture) return refuse(here, "Could not prepare that picture — try another.");
    const isExplicit = await here.app.zidure.uploads.publicPhotoLooksExplicit(picture);
    if (here.gone) return undefined;
    return !isExplicit || (await thinkTwiceMedia(here)) ? picture : undefined;
  } catch (error) {
    logError(here.app.log, "public_picture_pick", error);
    return refuse(here, "Could not open that picture.");
  }
}

async function smallEnough(encode: Encode, mostBytes: number): Promise<Uint8Array | undefined> {
  for (const quality of qualities) {
    const jpeg = await encode(quality);
    if (jpeg.length <= mostBytes) return jpeg;
  }
  return undefined;
}

function refuse(here: Place, why: string): undefined {
  if (!here.gone) showVelmuraSnack(here, why, { kind: "error" });
}
