/*
 * Shows whether the user's follow lists are public and lets them change it. The value comes from
 * the application's state, a tap hands the wished value to `setFollowListsPublic`, and
 * `tellOutcome` receives what that gives back.
 */
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";
import { type Asking, UnansweredRow } from "./unanswered-row.tsx";

const look = { title: "Show my followers and following", testId: "echoes-set-lists" };

/** Whether others may see who follows the user, and whom they follow. */
export function FollowListsRow({ asking, handle }: { asking: Asking; handle: string }) {
  const here = usePlace();
  const { followLists } = here.app.zidure;
  const isPublic = useApp(({ zidure }) => zidure.followLists.followListsPublic);
  const turn = useAction(async (shown: boolean) =>
    tellOutcome(here, await followLists.setFollowListsPublic(shown)),
  );
  // Only `undefined` means unanswered: `false` is a real answer, so a plain falsy check would hide
  // the switch from those who closed their lists. The hooks stay above this return, since React
  // needs them called in the same order on every render.
  if (isPublic === undefined) return <UnansweredRow {...look} icon="people" asking={asking} />;
  return (
    <VelmuraSwitchTile
      {...look}
      secondary={<IconOrb name="people" size={42} />}
      contentPadding={0}
      subtitle={
        isPublic
          ? ["Anyone can see who follows @{0} and whom it follows. The counts show either way.", handle]
          : "Only the counts show. You are not named in other people's lists either."
      }
      value={isPublic}
      onChanged={turn.run}
    />
  );
}
