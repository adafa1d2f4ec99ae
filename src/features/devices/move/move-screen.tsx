/*
 * Shows how far a move between two devices has come, and what can be done next, on the old device
 * as well as on the new one. The state is read from linking.move and linking.transfer, and nothing
 * here keeps progress of its own. While something is missing, the page lists the steps and offers
 * to stop. Once nothing is, the old device offers to remove the account and the new one leads on
 * to backups. A move that is gone, or whose new device has left, gets a closing page instead.
 */
import type { ReactNode } from "react";
import type { PageProps } from "#core/pages.ts";
import { NextBackups } from "#features/backup/screens/next-backups.tsx";
import { confirmRemoval } from "#features/security/owner/confirm-removal.tsx";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./move.module.css";
import { chatsLine, wordsLine } from "./move-texts.ts";
import { WordsButton } from "./words-button.tsx";

/** The steps of a move, on either device. */
export function MoveScreen({ close }: PageProps) {
  const here = usePlace();
  const { move } = here.app.linking;
  // What is missing is joined into a string, such as "chats,words", because strings compare by
  // content while two arrays with the same entries differ.
  const { hasJoined, isCutOff, isOld, isThere, missing } = useApp(({ linking }) => ({
    hasJoined: linking.move.current?.other !== undefined,
    isCutOff: linking.move.isCutOff,
    isOld: linking.move.current?.isOld === true,
    isThere: linking.move.current !== undefined,
    missing: linking.move.missing.join(),
  }));
  // The move is ended before the page closes. The buttons for stopping, for keeping the account
  // here and for leaving a cut-off move all come through this.
  const stop = useAction(async () => {
    await move.end();
    close();
  });
  const lacksWords = missing.includes("words");
  // This has to be asked first: without a current move isOld is false as well, and the page would
  // pass for that of a new device.
  if (!isThere)
    return <Over why="This move was stopped. Both devices stay on your account." onDone={close} />;
  // Only the old device is finished when the other one is cut off. A new device stays on the steps
  // below, with a note, since it can still get what is missing in another way.
  if (isOld && isCutOff) {
    const why = "Your new device isn’t part of your account any more, so this move is over.";
    return <Over why={why} onDone={stop.run} />;
  }
  // The words button has its default look only when words are all that is missing. With
  // "chats,words" it is secondary, as the chats are still on their way.
  return (
    <SettingsFrame title={isOld ? "Move to your new device" : "Move to this device"}>
      {isCutOff && missing !== "" && (
        <Text as="p" className={styles.note} role="status">
          Your old device isn’t part of your account any more, so nothing more comes from it. A backup may
          have what is missing.
        </Text>
      )}
      <ol className={styles.steps}>
        <Step icon="accountCircle" title="Your account" isDone={hasJoined}>
          {accountLine(isOld, hasJoined)}
        </Step>
        <Chats />
        <Step
          icon="key"
          title="Your 12 words"
          isDone={!lacksWords}
          control={
            lacksWords && <WordsButton isOld={isOld} kind={missing === "words" ? undefined : "secondary"} />
          }
        >
          {wordsLine(move)}
        </Step>
      </ol>
      {missing === "" ? (
        <Ready isOld={isOld} close={close} stop={stop.run} />
      ) : (
        <>
          <Text as="p" className={styles.note}>
            Until all of it is there, keep your old device. You can close this page: the move goes on by
            itself whenever Velmura is open on both.
          </Text>
          <TextButton label="Stop this move" onPressed={stop.run} />
        </>
      )}
    </SettingsFrame>
  );
}

function Chats() {
  const { linking } = usePlace().app;
  // Whether the chats are done is decided by the move and not by the engine's phase, so a later
  // failed transfer doesn't undo the step. Progress has a value only while chats are being
  // transferred, and the bar gets undefined otherwise.
  const { failed, isDone, line, value } = useAppData((app) => ({
    failed: app.linking.transfer.engine?.phase === "failed",
    isDone: !app.linking.move.missing.includes("chats"),
    line: chatsLine(app),
    value:
      app.linking.transfer.engine?.phase === "transferring"
        ? app.linking.transfer.engine.progress
        : undefined,
  }));
  return (
    <Step
      icon="forum"
      title="Your chats"
      isDone={isDone}
      control={
        !isDone &&
        (failed ? (
          <VelmuraButton label="Try again" kind="secondary" onPressed={() => linking.move.goOn()} />
        ) : (
          <BrandProgressBar label="How far the move is" height={8} value={value} />
        ))
      }
    >
      {line}
    </Step>
  );
}

function accountLine(isOld: boolean, hasJoined: boolean): string {
  if (!isOld) return "This device belongs to it.";
  return hasJoined ? "Your new device belongs to it." : "Your new device is joining it now.";
}

interface StepProps {
  icon: IconName;
  title: string;
  isDone: boolean;
  /**
   * Callers may pass the result of a condition with &&, since React shows nothing for false.
   */
  control?: ReactNode;
  children: Words;
}

/**
 * The line under the title is a status, so screen readers announce it when it changes.
 */
function Step({ icon, title, isDone, control, children }: StepProps) {
  return (
    <li>
      <GlassCard inset="16px 18px" radius={16}>
        <div className={styles.step} data-done={isDone}>
          <Icon name={isDone ? "checkCircle" : icon} size={24} />
          <div>
            <Text as="h2">{title}</Text>
            <Text as="p" {...worded(children)} role="status" />
            {control}
          </div>
        </div>
      </GlassCard>
    </li>
  );
}

function Ready({ isOld, close, stop }: PageProps & { isOld: boolean; stop: () => void }) {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  // Hooks must run in the same order at each render, so this one stands ahead of the branch for
  // the new device, which doesn't use it.
  const remove = useAction(() => removeFromHere(here));
  if (!isOld) {
    return (
      <>
        <Text as="p" className={styles.note}>
          Your chats and words are here. Your old device offers to remove your account from it now: after
          that, you can give it away.
        </Text>
        <GlassCard inset="16px 18px" radius={16}>
          <div className={styles.backups}>
            <NextBackups />
          </div>
        </GlassCard>
        <VelmuraButton label="Done" onPressed={() => close()} />
      </>
    );
  }
  // Keeping the account here only ends the move: nothing is deleted, and both devices stay on the
  // account.
  return (
    <>
      <Text as="p" className={styles.note}>
        Your chats and words are on your new device. Once your account is removed from this one, you can give
        it away.
      </Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton
          label={`Remove from this ${word}`}
          kind="danger"
          busy={remove.busy}
          onPressed={remove.run}
        />
        <VelmuraButton label={`Keep this ${word} for now`} kind="secondary" onPressed={stop} />
      </VelmuraButtonBar>
    </>
  );
}

/**
 * Asks for the current list of devices before it offers the removal, because deleting the account
 * here can't be taken back.
 */
async function removeFromHere(here: Place): Promise<void> {
  const { accounts, devices, linking, program } = here.app;
  const { word } = program.platform.device;
  // The new device has had the words for a moment only, or has left the account since.
  await devices.refreshDevices();
  // The page may have gone during the refresh, or something may be missing again. Then it stops
  // without a question, and the steps show what is lacking.
  if (here.gone || linking.move.missing.length > 0) return;
  const sure = await confirmRemoval(here, accounts.own, {
    body: "Your account and all its chats are deleted here. Your new device has them.\n\nWhat is only here goes too: which messages you have pinned, which chats you have muted or archived, whom you have verified, your Flashbacks, the list of calls, view-once photos and videos that you haven’t opened, pings and texts for later, and what you have put into notebooks here since your chats went.",
    confirmLabel: `Remove from this ${word}`,
  });
  if (sure) await showBusy(here, accounts.deleteIdentity());
}

/**
 * The caller decides what the button does: it just closes the page when the move is gone already,
 * and ends the move first when there still is one.
 */
function Over({ why, onDone }: { why: string; onDone: () => void }) {
  return (
    <SettingsFrame title="Move to your new device">
      <Text as="p" className={styles.note} role="status">
        {why}
      </Text>
      <VelmuraButton label="Done" onPressed={() => onDone()} />
    </SettingsFrame>
  );
}
