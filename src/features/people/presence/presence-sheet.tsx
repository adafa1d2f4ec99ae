/*
 * Shows a sheet with two switches for one person, one for being online and one for the time last
 * seen. Their state is read from the app through useApp, and a turn goes to the sharing rules.
 * Those store what is hidden while the switches say what is shown, so each handler negates the
 * value it gets.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "../contacts/block-sheet.module.css";
import { lastSeenSwitch, onlineSwitch, type PresenceSwitch } from "./presence-texts.ts";

/** Lets the user show one person that they are online, and when they last were, or hide that. */
export function showPresenceSheet(here: Place, accountId: string): Promise<unknown> {
  return showVelmuraSheet(here, PresenceSheet, { accountId }, { title: "Online & last seen" });
}

function PresenceSheet({ accountId }: { accountId: string }) {
  const { sharing } = usePlace().app.presence;
  // The two choices are separate bits, so turning one leaves the other as it was: with both hidden
  // the person has 3, and showing online again leaves 2, which still hides the last seen.
  const online = useApp((app) => onlineSwitch(app, accountId));
  const lastSeen = useApp((app) => lastSeenSwitch(app, accountId));
  return (
    <div className={styles.sheet}>
      <Text as="p" className={styles.note}>
        Only for this :Handle. Nothing tells them you changed it.
      </Text>
      <Switch
        {...online}
        title="Show when I’m online"
        icon={online.value ? "visibility" : "visibilityOff"}
        turn={(shown) => sharing.setPresenceHidden(accountId, !shown)}
      />
      <Switch
        {...lastSeen}
        title="Show my last seen"
        icon="schedule"
        turn={(shown) => sharing.setLastSeenHidden(accountId, !shown)}
      />
      <Text as="p" className={styles.note}>
        It works both ways: whatever you hide from them, you stop seeing of theirs.
      </Text>
    </div>
  );
}

interface SwitchProps extends PresenceSwitch {
  title: string;
  icon: IconName;
  /**
   * Gets the new position, true for shown. The promise has to be returned, since attempt is given
   * it to follow.
   */
  turn: (on: boolean) => Promise<void>;
}

/**
 * Takes enabled out of the tile's props, because a switch that can't be turned is expressed as one
 * without a handler.
 */
function Switch({ icon, enabled, turn, ...tile }: SwitchProps) {
  const here = usePlace();
  return (
    <VelmuraSwitchTile
      {...tile}
      secondary={<IconOrb name={icon} size={36} />}
      contentPadding="0 20px"
      onChanged={enabled ? (on) => attempt(here, () => turn(on)) : undefined}
    />
  );
}
