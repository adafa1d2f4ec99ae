import { PlatformError } from "#platform/platform.ts";
import { admitPicture } from "#records/picture.ts";
import { readPictureHeader } from "#records/picture-header.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

const kinds = ["image/jpeg", "image/png", "image/webp", "image/gif"];

/** In bytes, since the file is read whole. */
const largestFile = 64 << 20;

/** WebP keeps what is transparent, so that the chat's background shows there. */
const scaling = { longest: 2048, quality: 88, type: "image/webp" } as const;

const tooLarge = "That picture is too large. Choose a smaller one.";
const noPicture = "That file isn't a picture that Velmura can show. Choose a JPEG, PNG, WebP or GIF.";

/** Lets the user choose a picture and puts it behind the chats. Gives whether there is a new one. */
export async function chooseWallpaperPicture(here: Place): Promise<boolean> {
  const { desk, pictures } = here.app.program.platform;
  const [file] = await desk.chooseFiles({ kinds });
  if (!file) return false;
  if (file.size > largestFile) return refuse(here, tooLarge);
  const bytes = await file.read();
  const picture = admitPicture(bytes, "chosen");
  if (!picture) return refuse(here, readPictureHeader(bytes) ? tooLarge : noPicture);
  const scaled = await pictures.scaled(picture, scaling).catch((error) => {
    if (!(error instanceof PlatformError && error.code === "damaged")) throw error;
  });
  if (here.gone) return false;
  if (!scaled) return refuse(here, noPicture);
  await here.app.appearance.setChatPicture(scaled.bytes);
  return true;
}

function refuse(here: Place, why: string): false {
  showVelmuraSnack(here, why, { kind: "error" });
  return false;
}
