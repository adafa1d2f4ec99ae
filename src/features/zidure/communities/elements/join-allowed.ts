import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Tells the user when a community has no room for another member. Whoever has a place there already gets it back. */
export async function v4JoinAllowed(here: Place, info: CommunityInfo): Promise<boolean> {
  const { memberCap = -1, members } = info;
  if (memberCap < 0 || members < memberCap) return true;
  const { error = "This community is full for now.", isIn } =
    await here.app.zidure.communities.joining.comeBack(info);
  if (!isIn && !here.gone) showVelmuraSnack(here, error, { kind: "error" });
  return false;
}
