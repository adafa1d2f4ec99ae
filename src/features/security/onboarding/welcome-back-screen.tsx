import { useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { accountSignIn } from "../sign-in/account-sign-in.tsx";
import styles from "./welcome-back-screen.module.css";

/** For a new installation that found the account of the one before. */
export function WelcomeBackScreen() {
  const here = usePlace();
  const { handles, program, recovery, slot } = useAppState();
  const { comingBack } = recovery;
  const { word } = program.platform.device;
  const [error, setError] = useState<string>();

  const unlock = useAction(async () => {
    setError(undefined);
    const own = { slot, handle: handles.myHandle, at: 0 };
    setError(await comingBack.recoverOnThisDevice(async () => !!(await accountSignIn.verify(here, own))));
  });

  const startFresh = useAction(async () => {
    const sure = await velmuraConfirm(here, {
      icon: "restartAlt",
      title: "Start fresh?",
      body: `This forgets the way back into the Velmura that was on this ${word}. You could still restore it later with its 12-word recovery phrase, a recovery code, or your trusted contacts.`,
      extra: (
        <Text as="p">
          The 12 words that were kept here for you are deleted. If you have none of these three, nobody can
          bring that account back.
        </Text>
      ),
      confirmLabel: "Start fresh",
      cancelLabel: "Keep",
      danger: true,
    });
    if (sure && !here.gone) await comingBack.startFreshInstead();
  });

  const busy = unlock.busy || startFresh.busy;
  return (
    <main className={styles.screen}>
      <VelmuraLogo size={72} />
      <GradientText as="h1">Welcome back</GradientText>
      <Text as="p">
        {comingBack.hasVaultSeed
          ? `Your Velmura was on this ${word} before, and you allowed it to come back with your fingerprint or face. Nothing about you was stored — only your recovery phrase, which the system’s key ring kept on this ${word} for you.`
          : `Your Velmura is still on this ${word}, and you allowed it to come back with Face ID. Your chats come back from a backup if you kept one.`}
      </Text>
      <div className={styles.ways}>
        <GradientButton label="Unlock and come back" icon="fingerprint" busy={busy} onTap={unlock.run} />
        {error && (
          <Text as="p" className={styles.error}>
            {error}
          </Text>
        )}
        <TextButton label="This is not mine — start fresh" onPressed={busy ? undefined : startFresh.run} />
      </div>
    </main>
  );
}
