/*
 * Shows one backup place: its switch, the backups found there, and the buttons that help when it
 * fails. `PlaceScreen` looks the place up by id and hands it to `Place`, which lists the backups
 * when it opens and again after a change. Trouble comes from two sources, the code of the last
 * backup kept in the app's state and the error of the latest look or folder check, and both decide
 * which buttons appear. Changes go through the app's places and restore objects, and the page
 * follows their state.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { BackupDestError, type RemoteBackup } from "../places/destination.ts";
import { destinationFor } from "../places/destination-for.ts";
import { orgPlaceId } from "../places/org-backup-rule.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeDetail, placeIcon, placeTitle, showsBackups } from "../places/place-kinds.ts";
import type { KeptBackup } from "../restore/backup-restore.ts";
import styles from "./backup.module.css";
import { backupWhen, bytesLabel, lastTryFailed, openOnlyHere } from "./labels.ts";
import { type PlaceSetupProps, PlaceSetupScreen } from "./place-setup-screen.tsx";

/**
 * Both belong to the same button, which opens the same form; they differ in what the user is told
 * to put right.
 */
const signInAgain = { icon: "key", label: "Sign in again" } as const;
const changeAddress = { icon: "edit", label: "Edit" } as const;

/** One place: whether backups go there, and which of them it keeps. */
export function PlaceScreen({ placeId, close }: { placeId: string } & PageProps) {
  // Looked up by id from the current state, so the page gets the place's new settings after a
  // change. Once the place is removed nothing is found, and an empty frame stands in.
  const place = useApp(({ backups }) => backups.places.backupPlaces.find(({ id }) => id === placeId));
  if (!place) return <SettingsFrame title="Backup place">{null}</SettingsFrame>;
  return <Place place={place} close={close} />;
}

function Place({ place, close }: { place: BackupPlace } & PageProps) {
  const here = usePlace();
  const { places, restore } = here.app.backups;
  const title = placeTitle(place);
  const canSeal = useApp(({ backups }) => backups.keys.canSeal);
  // Only the words find what lies in Velmura's own cloud.
  const canList = showsBackups(place.kind) && (canSeal || place.kind !== "cloud");
  // While this is true, no row gets a delete button, whoever its backup belongs to.
  const isKept = useApp(({ backups }) => backups.restore.isKeptFor(place));
  // The code of the last backup outlives this page, whereas `error` starts empty each time the
  // page opens.
  const lastCode = useApp(({ backups }) => backups.places.placeStatus.get(place.id)?.code);
  const [backups, setBackups] = useState<readonly KeptBackup[]>();
  const [error, setError] = useState<{ text: string; code?: string }>();
  const isFull = lastCode === "space";
  // Either source is enough. If the last backup failed with "auth" but looking works, the button
  // for signing in is still offered.
  const failedWith = (code: string) => error?.code === code || lastCode === code;
  // Only the presence of a path counts, not the kind of place.
  const isFolder = place.s.path !== undefined;

  // Lists what the place keeps. The old error goes first, but the old list stays until a new one
  // arrives, so after a failed look the error stands above the backups found earlier.
  const look = useAction(async () => {
    if (!canList) return;
    setError(undefined);
    try {
      setBackups(await restore.backupsIn(await places.destinationOf(place)));
    } catch (failure) {
      // A failure that isn't a `BackupDestError` is told by its name alone. It has no code, so by
      // itself it brings up no button for repair.
      const name = failure instanceof Error ? failure.name : "unknown";
      const isTold = failure instanceof BackupDestError;
      setError(
        isTold ? { text: failure.message, code: failure.code } : { text: `Could not look there (${name}).` },
      );
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the page opens, and once another folder is chosen
  useEffect(() => void look.run(), [place.s.path]);

  // Lets the user point the place at a folder again. The pass for the folder is laid over the old
  // settings, and the result is checked before `renew` stores it, so a folder that fails leaves
  // the place as it was. Choosing nothing changes nothing.
  const chooseAgain = useAction(async () => {
    const { media, program } = here.app;
    const folder = await media.saving.chooseFolder();
    if (!folder) return;
    const s = { ...place.s, ...(await program.platform.backupFolders.passFor(folder)) };
    const moved = { ...place, s };
    const given = await places.needsOf(moved);
    const problem = await places.checkBackupPlace(() => destinationFor(moved, given));
    // The code "config" keeps the "Choose a folder" button in view, so that the user can try
    // another one.
    if (problem !== undefined) return setError({ text: problem, code: "config" });
    await places.renew(place, s);
  });

  /** The server has got another password or address since. The form knows the rest. */
  const edit = useAction(async () => {
    // With `toRestore` false, the form doesn't ask for the leniency that is meant for looking at a
    // full server.
    const { kind, s: preset } = place;
    const known = { kind, preset, toRestore: false };
    const edited = await openSettingsPage<PlaceSetupProps, BackupPlace>(here, PlaceSetupScreen, known);
    // Nothing comes back when the form is closed without saving, and then the old place has to
    // stay.
    if (!edited) return;
    // The same id means that this very place was saved again, so it must not be removed below. A
    // look shows whether it answers now.
    if (edited.id === place.id) return look.run();
    // At another address it is another place, and this one would go on failing.
    await places.removeBackupPlace(place.id);
    close();
  });
  // A place that is switched off gets no such button, even if its last backup failed.
  const mayTryAgain = useApp(({ backups }) => place.on && backups.places.isFailing(place.id));
  /** For whoever has just made room, or plugged in their drive. */
  const backUp = useAction(async () => {
    await here.app.backups.run.backupNow();
    // Looks only after the backup has ended, so that one that has just arrived is in the list.
    await look.run();
  });
  // A folder is mended with its own button instead, and Velmura's cloud and the organisation's
  // place are not edited here.
  const mayEdit = canSeal && !isFolder && place.kind !== "cloud" && place.id !== orgPlaceId;

  const remove = useAction(async () => {
    const sure = await velmuraConfirm(here, {
      icon: "delete",
      title: ["Remove {0}?", [title]],
      body: "Backups stop going there. The backups already there stay where they are.",
      confirmLabel: "Remove",
      danger: true,
    });
    if (!sure) return;
    // Removes the place from the app only. As the dialog says, the backups already there are left
    // alone.
    await places.removeBackupPlace(place.id);
    close();
  });

  // Asks, deletes one backup and lists the place afresh. The list is never shortened by hand: what
  // it shows is what the place reports.
  const deleteOne = useAction(async (backup: RemoteBackup) => {
    const when = backupWhen(backup.created, here.app);
    const sure = await velmuraConfirm(here, {
      icon: "delete",
      title: "Delete this backup?",
      body: [`The backup of ${when} is deleted from {0}. This cannot be undone.`, [title]],
      confirmLabel: "Delete",
      danger: true,
    });
    if (!sure) return;
    try {
      await restore.deleteBackupIn(place, backup);
    } catch (failure) {
      // Only failures that the destination can put into words are told here. Anything else is
      // passed on, and the look below is then skipped.
      if (!(failure instanceof BackupDestError)) throw failure;
      // A snack rather than `setError`, because the look that follows clears `error` as it begins.
      // Nothing is shown once the page is gone.
      if (!here.gone) showVelmuraSnack(here, failure.message, { kind: "error" });
    }
    await look.run();
  });

  // `backups` is undefined until the first look succeeds, so "None yet." needs an empty list, no
  // error and no look under way. The advice to delete something appears only if a backup of this
  // account is there, as no other can be deleted.
  return (
    <SettingsFrame title={title}>
      <ListPanel>
        <PanelRow icon={placeIcon(place.kind)} title={title} subtitle={placeDetail(place)} />
        {canSeal && <BackUpHere place={place} />}
      </ListPanel>
      {canList && <SettingsLabel as="h2" text="BACKUPS KEPT HERE" />}
      {look.busy && (
        <div className={styles.looking}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
      {error && (
        <Text as="p" role="alert" className={styles.problem}>
          {error.text}
        </Text>
      )}
      {!look.busy && !error && backups?.length === 0 && (
        <Text as="p" className={styles.muted}>
          None yet.
        </Text>
      )}
      {backups && backups.length > 0 && (
        <ListPanel>
          {backups.map((backup) => (
            <BackupRow
              key={backup.name}
              backup={backup}
              onDelete={isKept ? undefined : () => deleteOne.run(backup)}
            />
          ))}
        </ListPanel>
      )}
      {isFull && backups?.some(({ isOfAccount }) => isOfAccount) && (
        <Text as="p" className={styles.muted}>
          {`There is no room for a new backup beside these. Delete one whose chats are all on this ${here.app.program.platform.device.word}, and back up again.`}
        </Text>
      )}
      <VelmuraButtonBar>
        {isFolder && failedWith("config") && (
          <VelmuraButton
            icon="folder"
            label="Choose a folder"
            busy={chooseAgain.busy}
            onPressed={chooseAgain.run}
          />
        )}
        {mayEdit && ["auth", "config", "network"].some(failedWith) && (
          <VelmuraButton
            {...(failedWith("auth") ? signInAgain : changeAddress)}
            busy={edit.busy}
            onPressed={edit.run}
          />
        )}
        {mayTryAgain && (
          <VelmuraButton
            kind="secondary"
            icon="backup"
            label="Back up now"
            busy={backUp.busy}
            onPressed={backUp.run}
          />
        )}
        <VelmuraButton
          kind="danger"
          icon="delete"
          label="Remove this place"
          busy={remove.busy}
          onPressed={remove.run}
          testId="place-remove"
        />
        {canList && (
          <VelmuraButton
            kind="secondary"
            icon="refresh"
            label="Look again"
            onPressed={look.busy ? undefined : look.run}
          />
        )}
      </VelmuraButtonBar>
    </SettingsFrame>
  );
}

function BackUpHere({ place }: { place: BackupPlace }) {
  const here = usePlace();
  // The first case that fits wins: a failure, then no success so far, then backups that only this
  // device can open, and last the time of the latest one. A place that worked yesterday but fails
  // now therefore shows the failed try, not the older success.
  const status = useApp((app): Words => {
    const { backups } = app;
    // A place that was never tried may have no status; the empty object makes that read as no
    // success yet.
    const { lastOk } = backups.places.placeStatus.get(place.id) ?? {};
    if (backups.places.isFailing(place.id)) return lastTryFailed(app, place.id);
    if (lastOk === undefined) return "No backup here yet";
    return backups.keys.openOnlyHere ? openOnlyHere(app) : `Last backup ${backupWhen(lastOk, app)}`;
  });
  const failing = useApp(({ backups }) => backups.places.needsCare(place.id));
  const turn = useAction((on: boolean) => here.app.backups.places.setBackupPlaceOn(place.id, on));
  return (
    <VelmuraSwitchTile
      secondary={<IconOrb name="backup" size={42} />}
      contentPadding={0}
      title="Back up here"
      subtitle={status}
      danger={failing}
      value={place.on}
      onChanged={turn.run}
    />
  );
}

interface BackupRowProps {
  backup: KeptBackup;
  /**
   * Undefined where the place's backups must be kept, and then the row has no delete button.
   */
  onDelete: (() => void) | undefined;
}

/** Shows a backup. Nobody can delete what may be somebody else's only one. */
function BackupRow({ backup, onDelete }: BackupRowProps) {
  const when = useApp((app) => backupWhen(backup.created, app));
  // Deleting takes a clear yes to `isOfAccount`, while the note below takes a clear `false`. A
  // backup of which neither is known gets no button and no note.
  const mayDelete = onDelete && backup.isOfAccount;
  return (
    <PanelRow
      icon="archive"
      title={when}
      subtitle={bytesLabel(backup.size) || undefined}
      note={backup.isOfAccount === false ? "Another account’s" : undefined}
      control={mayDelete && <IconButton icon="delete" label="Delete" onClick={onDelete} />}
    />
  );
}
