/*
 * Looks for backups, lets the user pick one or point to another source, and adds its contents to
 * this device. The search hook supplies the list; a tapped backup or a chosen file goes through
 * `bringBack`, which owns the progress, error and result states, while a transfer from an old
 * device sets the result directly. Once a result is there, `RestoredCard` takes the place of the
 * whole list. While a restore runs, the rows that start another one lose their tap handler. The
 * page closes with true after a restore, or with false when the user starts fresh.
 */
import { useState } from "react";
import { backupCloudName } from "#build";
import type { PageProps } from "#core/pages.ts";
import { showTransfer } from "#features/devices/transfer/show-transfer.ts";
import { askRestoreCode } from "#features/orgs/screen/open-organisation.ts";
import { askWords } from "#features/security/words/boxes/ask-words.tsx";
import { logError } from "#platform/log-error.ts";
import { useApp } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeIcon } from "../places/place-kinds.ts";
import { AddPlaceScreen } from "./add-place-screen.tsx";
import styles from "./backup.module.css";
import { type Found, useBackupSearch } from "./backup-search.ts";
import { backupWhen, bytesLabel } from "./labels.ts";
import { RestoredCard } from "./restored-card.tsx";

/** What is shown while a backup comes in. */
interface Restoring {
  readonly stage: Words;
  /** From 0 to 1. */
  readonly progress?: number | undefined;
}

/**
 * Shown from the start for a chosen file, and for a download once its last byte has arrived. It
 * also labels the progress bar.
 */
const puttingBack = "Putting your chats back…";

interface RestoreBackupProps {
  /** The account has just come back with its words, and has no chats yet. */
  offer?: boolean;
}

/** Finds the backups that these words open, and adds one to what is here. It closes with whether one was restored. */
export function RestoreBackupScreen({ offer = false, close }: RestoreBackupProps & PageProps<boolean>) {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const search = useBackupSearch();
  const [restoring, setRestoring] = useState<Restoring>();
  // Zero is a valid result, meaning that nothing in the backup was missing here. That is why it is
  // compared with undefined and not tested for truth.
  const [restored, setRestored] = useState<number>();
  const [error, setError] = useState<string>();
  // A code may be needed only while the restore reports a missing key and no archive key has been
  // entered yet. Once there is one, the card that asks for it goes away.
  const { closedUntil, isForWork, lacksFormerWords, mayNeedCode } = useApp(
    ({ backups: { restore }, newWords, orgs }) => ({
      closedUntil: restore.closedUntil,
      isForWork: orgs.isWorkAccount,
      lacksFormerWords: newWords.lacksFormerWords,
      mayNeedCode: restore.lacksKey && orgs.archiveKey === undefined,
    }),
  );
  // Depends on the same state that `bringBack` clears in its `finally`, so the way back returns
  // after a failure as well.
  useNoWayBack(restoring !== undefined);

  /** Whatever goes wrong, the list is there again afterwards. */
  async function bringBack(
    stage: Words,
    fallback: string,
    work: () => Promise<number | undefined>,
  ): Promise<void> {
    const { backups, log } = here.app;
    // Clears the message of the last attempt first, so an old error doesn't stand beside the new
    // progress.
    setError(undefined);
    setRestoring({ stage });
    try {
      const added = await work();
      // Undefined means that the restore ended without adding anything and without throwing. Its
      // own explanation is preferred, and the fallback is used when that is empty.
      if (added === undefined) setError(backups.restore.importError || fallback);
      else setRestored(added);
    } catch (failure) {
      // The cause goes to the log; the user sees just the general sentence.
      logError(log, "restore_fail", failure);
      setError(fallback);
    } finally {
      // Runs on success, refusal and failure alike. If it were skipped, the progress card would
      // stay and the rows could not be tapped again.
      setRestoring(undefined);
    }
  }

  // Asks first, then brings one found backup down and adds it. Nothing is fetched until the user
  // confirms.
  const restore = useAction(async ({ backup, destination, label }: Found) => {
    const when = backupWhen(backup.created, here.app);
    // A size of 0 is left out of the question. The `{0}` in the body is a placeholder that is
    // filled with the label of the place.
    const size = backup.size > 0 ? ` (${bytesLabel(backup.size)})` : "";
    const sure = await velmuraConfirm(here, {
      icon: "restore",
      title: "Restore this backup?",
      body: [
        `The backup of ${when} from {0}${size} is brought down and added to this ${word}. Nothing here is deleted. Keep Velmura open until it finishes.`,
        [label],
      ],
      confirmLabel: "Restore",
    });
    if (!sure) return;
    const stage: Words = ["Bringing the backup down from {0}…", [label]];
    await bringBack(stage, "The backup could not be restored.", async () => {
      // This `offer` is the object in the app's backups and hides the boolean prop of the same
      // name within the callback.
      const { offer, restore } = here.app.backups;
      const added = await restore.restoreFrom(destination, backup, (done, total) => {
        // With 50 of 200 done, the bar stands at 0.25 under the download text. At 200 of 200 the
        // text changes to putting the chats back. While the total is 0, the progress stays
        // undefined, which avoids dividing by zero.
        const isDown = total > 0 && done >= total;
        setRestoring({ stage: isDown ? puttingBack : stage, progress: total > 0 ? done / total : undefined });
      });
      // The chats are back, whatever comes of it.
      if (added !== undefined && destination.kind === "cloud")
        await here.app.aside("cloud_not_added", offer.goOnInCloud());
      // Returned only after the cloud step has ended, so the progress card stays up until then and
      // the result card comes last.
      return added;
    });
  });

  // Only the first chosen file is used. Nothing starts if the picker was left empty or this place
  // has gone while it was open.
  const fromFile = useAction(async () => {
    const [file] = await here.app.program.platform.desk.chooseFiles({ kinds: [".velmura"] });
    if (!file || here.gone) return;
    await bringBack(puttingBack, "That file could not be restored.", () =>
      here.app.backups.restore.importChosenFile(file),
    );
  });

  // The add-place page is opened with `toRestore` and gives back a place, which is then searched.
  // The page closing without one leaves the list as it was.
  const elsewhere = useAction(async () => {
    const place = await openSettingsPage<{ toRestore: true }, BackupPlace>(here, AddPlaceScreen, {
      toRestore: true,
    });
    if (place && !here.gone) await search.lookInPlace(place);
  });

  // The transfer has its own screen, so `bringBack` isn't involved. Undefined means nothing was
  // received, and this page stays as it is.
  const fromOldDevice = useAction(async () => {
    const added = await showTransfer(here, { send: false });
    if (added !== undefined) setRestored(added);
  });

  // Hands over the words of before the account moved, then searches everywhere again, since
  // backups that didn't open until now may do so.
  const enterFormerWords = useAction(async () => {
    const typed = await askWords(here, "My old 12 words", {
      note: "Enter the 12 words from before your account moved to new ones. They open the backups from then, and nothing else.",
      hint: "Your old 12 words",
      lines: 3,
      enter: "Look for backups",
    });
    if (!typed || here.gone) return;
    const problem = await here.app.newWords.enterFormerWords(typed);
    // Set even when there is no problem, which removes an error from an earlier try. The search
    // runs only if the words were accepted.
    setError(problem);
    if (!problem) await search.lookEverywhere();
  });

  // The restore isn't tried again by itself after a code is entered: the error goes, and the user
  // taps the backup once more. Without an archive key the error stays, and with it the card that
  // offers the code.
  const enterCode = useAction(async () => {
    await askRestoreCode(here);
    if (here.app.orgs.archiveKey) setError(undefined);
  });

  // Only a confirmed answer closes the page. Saying no returns to the list with nothing changed.
  const startFresh = useAction(async () => {
    const sure = await velmuraConfirm(here, {
      icon: "restartAlt",
      title: "Start without a backup?",
      body: "Your identity and your :Handle are back. The list of chats starts empty. If you have no other device, nobody is blocked any more. You can still restore a backup later, from Settings → Back-Up & Storage → Back-up & Restore.",
      confirmLabel: "Start fresh",
    });
    if (sure) close(false);
  });

  // Opens this same screen as a page of its own without `offer`, so it ends with "Done" there and
  // the first result card is still here afterwards.
  const another = useAction(() => openSettingsPage(here, RestoreBackupScreen, {}));

  const { found, looking, notes } = search;
  // In one place, each device has its own.
  const own = found.filter(({ isOthers }) => !isOthers);
  // True when at least two of the user's own backups share a key. Keys A, A and B make a set of 2
  // for 3 backups, so there are several; A and B make 2 for 2, so there aren't. Backups of other
  // accounts are taken out first.
  const areSeveral = new Set(own.map(({ key }) => key)).size < own.length;
  const title = offer ? "Bring your chats back" : "Restore a backup";
  // Nothing sets the result back to undefined, so the list doesn't come back on this page after a
  // restore.
  if (restored !== undefined)
    return (
      <SettingsFrame title={title}>
        <RestoredCard
          added={restored}
          button={offer ? "Continue to my chats" : "Done"}
          onTap={() => close(true)}
          onAnother={offer && areSeveral ? another.run : undefined}
        />
      </SettingsFrame>
    );

  // An error that merely repeats `closedUntil` is about waiting, so no code is offered for it. For
  // a work account, the card with the code replaces the error text below; for others both are
  // shown, as it isn't certain that a code would help.
  const offersCode = error !== undefined && error !== closedUntil && mayNeedCode;
  // Spread into the rows: an empty object during a restore, which leaves them visible but without
  // `onTap`, so a second restore can't start over the first.
  const whenFree = (run: () => void) => (restoring ? {} : { onTap: run });
  return (
    <SettingsFrame title={title}>
      <GlassCard inset={16} radius={12}>
        <div className={styles.status}>
          <IconOrb name="restore" size={42} />
          <Text as="p">
            {offer
              ? `Your identity is back. Now your chats: Velmura looks for your backups by itself on ${backupCloudName}. Choose one, or look somewhere else below.`
              : `A backup is added to what is on this ${word}; nothing here is deleted. Only backups made with your 12 words open here.`}
          </Text>
        </div>
      </GlassCard>
      {restoring && (
        <GlassCard inset={16} radius={12} testId="restore-progress">
          <div className={styles.restoring} role="status">
            <Text {...worded(restoring.stage)} as="p" />
            <BrandProgressBar value={restoring.progress} label={puttingBack} />
            <Text as="p" className={styles.muted}>
              Keep Velmura open until it finishes.
            </Text>
          </div>
        </GlassCard>
      )}
      {error !== undefined && !(offersCode && isForWork) && (
        <Text as="p" role="alert" className={styles.problem} data-testid="restore-error">
          {error}
        </Text>
      )}
      {offersCode && (
        <GlassCard inset={16} radius={12}>
          <div className={styles.code}>
            <Text as="p" role={isForWork ? "alert" : undefined}>
              {isForWork
                ? "A work account’s backups belong to its organisation. Ask its admin for a restore code."
                : "If this is a work account, this backup belongs to your organisation. Ask its admin for a restore code."}
            </Text>
            {isForWork && (
              <Text as="p" className={styles.muted}>
                {offer
                  ? "If you are its admin, you need no code: start fresh without a backup, open Settings → Account → Organisation, and restore the backup after that."
                  : "If you are its admin, you need no code: open Settings → Account → Organisation, and restore the backup after that."}
              </Text>
            )}
            <VelmuraButton
              kind="secondary"
              label="Enter a restore code"
              busy={enterCode.busy}
              onPressed={enterCode.run}
            />
          </div>
        </GlassCard>
      )}
      <SettingsLabel
        as="h2"
        text={looking ? "LOOKING FOR YOUR BACKUPS…" : "BACKUPS FOUND"}
        testId="restore-found-label"
      />
      {looking && found.length === 0 && (
        <div className={styles.looking}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
      {found.length > 0 && (
        <ListPanel>
          {found.map((one) => (
            <PanelRow
              key={`${one.key}-${one.backup.name}`}
              icon={placeIcon(one.destination.kind)}
              title={backupWhen(one.backup.created, here.app)}
              subtitle={[one.label, bytesLabel(one.backup.size)].filter(Boolean).join(" · ")}
              note={one.isOthers ? "Another account’s" : undefined}
              {...whenFree(() => restore.run(one))}
              testId={`restore-found-${one.label}-${one.backup.name}`}
            />
          ))}
        </ListPanel>
      )}
      {areSeveral && (
        <Text as="p" className={styles.muted} data-testid="restore-several">
          These may come from different devices. Restore each, the newest first.
        </Text>
      )}
      {!looking && found.length === 0 && (
        <Text as="p" className={styles.muted} data-testid="restore-none">
          No backup found yet in the places Velmura can look by itself.
        </Text>
      )}
      {closedUntil !== undefined && closedUntil !== error && (
        <Text as="p" className={styles.muted}>
          {closedUntil}
        </Text>
      )}
      {notes.map((note) => (
        <Text key={String(note)} {...worded(note)} as="p" className={styles.muted} />
      ))}
      <SettingsLabel as="h2" text="LOOK SOMEWHERE ELSE" />
      <ListPanel>
        {lacksFormerWords && (
          <PanelRow
            icon="key"
            title="My old 12 words"
            subtitle="They open the backups from before your account moved to new ones"
            {...whenFree(enterFormerWords.run)}
            testId="restore-old-words"
          />
        )}
        <PanelRow
          icon="dns"
          title="Another place"
          subtitle="Your own server (SFTP, WebDAV, S3, FTPS), a folder or a synced drive"
          {...whenFree(elsewhere.run)}
          testId="restore-own"
        />
        <PanelRow
          icon="insertDriveFile"
          title="A backup file"
          subtitle="A .velmura file you saved, or one you emailed to yourself"
          {...whenFree(fromFile.run)}
          testId="restore-file"
        />
        <PanelRow
          icon="computer"
          title={`My old ${word}`}
          subtitle="Still have it? It sends everything here directly, media included"
          {...whenFree(fromOldDevice.run)}
          testId="restore-old-phone"
        />
        {offer && (
          <PanelRow
            icon="apartment"
            title="My organisation"
            subtitle="A work account’s backups open with a restore code from its admin"
            {...whenFree(enterCode.run)}
            testId="restore-org"
          />
        )}
      </ListPanel>
      <VelmuraButtonBar>
        {offer ? (
          <VelmuraButton
            kind="secondary"
            label="Start fresh without a backup"
            onPressed={restoring ? undefined : startFresh.run}
            testId="restore-fresh"
          />
        ) : (
          <VelmuraButton
            kind="secondary"
            icon="refresh"
            label="Look again"
            onPressed={restoring || looking ? undefined : search.lookEverywhere}
          />
        )}
      </VelmuraButtonBar>
    </SettingsFrame>
  );
}
