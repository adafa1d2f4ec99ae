import { useEffect, useEffectEvent } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { tellOutcome } from "#ui/over/snacks.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";

const look = { title: "Show my followers and following", testId: "echoes-set-lists" };

/** Whether others may see whom the user follows. Only the service knows, so it is asked before there is a switch. */
export function FollowListsRow({ handle }: { handle: string }) {
  const here = usePlace();
  const { followLists, profile } = here.app.zidure;
  const isPublic = useApp(({ zidure }) => zidure.followLists.followListsPublic);
  const load = useAction(async () => {
    const voice = await profile.loadMyVoice();
    if (voice) await followLists.followCounts(voice.id);
  });
  const begin = useEffectEvent(() => void load.run());
  useEffect(() => begin(), []);
  const turn = useAction(async (shown: boolean) =>
    tellOutcome(here, await followLists.setFollowListsPublic(shown)),
  );

  if (isPublic === undefined)
    return (
      <PanelRow
        {...look}
        icon="people"
        subtitle={load.busy ? undefined : "Could not reach the relay — try again."}
        trailing={load.busy && <ProgressRing size={18} label="Loading…" />}
        onTap={load.busy ? undefined : () => void load.run()}
      />
    );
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
