import { choosePicture } from "#ui/choose-picture.ts";
import type { Place } from "#ui/over/place.ts";

/** WebP keeps what is transparent, so that the chat's background shows there. */
const scaling = { longest: 2048, quality: 88, type: "image/webp" } as const;

/** Lets the user choose a picture and puts it behind the chats. Gives whether there is a new one. */
export async function chooseWallpaperPicture(here: Place, choose = choosePicture): Promise<boolean> {
  const picture = await choose(here, scaling);
  if (picture) await here.app.appearance.setChatPicture(picture);
  return picture !== undefined;
}
