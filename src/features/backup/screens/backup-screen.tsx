/*
 * Shows how backups stand and leads to making, saving, sending and restoring them. Whether this
 * device can seal decides between two views: the full one, and one that offers ways back to
 * sealing above the places used so far. The texts are worked out from the app state on each
 * reading and not kept here. A backup made by hand runs in the status card, which afterwards reads
 * the state of the places to pick the one message that fits. A note from the organisation changes
 * what is listed, said and offered throughout the full view.
 */
import { backupCloudName } from "#build";
import type { AppState } from "#core/hall.ts";
import { showDeviceSync } from "#features/devices/sync/show-sync.ts";
import { showTransfer } from "#features/devices/transfer/show-transfer.ts";
import { openTypeWords } from "#features/security/words/open-type-words.ts";
import { isThisComputer } from "#net/address.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { orgPlaceId } from "../places/org-backup-rule.ts";
import { placeTitle } from "../places/place-kinds.ts";
import { AddPlaceScreen } from "./add-place-screen.tsx";
import styles from "./backup.module.css";
import { saveBackupFile, sendBackupFile } from "./backup-file.ts";
import { backupWhen, madeOnlyForHere, notBackedUp } from "./labels.ts";
import { PlaceRow } from "./place-row.tsx";
import { PlanRows } from "./plan-rows.tsx";
import { RestoreBackupScreen } from "./restore-backup-screen.tsx";

/** Back-up & Restore. */
export function BackupScreen() {
  // Each view is a component of its own because their hooks differ. A change of `canSeal` unmounts
  // one and mounts the other, so nothing a view holds in its hooks outlives the switch.
  return useApp(({ backups }) => backups.keys.canSeal) ? <BackupsHere /> : <FormerBackups />;
}

/** On a device that has given up the words. */
function FormerBackups() {
  const here = usePlace();
  const places = useApp(({ backups }) => backups.places.backupPlaces);
  const last = useApp((app) => `Last backup: ${backupWhen(app.backups.places.lastBackupOkAt, app)}`);
  // Two separate actions, so that only the button that was tapped shows itself busy.
  const sync = useAction(() => showDeviceSync(here));
  const type = useAction(() => openTypeWords(here));
  return (
    <SettingsFrame title="Back-up & Restore">
      <GlassCard inset={16} radius={12} testId="backup-status">
        <div className={styles.status}>
          <IconOrb name="shield" size={42} />
          <div>
            <Text as="p" className={styles.last}>
              {last}
            </Text>
            <Text as="p" className={styles.muted}>
              {notBackedUp}
            </Text>
          </div>
        </div>
        <div className={styles.now}>
          <VelmuraButton label="Type my 12 words" icon="key" busy={type.busy} onPressed={type.run} />
          <VelmuraButton label="Sync my devices" icon="sync" busy={sync.busy} onPressed={sync.run} />
        </div>
        <Text as="p" className={styles.note}>
          With your 12 words, this device makes backups again. Or sync it with the device that has them: your
          chats then are in the backups of that one. Those that were made here stay where they are.
        </Text>
      </GlassCard>
      {places.length > 0 && <SettingsLabel as="h2" text="WHERE BACKUPS WENT" />}
      {places.length > 0 && (
        <ListPanel>
          {places.map((place) => (
            <PlaceRow key={place.id} place={place} />
          ))}
        </ListPanel>
      )}
    </SettingsFrame>
  );
}

/** What was backed up, when it goes on, and where to. */
function BackupsHere() {
  const here = usePlace();
  const { word } = useAppState().program.platform.device;
  // The note decides what the list of places shows. With it, only the place with `orgPlaceId` gets
  // a row and "Add a place" is gone; without it, every place has a row. With two own places and
  // the organisation's, that makes one row or three. The hidden places are only left out of the
  // list; they stay in `backupPlaces`.
  const { orgNote, places } = useApp(({ backups }) => ({
    orgNote: backups.orgRule.note,
    places: backups.places.backupPlaces,
  }));
  // Both functions report success and failed saving in snacks themselves, so their rows need
  // nothing back from them.
  const save = useAction(() => saveBackupFile(here));
  const send = useAction(() => sendBackupFile(here));
  return (
    <SettingsFrame title="Back-up & Restore">
      <StatusCard />
      <SettingsLabel as="h2" text="SCHEDULE" />
      <ListPanel>
        <PlanRows />
      </ListPanel>
      <SettingsLabel as="h2" text="WHERE BACKUPS GO" />
      <ListPanel>
        {orgNote && (
          <Text as="p" className={styles.orgNote} data-testid="backup-org-note">
            {orgNote}
          </Text>
        )}
        {places.map((place) =>
          orgNote && place.id !== orgPlaceId ? null : <PlaceRow key={place.id} place={place} />,
        )}
        {!orgNote && (
          <PanelRow
            icon="add"
            title="Add a place"
            subtitle={`${backupCloudName}, a folder on this ${word}, your own server, or email`}
            onTap={() => openSettingsPage(here, AddPlaceScreen, {})}
            testId="backup-add-place"
          />
        )}
      </ListPanel>
      <SettingsLabel as="h2" text="RESTORE" />
      <ListPanel>
        <PanelRow
          icon="restore"
          title="Restore a backup"
          subtitle={`From ${backupCloudName}, any place above, a backup file, or your old ${word}. It is added to what is here; nothing here is deleted.`}
          onTap={() => openSettingsPage(here, RestoreBackupScreen, {})}
          testId="backup-restore"
        />
        <PanelRow
          icon="download"
          title="Save a backup file"
          subtitle="Seal a backup now and save it in a folder you choose"
          onTap={save.run}
          testId="backup-save-file"
        />
        <PanelRow
          icon="send"
          title="Send a backup file"
          subtitle="Seal a backup now and put it into Downloads, for your mail app or any other app"
          onTap={send.run}
          testId="backup-share-file"
        />
        <PanelRow
          icon="smartphone"
          title="Send my chats to my new device"
          subtitle="Everything, chats and media, straight to a device linked to this identity"
          onTap={() => showTransfer(here, { send: true })}
          testId="backup-switch-phone"
        />
      </ListPanel>
    </SettingsFrame>
  );
}

function StatusCard() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  // All of this is read from one state in one go, so the times, the progress and the stage on the
  // card belong together.
  const { isKeyHere, isRunning, lacksMessages, last, next, note, progress, stage } = useApp((app) => ({
    isKeyHere: hasKeyPartHere(app),
    isRunning: app.backups.run.backupRunning,
    last: `Last backup: ${backupWhen(app.backups.places.lastBackupOkAt, app)}`,
    next: nextLine(app),
    note: sealedNote(app.backups.orgRule.note !== undefined, word),
    progress: app.backups.run.backupProgress,
    lacksMessages: app.backups.archives.lacksMessages,
    stage: app.backups.run.backupStage,
  }));

  // Makes a backup and ends with a single message, or with none if the screen is gone. The order
  // of the checks matters: what kept the backup from being tried comes before what went wrong in
  // trying, because the later messages send the user to reasons on the rows of places, and an
  // untried place has no new reason to show.
  const backUp = useAction(async () => {
    const { backups, clock } = here.app;
    const { orgRule, places, restore, run } = backups;
    // A backup can outlast the screen it was started from. When `here.gone` is true, the snack is
    // skipped.
    const say = (message: Parameters<typeof showVelmuraSnack>[1], kind: "info" | "success" | "error") =>
      here.gone || showVelmuraSnack(here, message, { kind });
    // Must be taken before the run starts, since it is what tells the tries of this run from
    // earlier ones.
    const askedAt = clock.now();
    const arrived = await run.backupNow();
    // Read after the run, like the places below, so the message goes by the state as the run left
    // it.
    const refusal = orgRule.orgBackupBlocked;
    if (refusal) return say(refusal, "info");
    if (places.placesOn.length === 0)
      return say(orgRule.note ?? "Add a place for your backups first.", "info");
    // Asked at 1000, a place last tried at 1200 counts and one last tried at 900 doesn't. A place
    // without a status or a last try counts as 0 and so as not tried. Equal times count, as a try
    // may begin in the very millisecond of the tap.
    const tried = places.placesOn.filter(({ id }) => (places.placeStatus.get(id)?.lastTry ?? 0) >= askedAt);
    // Nothing arrived, yet a place that was tried isn't failing: so the place is not to blame, and
    // its row would give no reason. If all the tried places are failing, this is passed over and
    // the error further down is shown.
    if (!arrived && tried.some(({ id }) => !places.isFailing(id)))
      return say(
        "Your PIN or your words changed while this backup was made. Another one that opens with the new ones follows by itself.",
        "info",
      );
    // No place was even tried, so there is no failure to point to. A restore that is going on
    // explains it; otherwise the backups count as being in use.
    if (!arrived && tried.length === 0)
      return say(
        restore.restoring
          ? "Chats are coming in on this device right now. Back up again when they are here."
          : "Your backups are in use right now. Try again in a moment.",
        "info",
      );
    // This outranks both the success and the list of missed places: even a backup that reached
    // every place is told as an error if it is made only for here.
    const onlyHere = madeOnlyForHere(here.app);
    // Asks every place that is on, whether or not this run tried it. With three on and one
    // failing, a backup that arrived is still told as an error that names the one. Several titles
    // are joined into one text, since the message has a single gap for them.
    const missed = places.placesOn.filter(({ id }) => places.isFailing(id)).map(placeTitle);
    if (!arrived) say("The backup did not go through. The reason is on each place below.", "error");
    else if (onlyHere) say(onlyHere, "error");
    else if (missed.length === 0) say("Backed up ✓", "success");
    else say(["Backed up, but not to {0}. The reason is on its row.", [missed.join(", ")]], "error");
  });

  // Progress and label follow the state of the app, not the tap, so a backup that was started
  // elsewhere shows here too. The button is also busy while its own action is unfinished, which
  // covers the moments when the run itself isn't marked as running.
  return (
    <GlassCard inset={16} radius={12} testId="backup-status">
      <div className={styles.status}>
        <IconOrb name="shield" size={42} />
        <div>
          <Text as="p" className={styles.last} data-testid="backup-last">
            {last}
          </Text>
          <Text as="p" className={styles.muted} data-testid="backup-next">
            {next}
          </Text>
        </div>
      </div>
      {lacksMessages && (
        <div className={styles.progress}>
          <Text as="p" role="alert" className={styles.problem} data-testid="backup-lacks">
            {`Some messages or files can’t be read on this ${word} any more, so new backups lack them. Your older backups may have them, and all of them are kept.`}
          </Text>
        </div>
      )}
      {isRunning && (
        <div className={styles.progress} data-testid="backup-progress">
          <BrandProgressBar value={progress} height={4} label="Backing up…" />
          <Text as="p" className={styles.muted}>
            {stage ?? ""}
          </Text>
        </div>
      )}
      <div className={styles.now}>
        <VelmuraButton
          label={isRunning ? "Backing up…" : "Back up now"}
          icon="backup"
          busy={isRunning || backUp.busy}
          onPressed={backUp.run}
          testId="backup-now"
        />
      </div>
      <Text as="p" className={styles.note} data-testid="backup-sealed-note">
        {note}
      </Text>
      {isKeyHere && (
        <Text as="p" className={styles.note}>
          {`A part of their key lies at the relay, which is on this ${word} too. If that is lost, nobody can open them. Use a relay elsewhere before you rely on backups.`}
        </Text>
      )}
    </GlassCard>
  );
}

/** With a PIN, the relay keeps a part of the key. An organisation's key is whole. */
function hasKeyPartHere({ accountPin, backups, connection }: AppState): boolean {
  const { hostname } = new URL(connection.relayUrl);
  return accountPin.accountPinSet && backups.orgRule.note === undefined && isThisComputer(hostname);
}

function sealedNote(isForOrg: boolean, device: string): string {
  // Whose key seals the backups is told by whether there is an organisation's note, the same test
  // as in `hasKeyPartHere`. The two have to agree, or the card would promise one key and warn
  // about another.
  return isForOrg
    ? `Chats and media, sealed on this ${device} before they leave it, under a key your organisation holds. Your own 12 words do not open them.`
    : `Chats and media, sealed on this ${device} with your 12 words before they leave it. Only your 12 words can open a backup, wherever it is kept.`;
}

/**
 * Gives the first line that applies, from the strongest obstacle down to the plain time. A next
 * time may well be set while backups are blocked or no place is on; the obstacle is shown then, so
 * that the card doesn't announce a backup that has nowhere to go.
 */
function nextLine(app: AppState): string {
  const { orgRule, places, schedule } = app.backups;
  const next = schedule.nextBackupAt;
  if (orgRule.orgBackupBlocked) return orgRule.orgBackupBlocked;
  if (places.placesOn.length === 0) return orgRule.note ?? "Add a place below to keep a backup.";
  // Compared with undefined, so that any number, even 0, still counts as a planned time.
  if (next === undefined) return "No schedule: backups run when you tap Back up now.";
  return `Next: ${backupWhen(next, app)}`;
}
