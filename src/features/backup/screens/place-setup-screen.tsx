import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { SettingsFrame } from "#features/settings/frame/settings-screen.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { BackupPlace, PlaceSettings } from "../places/place.ts";
import { destinationFor, placeIcon, placeSetup } from "../places/place-kinds.ts";
import styles from "./backup.module.css";

interface PlaceSetupProps {
  kind: string;
  /** What is known of it already. */
  preset: PlaceSettings;
}

/** Adds a place once it has shown that backups can be written there. */
export function PlaceSetupScreen({ kind, preset, close }: PlaceSetupProps & PageProps<BackupPlace>) {
  const here = usePlace();
  const { backups, media, program } = here.app;
  const { platform } = program;
  const { choosesFolder, intro, title } = placeSetup(kind, preset, platform.device.word);
  const [settings, setSettings] = useState(preset);
  const [error, setError] = useState<string>();

  const pickFolder = useAction(async () => {
    const folder = await media.saving.chooseFolder();
    if (folder) setSettings({ ...settings, ...(await platform.backupFolders.passFor(folder)) });
  });

  const add = useAction(async () => {
    setError(undefined);
    if (choosesFolder && !settings.path) return setError("Choose a folder first.");
    const problem = await backups.places.checkBackupPlace(() =>
      destinationFor({ id: "probe", kind, on: true, s: settings }, { platform }),
    );
    if (problem !== undefined) return setError(problem);
    const place = await backups.places.addBackupPlace(kind, settings);
    const { backupPlan } = backups.schedule;
    if (backupPlan.freq === "off") await backups.schedule.setBackupPlan({ ...backupPlan, freq: "weekly" });
    if (!here.gone)
      showVelmuraSnack(here, ["{0} added ✓ · backups go there every week", title], { kind: "success" });
    close(place);
  });

  return (
    <SettingsFrame title={title}>
      <GlassCard inset={16} radius={12}>
        <div className={styles.status}>
          <IconOrb name={placeIcon(kind)} size={42} />
          <Text {...worded(intro)} as="p" />
        </div>
      </GlassCard>
      {choosesFolder && (
        <ListPanel>
          <PanelRow
            icon="folder"
            title={settings.path ? "Folder" : "Choose a folder"}
            subtitle={settings.path ? ["{0}", settings.path] : "Nothing chosen yet"}
            onTap={pickFolder.run}
            testId="place-pick-folder"
          />
        </ListPanel>
      )}
      {error !== undefined && (
        <Text as="p" role="alert" className={styles.problem} data-testid="place-setup-error">
          {error}
        </Text>
      )}
      <VelmuraButtonBar note="Velmura reaches it and checks it can write there before saving it.">
        <VelmuraButton
          label={add.busy ? "Checking…" : "Check and add"}
          icon="check"
          busy={add.busy}
          onPressed={add.run}
          testId="place-add"
        />
      </VelmuraButtonBar>
    </SettingsFrame>
  );
}
