import { useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientButton, GradientOutlineButton, TextButton } from "#ui/elements/buttons.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { PinQuestion } from "../pin/pin-question.tsx";
import styles from "./lock-screen.module.css";

const staysClosed = "Couldn’t reopen your encrypted store. Try again.";

/** Stands before everything else until the user has shown who they are. */
export function LockScreen() {
  const { handle, hasPin } = useApp(({ appLock, handles }) => ({
    handle: handles.myHandle,
    hasPin: appLock.hasAppPin,
  }));
  const [way, setWay] = useState<"pin" | "phrase" | "forgotPin">("pin");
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
      {way !== "pin" && (
        <PhraseUnlock forgotPin={way === "forgotPin"} askPin={hasPin ? () => setWay("pin") : undefined} />
      )}
      {way === "pin" && hasPin && <PinUnlock askWords={setWay} />}
      {way === "pin" && !hasPin && (
        <GradientOutlineButton label="Use recovery phrase" icon="key" onTap={() => setWay("phrase")} />
      )}
    </main>
  );
}

function PinUnlock({ askWords }: { askWords: (why: "phrase" | "forgotPin") => void }) {
  const { appLock } = useAppState();
  const unlocking = useApp((app) => app.appLock.unlocking);

  async function submit(pin: string): Promise<Words | undefined> {
    const failures = appLock.pinFailures;
    if (await appLock.tryUnlockWithPin(pin)) return undefined;
    return appLock.pinFailures > failures ? "That PIN doesn’t match." : staysClosed;
  }

  return (
    <>
      <PinQuestion
        length={appLock.pinDigits}
        lockoutMs={() => appLock.pinLockoutRemainingMs}
        hint="Enter your Velmura PIN"
        busyHint={unlocking ? "Unlocking…" : "Checking…"}
        onSubmit={submit}
      />
      <div className={styles.ways}>
        <TextButton label="Forgot PIN?" onPressed={unlocking ? undefined : () => askWords("forgotPin")} />
        <TextButton
          label="Use recovery phrase"
          onPressed={unlocking ? undefined : () => askWords("phrase")}
        />
      </div>
    </>
  );
}

interface PhraseUnlockProps {
  /** They choose a new one as soon as they are in. */
  forgotPin: boolean;
  askPin: (() => void) | undefined;
}

function PhraseUnlock({ forgotPin, askPin }: PhraseUnlockProps) {
  const { appLock, program } = useAppState();
  const [words, setWords] = useState("");
  const [error, setError] = useState<string>();

  const unlock = useAction(async () => {
    if (await appLock.tryUnlockWithPhrase(words)) {
      // The words end the quiet session, and another application is open then.
      if (forgotPin) program.app.appLock.requirePinChange();
      return;
    }
    const right = await appLock.checkRecoveryPhrase(words);
    setWords("");
    setError(right ? staysClosed : "That phrase doesn’t match this identity.");
  });

  function clear(): void {
    setWords("");
    setError(undefined);
  }

  return (
    <div className={styles.phrase}>
      {error !== undefined && (
        <Text as="p" role="alert">
          {error}
        </Text>
      )}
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
      {askPin && <TextButton label="Use Velmura PIN instead" onPressed={askPin} />}
    </div>
  );
}
