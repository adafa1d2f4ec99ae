import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import type { PublicClip } from "../media/media-carousel.tsx";
import { postMediaOf } from "../media/post-media-of.ts";
import { carriedBy } from "../posts/carried.ts";
import { openClipAt, openPicturesAt, type ViewedPost } from "../viewer/open-viewer.ts";
import { openPublicPost } from "./open-post.ts";

/** Shows the pictures of a post over the whole window, beginning with this one. */
export function openV4PublicMedia(here: Place, card: WaveCard, initial: number): Promise<void> {
  return openPicturesAt(here, postMediaOf(carriedBy(card)).images, initial, viewed(here, card));
}

/** Plays the clip of a post. */
export function openV4PublicClip(here: Place, card: WaveCard, clip: PublicClip): Promise<void> {
  return openClipAt(here, clip, viewed(here, card));
}

function viewed(here: Place, card: WaveCard): ViewedPost {
  const { echo, post } = carriedBy(card);
  return { card, onReply: () => void openPublicPost(here, echo.id, post.id) };
}
