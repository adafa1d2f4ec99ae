/*
 * Opens the two list pages, each as a route whose promise is handed back to the caller. The pages
 * are loaded by dynamic import, so whoever only needs to open them doesn't load their code along
 * with this.
 */
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../../front/routes.tsx";

/**
 * The second argument has to match the name that the module exports.
 */
const V4JoinedCommunities = lazyView(() => import("./joined-communities.tsx"), "V4JoinedCommunities");
const V4CommunitiesList = lazyView(() => import("./communities-list.tsx"), "V4CommunitiesList");

/** Opens the list of the user's communities. */
export function openV4JoinedCommunities(here: Place): Promise<void> {
  return echoesRoute(here, V4JoinedCommunities, {});
}

export function openCommunitiesList(
  here: Place,
  title: Words,
  communities: readonly CommunityInfo[],
): Promise<void> {
  return echoesRoute(here, V4CommunitiesList, { title, communities });
}
