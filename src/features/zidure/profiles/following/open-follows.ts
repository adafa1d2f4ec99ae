/*
 * Opens the page of follow lists, whose code is loaded lazily. That page takes nothing but a type
 * from here, so the two don't import each other at run time.
 */
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../../front/routes.tsx";

const V4Follows = lazyView(() => import("./follows-page.tsx"), "V4Follows");

export interface V4FollowsProps {
  voice: Pick<PublicEcho, "id" | "handle">;
  mine: boolean;
  /** 0 for its followers, 1 for those whom it follows. */
  tab: 0 | 1;
}

export function openV4Follows(here: Place, follows: V4FollowsProps): Promise<void> {
  return echoesAwareRoute(here, V4Follows, follows);
}
