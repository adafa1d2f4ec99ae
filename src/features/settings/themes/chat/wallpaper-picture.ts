import { PlatformError } from "#platform/platform.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

/** No camera makes a larger photo, and it is read whole. */
const largestFile = 64 << 20;

/** WebP keeps what is transparent, so that the chat's background shows there. */
const scaling = { longest: 2048, quality: 88, type: "image/webp" } as const;

/** Lets the user choose a picture and puts it behind the chats. Gives whether there is a new one. */
export async function chooseWallpaperPicture(here: Place): Promise<boolean> {
  const { desk, pictures } = here.app.program.platform;
  const [file] = await desk.chooseFiles({ kinds: ["image/*"] });
  if (!file) return false;
  if (file.size > largestFile) return refuse(here, "That picture is too large. Choose a smaller one.");
  const picture = await pictures.scaled(await file.read(), scaling).catch((error) => {
    if (!(error instanceof PlatformError && error.code === "damaged")) throw error;
  });
  if (here.gone) return false;
  if (!picture) return refuse(here, "That file isn't a picture that Velmura can show. Choose another.");
  await here.app.appearance.setChatPicture(picture.bytes);
  return true;
}

function refuse(here: Place, why: string): false {
  showVelmuraSnack(here, why, { kind: "error" });
  return false;
}
