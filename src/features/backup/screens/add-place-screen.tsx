/*
 * Lists the kinds of place a backup can go to, and carries the choice through to a finished place.
 * A tap on a row starts the set-up page with a kind and, where something is already known, with
 * preset settings such as a region or a folder path. What that page gives is handed straight to
 * `close`, so whoever opened the list gets the new place, or nothing. The synced folders come from
 * the platform by a read of their own, while the other rows don't wait for it.
 */
import type { PageProps } from "#core/pages.ts";
import type { SyncedFolder } from "#platform/platform.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { useRead } from "#ui/use-read.ts";
import { cloudOffer, cloudTitle } from "../places/cloud-kind.ts";
import type { BackupPlace, PlaceSettings } from "../places/place.ts";
import type { KindOffer } from "../places/place-kind.ts";
import { offeredKinds, placeIcon } from "../places/place-kinds.ts";
import { type PlaceSetupProps, PlaceSetupScreen } from "./place-setup-screen.tsx";

/**
 * The keys do more than find a title: with `_folder` behind it, a key becomes the kind of the
 * place, its icon and its test id. `gdrive`, for instance, leads to the kind `gdrive_folder`. A
 * new key therefore needs a place kind of that name. The title also goes into the preset as the
 * label of the place.
 */
const apps = { icloud: "iCloud Drive", gdrive: "Google Drive", onedrive: "OneDrive", dropbox: "Dropbox" };

interface AddPlaceProps {
  /** For the backups that lie there. */
  toRestore?: boolean;
}

/** What kinds of places there are. It gives the one that was added. */
export function AddPlaceScreen({ toRestore = false, close }: AddPlaceProps & PageProps<BackupPlace>) {
  const here = usePlace();
  const { backups, program } = here.app;
  const { device } = program.platform;
  const synced = useSyncedFolders();
  // One cloud place is enough to take the offer away, whatever its region.
  const hasCloud = useApp(({ backups }) => backups.places.backupPlaces.some(({ kind }) => kind === "cloud"));
  const region = useApp(({ backups }) => backups.cloud.defaultCloudRegion);

  /** Opens the set-up of a place. Whoever comes back from there, with or without a place, comes back to where this list was opened. */
  async function setUp(kind: string, preset: PlaceSettings = {}): Promise<void> {
    // `close` runs only once the set-up has ended, and passes on an undefined result as it is.
    close(
      await openSettingsPage<PlaceSetupProps, BackupPlace>(here, PlaceSetupScreen, {
        kind,
        preset,
        toRestore,
      }),
    );
  }

  const section = (name: KindOffer["section"], label: string) => {
    const kinds = offeredKinds(name);
    // Without this, a section with no kinds on offer would leave a heading above an empty panel.
    if (kinds.length === 0) return null;
    return (
      <>
        <SettingsLabel as="h2" text={label} />
        <ListPanel>
          {kinds.map(({ kind, offer }) => (
            <PanelRow
              key={kind}
              icon={placeIcon(kind)}
              title={offer.title}
              subtitle={offer.subtitle}
              onTap={() => setUp(kind)}
              testId={`add-${kind}`}
            />
          ))}
        </ListPanel>
      </>
    );
  };

  return (
    <SettingsFrame title="Add a place">
      {!hasCloud && (
        <>
          <SettingsLabel as="h2" text="VELMURA" />
          <ListPanel>
            <PanelRow
              icon={placeIcon("cloud")}
              title={cloudTitle({ region })}
              subtitle={cloudOffer(backups.cloud.isHere, device.word)}
              onTap={() => setUp("cloud", { region })}
              testId="add-cloud"
            />
          </ListPanel>
        </>
      )}
      <SettingsLabel as="h2" text="YOUR CLOUD" />
      <ListPanel>
        {synced.map(({ app, path, pass = "" }) => (
          <PanelRow
            key={path}
            icon={placeIcon(`${app}_folder`)}
            title={apps[app]}
            subtitle={["The folder its own app keeps in step with the cloud: {0}", path]}
            onTap={() => setUp(`${app}_folder`, { label: apps[app], path, pass })}
            testId={`add-${app}_folder`}
          />
        ))}
        <PanelRow
          icon="folder"
          title={`A folder on this ${device.word}`}
          subtitle="A folder you choose: a memory card, a USB drive, any synced folder"
          onTap={() => setUp("folder")}
          testId="add-folder"
        />
      </ListPanel>
      {section("server", "YOUR OWN SERVER")}
      {section("mail", "EMAIL")}
    </SettingsFrame>
  );
}

function useSyncedFolders(): readonly SyncedFolder[] {
  const { backupFolders } = useAppState().program.platform;
  // Until the read has a value the list is empty, so the screen opens with its fixed rows and
  // those of the synced folders join them later.
  return useRead(() => backupFolders.synced(), [backupFolders]).value ?? [];
}
