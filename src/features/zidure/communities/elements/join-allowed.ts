import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Tells the user when a community has no room for another member. */
export function v4JoinAllowed(here: Place, { memberCap = -1, members }: CommunityInfo): boolean {
  if (memberCap < 0 || members < memberCap) return true;
  showVelmuraSnack(here, "This community is full for now.", { kind: "error" });
  return false;
}
