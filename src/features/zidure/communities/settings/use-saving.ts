import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";

/** How the user's community presents itself now. Nothing when they don't belong to it. */
export function useOwnInfo(community: string): CommunityInfo | undefined {
  return useApp(({ zidure }) => zidure.communities.memberships.mine.get(community)?.info);
}

/**
 * Leaves the page once the change is saved. `save` gives what went wrong, if anything did, or false when it is not to be. While
 * it is busy, the page holds still: what was typed then would be lost with it.
 */
export function useSaving(save: () => Promise<string | undefined | false>) {
  const here = usePlace();
  return useAction(async () => {
    const refusal = await save();
    if (refusal === false) return;
    tellOutcome(here, refusal, "Saved");
    if (refusal === undefined && !here.gone) here.leave?.();
  });
}
