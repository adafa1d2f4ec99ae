import type { AppState } from "#core/hall.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { CommunityInfo as Community } from "#records/zidure/communities/community-info.ts";
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { v4JoinAllowed } from "./join-allowed.ts";

/** What somebody reads who has asked to join. Nothing when it turned out that they are in. */
export function requestedText({ zidure }: AppState, community: string): string | undefined {
  const isIn = zidure.communities.memberships.readsAsMember(community);
  return isIn ? undefined : "Requested — the Conductor will look at it.";
}

/** Asks to join a community from a row or a post. There is none for its members. */
export function V4JoinPill({ info }: { info: CommunityInfo }) {
  const here = usePlace();
  const state = useApp(({ zidure }) => zidure.communities.memberships.mine.get(info.id)?.state);
  const join = useAction(async () => {
    if (Community.isPaid(info)) return here.app.zidure.ways.openCommunity(here, info.id);
    if (!(await v4JoinAllowed(here, info))) return;
    const refusal = await here.app.zidure.communities.joining.join(info);
    tellOutcome(here, refusal, requestedText(here.app, info.id));
  });
  if (state === "active") return null;
  const isRequested = state === "requested" || state === "paid";
  return (
    <V4CapsuleButton
      label={isRequested ? "Requested" : "Join"}
      onPressed={isRequested ? undefined : join.run}
      busy={join.busy}
      testId={`v4-join-${info.id}`}
    />
  );
}
