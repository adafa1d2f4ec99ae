import { type Platform, PlatformError, type Scaling } from "#platform/platform.ts";
import { isHeic } from "#records/media/heic.ts";
import { admitPicture, mostPixels, type Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { showVelmuraSnack } from "./over/notices/snacks.ts";
import type { Place } from "./over/place.ts";

const kinds = ["image/jpeg", "image/png", "image/webp", "image/gif", ".heic", ".heif"];

/** In bytes, since the file is read whole. */
export const largestPicture = 64 << 20;

export const tooLarge = "That picture is too large. Choose a smaller one.";
const noPicture = "That file isn't a picture that Velmura can show. Choose a JPEG, HEIC, PNG, WebP or GIF.";

/**
 * The one door for files of the user's. A HEIC photo comes out as a JPEG. Nothing for what can't be shown, which may go as any
 * other file.
 */
export async function pictureFrom(
  { pictures }: Pick<Platform, "pictures">,
  bytes: Uint8Array,
): Promise<Picture | undefined> {
  if (!isHeic(bytes)) return admitPicture(bytes, "chosen");
  return admitPicture(await unlessDamaged(pictures.fromHeic(bytes, mostPixels)), "chosen");
}

/** Lets the user choose a picture, and gives it encoded anew. Nothing when they left, or were told why it won't do. */
export async function choosePicture(here: Place, scaling: Scaling): Promise<Uint8Array | undefined> {
  const [file] = await here.app.program.platform.desk.chooseFiles({ kinds });
  if (!file) return undefined;
  return file.size > largestPicture ? refuse(here, tooLarge) : scaleChosen(here, await file.read(), scaling);
}

/** Encodes a picture anew whose bytes the user has chosen elsewhere. Nothing when they were told why it won't do. */
export async function scaleChosen(
  here: Place,
  bytes: Uint8Array,
  scaling: Scaling,
): Promise<Uint8Array | undefined> {
  const scaled = await scaledOrWhyNot(here.app.program.platform, bytes, scaling);
  if (here.gone) return undefined;
  return typeof scaled === "string" ? refuse(here, scaled) : scaled;
}

/** Gives the picture encoded anew, or why it won't do, for the user. */
export async function scaledOrWhyNot(
  platform: Pick<Platform, "pictures">,
  bytes: Uint8Array,
  scaling: Scaling,
): Promise<Uint8Array | string> {
  const picture = await pictureFrom(platform, bytes);
  if (!picture) return readPictureHeader(bytes) ? tooLarge : noPicture;
  const scaled = await unlessDamaged(platform.pictures.scaled(picture, scaling));
  return scaled?.bytes ?? noPicture;
}

async function unlessDamaged<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof PlatformError && error.code === "damaged") return undefined;
    throw error;
  }
}

function refuse(here: Place, why: string): undefined {
  showVelmuraSnack(here, why, { kind: "error" });
}
