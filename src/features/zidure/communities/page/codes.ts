import { inviteCode } from "#crypto/identity/invite-code.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { communityLink } from "../joining/community-link.ts";

const shortest = 8;
const form = { icon: "key", hint: "XXXX-XXXX-XXXX", capitalization: "characters" } as const;

/** Adds the days of a code to the user's time in a community. */
export async function enterCommunityCode(here: Place, community: string): Promise<void> {
  const { payments } = here.app.zidure.communities;
  await velmuraPrompt(here, {
    ...form,
    title: "Enter a code",
    note: "A code from this community's Conductor adds its days to yours.",
    confirmLabel: "Add",
    async validate(typed) {
      const refusal = await payments.renewWithCode(community, inviteIn(typed));
      // Told also when the prompt was closed meanwhile: the code is used up.
      if (refusal === undefined) tellOutcome(here, undefined, "Code added");
      return refusal;
    },
  });
}

/** Opens the community to which a code belongs. */
export async function enterInviteToJoin(here: Place): Promise<void> {
  const { app } = here;
  let found: { info: CommunityInfo; invite: string } | undefined;
  await velmuraPrompt(here, {
    ...form,
    title: "Enter an invite code",
    note: "A community's Conductor gives out its codes.",
    confirmLabel: "Open",
    async validate(typed) {
      const invite = inviteCode.codeOf(inviteIn(typed));
      const { error, info } =
        invite.length < shortest ? {} : await app.zidure.communities.joining.byInvite(invite);
      found = info && { info, invite };
      return found ? undefined : (error ?? "That code is not valid, or has been used.");
    },
  });
  if (found && !here.gone) await app.zidure.ways.openCommunity(here, found.info.id, found);
}

/** The code, also from among the words that "Share" puts around it. */
function inviteIn(typed: string): string {
  return communityLink.inviteIn(typed) ?? typed;
}
