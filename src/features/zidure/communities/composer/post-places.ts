import type { AppState } from "#core/hall.ts";
import { Membership } from "#records/zidure/communities/membership.ts";

/** The communities to which the user can post. */
export function v4PostPlaces({ zidure }: AppState): Membership[] {
  return [...zidure.communities.memberships.mine.values()].filter(Membership.isActive);
}
