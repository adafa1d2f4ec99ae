/*
 * Draws the locked state and offers the ways out of it: PIN, biometrics or recovery phrase.
 * `LockScreen` holds which way is shown and the one error message they share, and the forms below
 * it report into that. Each form hands what was typed to `appLock`, which decides. On success the
 * forms return without a message, and on failure they work out whether the proof was wrong or the
 * lock stayed closed for another reason.
 */
import { type ReactNode, useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientButton, GradientOutlineButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { PinQuestion } from "../pin/asking/pin-question.tsx";
import { SomebodyElse } from "../sign-in/somebody-else.tsx";
import styles from "./lock-screen.module.css";
import { type BioUnlock, staysClosed, useBioUnlock } from "./use-bio-unlock.ts";

const mismatch = "That PIN doesn’t match. If you changed it on another device, try the one from before.";

/** Stands before everything else until the user has shown who they are. */
export function LockScreen() {
  const { handle, hasPin } = useApp(({ appLock, handles }) => ({
    handle: handles.myHandle,
    hasPin: appLock.hasAppPin,
  }));
  // "phrase" and "forgotPin" show the same form. They differ in what follows: after "forgotPin" a
  // new PIN must be chosen.
  const [way, setWay] = useState<"pin" | "phrase" | "forgotPin">("pin");
  const [error, setError] = useState<string>();
  // Unlike `turnTo`, `askWords` leaves the error alone here, so a message told by the biometric
  // check stays readable above the phrase form.
  const bio = useBioUnlock({ tell: setError, askWords: () => setWay("forgotPin") });

  // An error belongs to the way that was tried, so it goes when the user picks another.
  function turnTo(next: "pin" | "phrase"): void {
    setWay(next);
    setError(undefined);
  }

  // Without a PIN the way back is labelled as biometrics, so the check starts at once and needs no
  // second tap.
  function leavePhrase(): void {
    turnTo("pin");
    if (!hasPin) bio.unlock();
  }

  // The PIN pad shows the error itself, as its notice. The alert in `LockScreen` is left out then,
  // or the message would appear twice.
  const onPad = way === "pin" && hasPin;
  return (
    <main className={styles.screen}>
      <VelmuraLogo size={72} />
      <div className={styles.who}>
        <MyAvatar size={36} />
        <Text as="h1" verbatim maxLines={1}>
          {handle ? `:${handle}` : "Velmura"}
        </Text>
      </div>
      <div className={styles.state}>
        <Icon name="lock" size={15} />
        <Text>Velmura is locked</Text>
      </div>
      {error !== undefined && !onPad && (
        <Text as="p" role="alert" className={styles.error}>
          {error}
        </Text>
      )}
      {onPad && <PinUnlock bio={bio} error={error} setError={setError} askWords={() => turnTo("phrase")} />}
      {way === "pin" && !hasPin && <BioOnlyUnlock bio={bio} askWords={() => turnTo("phrase")} />}
      {way !== "pin" && (
        <PhraseUnlock forgotPin={way === "forgotPin"} setError={setError}>
          {(hasPin || bio.offer === "offered") && (
            <TextButton
              label={hasPin ? "Use Velmura PIN instead" : "Use biometrics instead"}
              onPressed={leavePhrase}
            />
          )}
        </PhraseUnlock>
      )}
      <SomebodyElse />
    </main>
  );
}

interface WayInProps {
  bio: BioUnlock;
  askWords: () => void;
}

interface PinUnlockProps extends WayInProps {
  error: string | undefined;
  setError: (error: string | undefined) => void;
}

function PinUnlock({ bio, askWords, error, setError }: PinUnlockProps) {
  const { appLock, program } = useAppState();
  const unlocking = useApp((app) => app.appLock.unlocking);

  // Gives the message to show, or undefined once the lock is open. A refusal alone doesn't say
  // why, so the count of wrong PINs is compared: if it goes from 1 to 2, the PIN was wrong. If it
  // stays at 1, the PIN wasn't counted as wrong, for example because the history couldn't be
  // opened, and the user isn't told that it doesn't match.
  async function submit(pin: string): Promise<Words | undefined> {
    setError(undefined);
    const { appLock } = await program.awake();
    const failures = appLock.pinFailures;
    if (await appLock.tryUnlockWithPin(pin)) return undefined;
    return appLock.pinFailures > failures ? mismatch : staysClosed;
  }

  // The order matters: opening the history can still be part of a biometric unlock, and the later
  // stage is the one to name. The weekly hint explains why the fingerprint key is missing, since
  // that key is shown only for "offered".
  function hint(): string {
    if (unlocking) return "Unlocking…";
    if (bio.busy) return "Verifying…";
    if (bio.offer === "weekly") return "Once a week, your PIN instead of your face, so you keep it";
    return "Enter your Velmura PIN";
  }

  const bioKey = { icon: "fingerprint", label: "Face ID / fingerprint", onTap: bio.unlock } as const;
  return (
    <>
      <PinQuestion
        length={appLock.pinDigits}
        lockoutMs={() => appLock.pinLockoutRemainingMs}
        hint={hint()}
        busyHint={unlocking ? "Unlocking…" : "Checking…"}
        enabled={!bio.busy}
        notice={error}
        trailing={bio.offer === "offered" ? bioKey : undefined}
        onSubmit={submit}
      />
      <div className={styles.ways}>
        <TextButton label="Forgot PIN?" onPressed={unlocking || bio.busy ? undefined : bio.replacePin} />
        <TextButton label="Use recovery phrase" onPressed={unlocking ? undefined : askWords} />
      </div>
    </>
  );
}

/** For an account that has no PIN on this device. */
function BioOnlyUnlock({ bio, askWords }: WayInProps) {
  // The button can be busy during the check and while the history opens, so its label follows
  // `unlocking` to tell the two apart.
  const doing = useApp(({ appLock }) => (appLock.unlocking ? "Unlocking…" : "Verifying…"));
  return (
    <div className={styles.phrase}>
      {bio.offer === "offered" && (
        <GradientButton
          label={bio.busy ? doing : "Unlock"}
          icon="fingerprint"
          busy={bio.busy}
          onTap={bio.unlock}
        />
      )}
      <GradientOutlineButton label="Use recovery phrase" icon="key" onTap={askWords} />
    </div>
  );
}

interface PhraseUnlockProps {
  /** The user has forgotten their PIN, and chooses a new one as soon as they are in. */
  forgotPin: boolean;
  setError: (error: string | undefined) => void;
  /** The way back to the other ways in. */
  children: ReactNode;
}

function PhraseUnlock({ forgotPin, setError, children }: PhraseUnlockProps) {
  const { program } = useAppState();
  const [words, setWords] = useState("");

  // Tries the words and, if the lock stays closed, finds out what to say. Wrong words don't count
  // as failures, so there is no count to compare as there is for a PIN.
  const unlock = useAction(async () => {
    const { appLock } = await program.awake();
    if (await appLock.tryUnlockWithPhrase(words)) {
      // The words end the quiet session, and another application is open then.
      if (forgotPin) program.app.appLock.requirePinChange();
      return;
    }
    // Checked a second time only to choose the message: right words with a closed lock mean that
    // opening failed, not that the phrase was wrong.
    const right = await appLock.checkRecoveryPhrase(words);
    setWords("");
    setError(right ? staysClosed : "That phrase doesn’t match this identity.");
  });

  // The error goes with the words, since it spoke of a phrase that is no longer in the field.
  function clear(): void {
    setWords("");
    setError(undefined);
  }

  return (
    <div className={styles.phrase}>
      <div className={styles.words}>
        <TextField
          name="Recovery phrase"
          value={words}
          onChange={setWords}
          onEnter={unlock.run}
          hint="Enter your 12-word recovery phrase"
          minLines={2}
          maxLines={3}
          autofocus
          plain
        />
        {words !== "" && <IconButton icon="backspace" label="Clear and start again" onClick={clear} />}
      </div>
      <GradientButton label="Unlock" icon="lockOpen" busy={unlock.busy} onTap={unlock.run} />
      {children}
    </div>
  );
}
