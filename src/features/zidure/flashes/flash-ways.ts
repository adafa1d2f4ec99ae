import { Family } from "#core/family.ts";
import { clip } from "#records/cards/link-preview.ts";
import { verbatim } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { echoesFadeRoute, echoesFormRoute, echoesRoute } from "../front/routes.tsx";
import { showCreateHandle } from "../profiles/handle/show-create-handle.ts";

const FlashViewer = lazyView(() => import("./viewer/flash-viewer.tsx"), "FlashViewer");
const V4FlashList = lazyView(() => import("./flash-list.tsx"), "V4FlashList");
const V4FlashCreate = lazyView(() => import("./composer/flash-create.tsx"), "V4FlashCreate");
const V4Flashbacks = lazyView(() => import("./kept/flashbacks.tsx"), "V4Flashbacks");
const FlashStatsSheet = lazyView(() => import("./kept/flash-stats.tsx"), "FlashStatsSheet");

/** Longer words would leave no room for the numbers below them. */
const longestTitle = 120;

/** Opens the pages of Flashes. They lead to each other, and so couldn't import one another. */
export class FlashWays extends Family {
  /** The Flashes of an @handle, over the whole window. */
  async openFlashes(here: Place, voice: string): Promise<void> {
    // A double click asks twice before the first has covered what was clicked.
    if (!here.app.pages.isOpen(FlashViewer)) await echoesFadeRoute(here, FlashViewer, { voice });
  }

  /** Everybody who has posted a Vazad in the last day. */
  openFlashList(here: Place): Promise<void> {
    return echoesRoute(here, V4FlashList, {});
  }

  /** The user's own, also those that have ended. */
  openFlashbacks(here: Place): Promise<void> {
    return echoesRoute(here, V4Flashbacks, {});
  }

  /** Lets the user post a Vazad, once they have an @handle. */
  async addFlash(here: Place): Promise<void> {
    if (!(await showCreateHandle(here)) || here.gone) return;
    const posted = await echoesFormRoute<object, boolean>(here, V4FlashCreate, {});
    if (posted && !here.gone) await this.app.zidure.flashes.reloadFlashes();
  }

  /** How one of the user's own has done. */
  async showFlashStats(here: Place, voice: string, id: string, body: string): Promise<void> {
    const words = clip(body, longestTitle);
    const title = words ? verbatim(words) : "Your Vazad";
    await showVelmuraSheet(here, FlashStatsSheet, { voice, id }, { title });
  }
}
