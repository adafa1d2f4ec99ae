import { showBannerCropper } from "#features/media/cropping/croppers.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { Place } from "#ui/over/place.ts";
import { pickPublicPicture } from "../../media/pick-public-picture.ts";

const size = { width: 1500, height: 450 };
const wish = { title: "Community banner", longest: 3000, mostBytes: 400_000 };

/** Lets the user choose the wide picture of a community. Nothing when they left, or were told why it won't do. */
export function pickCommunityBanner(here: Place): Promise<Picture | undefined> {
  return pickPublicPicture(here, wish, async (photo) => {
    const part = await showBannerCropper(here, photo);
    const picture = admitPicture(photo, "chosen");
    if (!part || !picture) return undefined;
    const { pictures } = here.app.program.platform;
    return (quality) => pictures.cropped(picture, part, { size, quality, type: "image/jpeg" });
  });
}
