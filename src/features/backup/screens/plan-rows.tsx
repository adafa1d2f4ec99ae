/*
 * Draws the settings rows for automatic backups: how often they run, on which day and time, with
 * or without media, how many to keep, and whether to wait for Wi-Fi. The plan is read through
 * `useApp`, and each row hands back just the field it edits, which is merged into the stored plan
 * and saved through `attempt`. With the frequency at "off", the first row is the sole one drawn.
 * The other fields are left in the plan, so turning backups on again brings the earlier choices
 * back.
 */
import { backupCloudName } from "#build";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { clockTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import type { BackupPlan } from "../schedule/backup-plan.ts";
import { askDayAndTime } from "./day-time-dialog.tsx";
import { weekdayNames } from "./labels.ts";

const frequencies = [
  { value: "off", label: "Off" },
  { value: "weekly", label: "Weekly" },
] as const;

/**
 * The values are the booleans of the plan's `media` field, so the chosen value goes into the plan
 * unchanged.
 */
const contents = [
  { value: false, label: "Messages only" },
  { value: true, label: "Messages & media" },
] as const;

/**
 * The value is the number stored as `keep`: 1 reads "The newest backup", 3 reads "The newest 3
 * backups".
 */
const counts = [1, 2, 3, 5].map((value) => ({
  value,
  label: value === 1 ? "The newest backup" : `The newest ${value} backups`,
}));

/** When backups run by themselves, and what they keep. */
export function PlanRows() {
  const here = usePlace();
  const lang = useLang();
  const { schedule } = here.app.backups;
  const plan = useApp(({ backups }) => backups.schedule.backupPlan);
  const hasCloud = useApp(({ backups }) => backups.places.backupPlaces.some(({ kind }) => kind === "cloud"));
  // An organisation's places aren't the user's to add.
  const lacksPlace = useApp(
    ({ backups: { orgRule, places } }) => places.placesOn.length === 0 && orgRule.note === undefined,
  );
  const { freq, hour, keep, media, minute, weekday, wifiOnly } = plan;
  // Merges into the plan as it stands at the moment of the change, not the one last rendered, so a
  // field changed in between isn't put back. With `{ keep: 3 }`, just `keep` differs in what is
  // saved.
  const change = (changes: Partial<BackupPlan>) =>
    attempt(here, () => schedule.setBackupPlan({ ...schedule.backupPlan, ...changes }));

  // A dialog closed without an answer saves nothing. Otherwise day, hour and minute go in as one
  // change, so the schedule never holds a new day with an old time.
  async function pickDayTime(): Promise<void> {
    const picked = await askDayAndTime(here, { hour, minute, weekday });
    if (picked) await change(picked);
  }

  // Weekdays count from 1 in the plan but from 0 in the list: weekday 3 reads index 2. A number
  // outside the list gives an empty name instead of a crash.
  const day = weekdayNames[weekday - 1] ?? "";
  const weekly: Words = lacksPlace ? ["Every {0}, once you add a place", [day]] : ["Every {0}", [day]];
  // The 1 January 2000 used below only carries the hour and minute to `clockTime`.
  return (
    <>
      <SettingsRadioGroup
        icon="repeat"
        title="Back up automatically"
        subtitle={freq === "off" ? "Off · only when you tap Back up now" : weekly}
        choices={frequencies}
        value={freq}
        onChanged={(value) => change({ freq: value })}
        testId="backup-frequency"
      />
      {freq !== "off" && (
        <>
          <PanelRow
            icon="schedule"
            title="Day & time"
            subtitle={[
              "{0} at {1}. Within the hour after this time, on a connection and a battery that is not low. While Velmura isn’t running it waits, and catches up when you open it.",
              lang.tx(day),
              clockTime(new Date(2000, 0, 1, hour, minute).getTime(), lang),
            ]}
            onTap={pickDayTime}
            testId="backup-day-time"
          />
          <SettingsRadioGroup
            icon="permMedia"
            title="What is backed up"
            subtitle={
              media
                ? "Messages and media: every chat, with its photos, videos, voice notes and files."
                : "Messages only: every chat, without its media. Smaller and faster."
            }
            choices={contents}
            value={media}
            onChanged={(value) => change({ media: value })}
            testId="backup-media"
          />
          <SettingsDropdownRow
            icon="layers"
            title="Keep in each place"
            subtitle={`The oldest is deleted once a new backup has arrived safely, or before that where there is no room for both.${hasCloud ? ` ${backupCloudName} keeps only the newest.` : ""} What you delete here goes from your backups too, in time. “Save a backup file” keeps it.`}
            choices={counts}
            value={keep}
            onChanged={(value) => change({ keep: value })}
            testId="backup-keep"
          />
          <VelmuraSwitchTile
            secondary={<IconOrb name="wifi" size={42} />}
            contentPadding={0}
            title="Only on Wi-Fi"
            subtitle="A scheduled backup waits for Wi-Fi; Back up now always runs."
            value={wifiOnly}
            onChanged={(on) => change({ wifiOnly: on })}
            testId="backup-wifi"
          />
        </>
      )}
    </>
  );
}
