import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { placeTitle } from "../places/place-kinds.ts";
import { AddPlaceScreen } from "./add-place-screen.tsx";
import styles from "./backup.module.css";
import { backupWhen } from "./labels.ts";

interface RestoredCardProps {
  /** How many messages weren't here. */
  added: number;
  button: string;
  onTap: () => void;
  /** There are backups of other devices, too. */
  onAnother: (() => void) | undefined;
}

/** What has come back, and where it is backed up from now on. */
export function RestoredCard({ added, button, onTap, onAnother }: RestoredCardProps) {
  const { app } = usePlace();
  const { restoredAsOf } = app.backups.restore;
  return (
    <GlassCard inset={20} radius={12} testId="restore-done">
      <div className={styles.done}>
        <IconOrb name="checkCircle" size={56} />
        <Text as="p" role="status" className={styles.last}>
          {added > 0
            ? `Restored ✓ ${added} messages are back.`
            : "Restored ✓ Nothing in it was missing here."}
        </Text>
        {restoredAsOf !== undefined && (
          <Text as="p" role="alert" data-testid="restore-gap">
            {`Only up to ${backupWhen(restoredAsOf, app)}: a part of this backup is missing, damaged or out of reach, and what changed later did not come back. If its files are still on their way to that place, restore it again later.`}
          </Text>
        )}
        <Text as="p" className={styles.muted}>
          Your :Handles, chats, media, circles and settings that travel are back. Conversations carry on as
          soon as each person writes again.
        </Text>
        <NextBackups />
        {onAnother && (
          <VelmuraButton
            kind="secondary"
            icon="restore"
            label="Restore another backup"
            onPressed={onAnother}
            testId="restore-another"
          />
        )}
        <VelmuraButton label={button} onPressed={onTap} testId="restore-continue" />
      </div>
    </GlassCard>
  );
}

/** Whoever came back has to go on having backups. */
function NextBackups() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const { isOrgs, isWeekly, to } = useApp(({ backups: { orgRule, places, schedule } }) => ({
    isOrgs: orgRule.note !== undefined,
    isWeekly: schedule.backupPlan.freq === "weekly",
    to: places.placesOn.map(placeTitle).join(", "),
  }));
  if (to)
    return (
      isWeekly && (
        <Text as="p" slots={[to]}>
          {`This ${word} is backed up every week to {0}.`}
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
