import { showAvatarCropper } from "#features/media/cropping/croppers.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { Place } from "#ui/over/place.ts";
import { pickPublicPicture } from "../media/pick-public-picture.ts";

const side = 512;
const mostBytes = 150_000;

/** Lets the user choose the face of a profile, a mark or a community. Nothing when they left, or were told why it won't do. */
export function pickVoicePhoto(here: Place, { title = "Profile photo" } = {}): Promise<Picture | undefined> {
  return pickPublicPicture(here, { title, mostBytes }, async (photo) => {
    const square = admitPicture(await showAvatarCropper(here, photo, { title }), "avatar");
    if (!square) return undefined;
    return async (quality) => {
      const { pictures } = here.app.program.platform;
      return (await pictures.scaled(square, { longest: side, quality, type: "image/jpeg" })).bytes;
    };
  });
}
