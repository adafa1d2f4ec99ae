/*
 * Shows the outcome of a restore: how many messages were added, a warning if the backup came back
 * only in part, and where the next backups go. It changes nothing itself; both buttons call back
 * into the screen that shows it.
 */
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./backup.module.css";
import { backupWhen } from "./labels.ts";
import { NextBackups } from "./next-backups.tsx";

/**
 * The caller decides on the wording and on what each button does, so one card serves both the
 * first start and the settings.
 */
interface RestoredCardProps {
  /** How many messages weren't here. */
  added: number;
  button: string;
  /**
   * Called for the main button, which closes the restore screen with true.
   */
  onTap: () => void;
  /** There are backups of other devices, too. */
  onAnother: (() => void) | undefined;
}

/** What has come back, and where it is backed up from now on. */
export function RestoredCard({ added, button, onTap, onAnother }: RestoredCardProps) {
  const { app } = usePlace();
  // Defined only when the restore reached no further than that time. The count can't tell this, as
  // a partial restore may have added many messages too, so the warning is shown whatever `added`
  // is.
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
