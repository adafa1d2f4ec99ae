import { Family } from "#core/family.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "./routes.tsx";

const CommunityPage = lazyView(() => import("../communities/page/community-page.tsx"), "CommunityPage");
const CommunityThread = lazyView(
  () => import("../communities/thread/community-thread.tsx"),
  "CommunityThread",
);

/** Opens the pages to which posts lead that stand on these pages themselves: their cards couldn't import them. */
export class Ways extends Family {
  /** For members and for others. */
  openCommunity(here: Place, community: string): Promise<void> {
    return echoesAwareRoute(here, CommunityPage, { community });
  }

  /** A post of a community with its replies. */
  openCommunityThread(here: Place, community: string, post: string): Promise<void> {
    return echoesAwareRoute(here, CommunityThread, { community, post });
  }
}
