import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { placeTitle } from "../places/place-kinds.ts";
import { AddPlaceScreen } from "./add-place-screen.tsx";

/**
 * Says where the next backups go: places stay behind with the old computer, and whoever has a new one has to go on having backups. Nothing
 * is promised of a place before one has arrived: it may have no room.
 */
export function NextBackups() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const { arrive, isOrgs, isWeekly, to } = useApp(({ backups: { orgRule, places, schedule } }) => {
    const { placesOn, placeStatus } = places;
    const have = placesOn.filter(({ id }) => placeStatus.get(id)?.lastOk && !places.isFailing(id));
    return {
      arrive: have.length > 0,
      isOrgs: orgRule.note !== undefined,
      isWeekly: schedule.backupPlan.freq === "weekly",
      to: (have.length > 0 ? have : placesOn).map(placeTitle).join(", "),
    };
  });
  if (to)
    return (
      isWeekly && (
        <Text as="p" slots={[to]}>
          {arrive
            ? `This ${word} is backed up every week to {0}.`
            : `No new backup of this ${word} has reached {0} yet.`}
        </Text>
      )
    );
  return (
    !isOrgs && (
      <>
        <Text as="p">{`This ${word} has no backups of its own yet.`}</Text>
        <VelmuraButton
          kind="secondary"
          icon="backup"
          label={`Back up this ${word}`}
          onPressed={() => openSettingsPage(here, AddPlaceScreen, {})}
          testId="restore-back-up"
        />
      </>
    )
  );
}
