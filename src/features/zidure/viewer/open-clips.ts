import type { WaveCard } from "#records/zidure/public-post.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareFadeRoute } from "../front/routes.tsx";

const EchoClipsViewer = lazyView(() => import("./clips-viewer.tsx"), "EchoClipsViewer");

/** Plays the clips of these posts over the whole window, one below the other. */
export async function openEchoClips(here: Place, cards: readonly WaveCard[], index: number): Promise<void> {
  if (cards.length === 0) return;
  const first = Math.min(Math.max(index, 0), cards.length - 1);
  await echoesAwareFadeRoute(here, EchoClipsViewer, { cards, first });
}
