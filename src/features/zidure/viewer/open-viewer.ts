import type { ReactNode } from "react";
import type { Picture } from "#records/media/picture.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareFadeRoute, echoesFadeRoute } from "../front/routes.tsx";
import type { PublicClip } from "../media/media-carousel.tsx";

const V4MediaViewer = lazyView(() => import("./media-viewer.tsx"), "V4MediaViewer");
const V4ClipPage = lazyView(() => import("./clip-page.tsx"), "V4ClipPage");

/** Where a picture of the public side lies, or one that was sealed and has been opened. */
export type ViewedPicture = string | Picture;

/** What can be done with the post, below its media. It may close what they are shown in. */
export type PostBar = (close: () => void) => ReactNode;

/** Shows these pictures over the whole window, beginning with one of them. */
export async function openPicturesAt(
  here: Place,
  images: readonly ViewedPicture[],
  initial: number,
  postBar?: PostBar,
): Promise<void> {
  await echoesFadeRoute(here, V4MediaViewer, { images, initial, postBar });
}

export async function openClipAt(here: Place, clip: PublicClip, postBar?: PostBar): Promise<void> {
  await echoesAwareFadeRoute(here, V4ClipPage, { clip, postBar });
}
