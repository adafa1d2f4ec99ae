import { Family } from "#core/family.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "./routes.tsx";

const CommunityPage = lazyView(() => import("../communities/page/community-page.tsx"), "CommunityPage");
const CommunityThread = lazyView(
  () => import("../communities/thread/community-thread.tsx"),
  "CommunityThread",
);

/** What is known of a community before its page is opened. */
export interface KnownCommunity {
  readonly info?: CommunityInfo | undefined;
  /** The code or link by which it was found. */
  readonly invite?: string;
  /** To be opened as well, once it is there. */
  readonly post?: string | undefined;
}

/** Opens the pages to which posts lead that stand on these pages themselves: their cards couldn't import them. */
export class Ways extends Family {
  /** For members and for others. */
  openCommunity(here: Place, community: string, known: KnownCommunity = {}): Promise<void> {
    return echoesAwareRoute(here, CommunityPage, { community, ...known });
  }

  /** A post of a community with its replies. */
  openCommunityThread(here: Place, community: string, post: string): Promise<void> {
    return echoesAwareRoute(here, CommunityThread, { community, post });
  }
}
