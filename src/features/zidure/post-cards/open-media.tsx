/*
 * Opens the pictures or the clip of a post in the viewer, together with a bar for acting on the
 * post. The media come from the carried post, so a repost shows what it stands for.
 */
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import type { PublicClip } from "../media/media-carousel.tsx";
import { postMediaOf } from "../media/post-media-of.ts";
import { carriedBy } from "../posts/carried.ts";
import { openClipAt, openPicturesAt, type PostBar } from "../viewer/open-viewer.ts";
import { V4PostBubbles } from "../viewer/post-bubbles.tsx";
import { replyToPublicPost } from "./open-post.ts";

/** Shows the pictures of a post over the whole window, beginning with this one. */
export function openV4PublicMedia(here: Place, card: WaveCard, initial: number): Promise<void> {
  return openPicturesAt(here, postMediaOf(carriedBy(card)).images, initial, barOf(here, card));
}

/** Plays the clip of a post. */
export function openV4PublicClip(here: Place, card: WaveCard, clip: PublicClip): Promise<void> {
  return openClipAt(here, clip, barOf(here, card));
}

/**
 * The bar gets the listed card, but a reply goes to the carried post. The viewer supplies `close`
 * when it draws the bar.
 */
function barOf(here: Place, card: WaveCard): PostBar {
  const { echo, post } = carriedBy(card);
  // The promise is dropped on purpose, as `replyToPublicPost` tells the user of a refusal itself.
  const reply = () => void replyToPublicPost(here, echo.id, post.id);
  return (close) => <V4PostBubbles card={card} onReply={reply} close={close} />;
}
