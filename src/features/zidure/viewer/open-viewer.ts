import type { WaveCard } from "#records/zidure/public-post.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesFadeRoute, echoesRoute } from "../front/routes.tsx";
import type { PublicClip } from "../media/media-carousel.tsx";

const V4MediaViewer = lazyView(() => import("./media-viewer.tsx"), "V4MediaViewer");
const V4ClipPage = lazyView(() => import("./clip-page.tsx"), "V4ClipPage");

/** The post whose media are shown, for what can be done with it there. */
export interface ViewedPost {
  readonly card: WaveCard;
  /** Opens its thread where the viewer was opened from. */
  readonly onReply: () => void;
}

/** Shows these pictures over the whole window, beginning with one of them. */
export async function openPicturesAt(
  here: Place,
  images: readonly string[],
  initial: number,
  post?: ViewedPost,
): Promise<void> {
  await echoesFadeRoute(here, V4MediaViewer, { images, initial, post });
}

export async function openClipAt(here: Place, clip: PublicClip, post?: ViewedPost): Promise<void> {
  await echoesRoute(here, V4ClipPage, { clip, post });
}
