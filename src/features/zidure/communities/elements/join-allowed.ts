import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { JoinOptions } from "../joining/joining.ts";

/**
 * Tells the user when a community has no room for another member, and asks them where its staff would learn who they are. Whoever
 * has a place there already gets it back.
 */
export async function v4JoinAllowed(
  here: Place,
  info: CommunityInfo,
  options: JoinOptions = {},
): Promise<boolean> {
  const { joining, memberships } = here.app.zidure.communities;
  const { memberCap = -1, members } = info;
  // Whoever only renews still has their place.
  if (memberCap >= 0 && members >= memberCap && !memberships.mine.get(info.id)?.lapsed) {
    const { error = "This community is full for now.", isIn } = await joining.comeBack(info);
    if (!isIn && !here.gone) showVelmuraSnack(here, error, { kind: "error" });
    return false;
  }
  if (!joining.givesName(info, options)) return true;
  return velmuraConfirm(here, {
    icon: "howToReg",
    title: ["Join {0}?", CommunityInfo.display(info)],
    body: "Your name and @handle go to its Conductors only.",
    confirmLabel: "Join",
  });
}
