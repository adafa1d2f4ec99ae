/*
 * Lists the accounts that an earlier installation left on this device and lets the user bring one
 * back or start fresh. A tap goes through useAction to recoverOnThisDevice, which gets a function
 * that proves the owner and gives back a text to show if it fails. Both ways share one busy state,
 * so neither can begin while the other runs.
 */
import { useState } from "react";
import { accountLabel } from "#storage/account-entry.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { Returning } from "../recovery/coming-back.ts";
import { accountSignIn } from "../sign-in/account-sign-in.tsx";
import styles from "./welcome-back-screen.module.css";

/** For a new installation that found the accounts of an earlier one. */
export function WelcomeBackScreen() {
  const here = usePlace();
  const { onboarding, program, recovery, slot } = useAppState();
  const { comingBack } = recovery;
  // Read through a selector of its own, so that the list follows what is found.
  const found = useApp((app) => app.recovery.comingBack.found);
  const { word } = program.platform.device;
  const [error, setError] = useState<string>();
  // Compared by reference in the list, so the ring turns only in the row that was tapped.
  const [chosen, setChosen] = useState<Returning>();

  // The old error goes before the wait begins, or it would stand beside the new attempt.
  const unlock = useAction(async (one: Returning) => {
    setError(undefined);
    setChosen(one);
    const own = { slot, handle: one.handle, at: 0 };
    // Handed over as a function, so that recoverOnThisDevice decides when to ask for the
    // fingerprint or face. No result from verify counts as not proven.
    const proves = async () => (await accountSignIn.verify(here, own)) !== undefined;
    setError(await comingBack.recoverOnThisDevice(one, proves));
  });
  const startFresh = useAction(() => comingBack.startFreshInstead());

  // While either action runs, taps on the rows do nothing and the button has no handler.
  const busy = unlock.busy || startFresh.busy;
  return (
    <main className={styles.screen}>
      <VelmuraLogo size={72} />
      <GradientText as="h1">Welcome back</GradientText>
      <Text as="p">
        {onboarding.onboarded
          ? `Your Velmura is still on this ${word}, and you allowed it to come back with Face ID. Your chats come back from a backup if you kept one.`
          : `Velmura was on this ${word} before. Pick your account, and your fingerprint or face brings it back. Only its 12 words and its :Handle were kept, in the system’s key ring.`}
      </Text>
      <div className={styles.ways}>
        <ListPanel>
          {found.map((one) => (
            <PanelRow
              key={one.words}
              icon="fingerprint"
              title={verbatim(accountLabel(one))}
              subtitle="Unlock and come back"
              trailing={unlock.busy && one === chosen ? <ProgressRing size={18} /> : undefined}
              onTap={() => busy || unlock.run(one)}
            />
          ))}
        </ListPanel>
        {error && (
          <Text as="p" className={styles.error}>
            {error}
          </Text>
        )}
        <TextButton
          label={found.length > 1 ? "None of these is mine — start fresh" : "This is not mine — start fresh"}
          onPressed={busy ? undefined : startFresh.run}
        />
      </div>
    </main>
  );
}
