import { PlatformError, type Scaling } from "#platform/platform.ts";
import { admitPicture } from "#records/picture.ts";
import { readPictureHeader } from "#records/picture-header.ts";
import type { Place } from "./over/place.ts";
import { showVelmuraSnack } from "./over/snacks.ts";

const kinds = ["image/jpeg", "image/png", "image/webp", "image/gif"];

/** In bytes, since the file is read whole. */
const largestFile = 64 << 20;

const tooLarge = "That picture is too large. Choose a smaller one.";
const noPicture = "That file isn't a picture that Velmura can show. Choose a JPEG, PNG, WebP or GIF.";

/** Lets the user choose a picture, and gives it encoded anew. Nothing when they left, or were told why it won't do. */
export async function choosePicture(here: Place, scaling: Scaling): Promise<Uint8Array | undefined> {
  const [file] = await here.app.program.platform.desk.chooseFiles({ kinds });
  if (!file) return undefined;
  return file.size > largestFile ? refuse(here, tooLarge) : scaleChosen(here, await file.read(), scaling);
}

/** The same for bytes that the user has chosen elsewhere. */
export async function scaleChosen(
  here: Place,
  bytes: Uint8Array,
  scaling: Scaling,
): Promise<Uint8Array | undefined> {
  const { pictures } = here.app.program.platform;
  const picture = admitPicture(bytes, "chosen");
  if (!picture) return refuse(here, readPictureHeader(bytes) ? tooLarge : noPicture);
  const scaled = await pictures.scaled(picture, scaling).catch((error) => {
    if (!(error instanceof PlatformError && error.code === "damaged")) throw error;
  });
  if (here.gone) return undefined;
  return scaled ? scaled.bytes : refuse(here, noPicture);
}

function refuse(here: Place, why: string): undefined {
  showVelmuraSnack(here, why, { kind: "error" });
}
