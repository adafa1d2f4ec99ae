import { type Platform, PlatformError, type Scaling } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { showVelmuraSnack } from "./over/notices/snacks.ts";
import type { Place } from "./over/place.ts";

const kinds = ["image/jpeg", "image/png", "image/webp", "image/gif"];

/** In bytes, since the file is read whole. */
export const largestPicture = 64 << 20;

export const tooLarge = "That picture is too large. Choose a smaller one.";
const noPicture = "That file isn't a picture that Velmura can show. Choose a JPEG, PNG, WebP or GIF.";

/** Lets the user choose a picture, and gives it encoded anew. Nothing when they left, or were told why it won't do. */
export async function choosePicture(here: Place, scaling: Scaling): Promise<Uint8Array | undefined> {
  const [file] = await here.app.program.platform.desk.chooseFiles({ kinds });
  if (!file) return undefined;
  return file.size > largestPicture ? refuse(here, tooLarge) : scaleChosen(here, await file.read(), scaling);
}

/** The same for bytes that the user has chosen elsewhere. */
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
  { pictures }: Pick<Platform, "pictures">,
  bytes: Uint8Array,
  scaling: Scaling,
): Promise<Uint8Array | string> {
  const picture = admitPicture(bytes, "chosen");
  if (!picture) return readPictureHeader(bytes) ? tooLarge : noPicture;
  const scaled = await pictures.scaled(picture, scaling).catch((error) => {
    if (!(error instanceof PlatformError && error.code === "damaged")) throw error;
  });
  return scaled?.bytes ?? noPicture;
}

function refuse(here: Place, why: string): undefined {
  showVelmuraSnack(here, why, { kind: "error" });
}
