import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../../front/routes.tsx";

const CommunityTools = lazyView(() => import("./community-tools.tsx"), "CommunityTools");

/** Opens the page from which the staff runs a community. */
export function openConductorTools(here: Place, community: string): Promise<void> {
  return echoesAwareRoute(here, CommunityTools, { community });
}
