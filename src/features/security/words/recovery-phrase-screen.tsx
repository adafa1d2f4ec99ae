/*
 * Shows the account's recovery words behind a veil and has the user confirm that they are saved.
 * Each step opens the next: revealing enables the checkbox, the tick enables Done, and Done marks
 * the phrase as confirmed before the page closes. The words are read from the live state of the
 * app, so new ones appear while the page is open and take the tick back. Leaving the page in
 * another way marks nothing here.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton, GradientOutlineButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tr } from "#ui/language/tr.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { RecoveryQrScreen } from "../recovery/recovery-qr-screen.tsx";
import styles from "./recovery-phrase-screen.module.css";
import { RecoveryWords } from "./recovery-words.tsx";
import { YourRelay } from "./your-relay.tsx";

export function RecoveryPhraseScreen({ close }: PageProps) {
  const here = usePlace();
  const { onboarding } = here.app;
  const lang = useLang();
  // Another device may move the account to new words meanwhile.
  const phrase = useApp((app) => app.onboarding.recoveryPhrase.join(" "));
  // Nothing sets this back while the page is open. If the phrase changes after the reveal, the new
  // words show without another tap.
  const [revealed, setRevealed] = useState(false);
  // A tick vouches for the words that were shown when it was made. The phrase is joined into one
  // string above so that the effect compares its text: a new array with the same words keeps the
  // tick, a single other word clears it.
  const [saved, setSaved] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever has ticked it has written down the words before
  useEffect(() => setSaved(false), [phrase]);
  // Marks first and closes afterwards: if marking fails, the page stays open.
  const done = useAction(async () => {
    await onboarding.markPhraseConfirmed();
    close();
  });
  // Chooses between two wordings only. With it, the text speaks of the sealed number and no longer
  // says that no phone number is held.
  const indiaWords = useApp(({ discovery }) => discovery.verify.indiaWords);
  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title={tr("recovery_title")} />}>
      <div className={styles.page}>
        <Text as="h2">{tr("recovery_headline")}</Text>
        <Text as="p">
          {indiaWords
            ? "We hold no email, and your sealed number is no way back into an account, so we can’t reset your account for you. Write these down and keep them somewhere safe and offline. Anyone with them can restore your identity."
            : "Because we hold no phone number or email, we can’t reset your account for you. Write these down and keep them somewhere safe and offline. Anyone with them can restore your identity."}
        </Text>
        <RecoveryWords
          words={phrase ? phrase.split(" ") : []}
          revealed={revealed}
          onReveal={() => setRevealed(true)}
          revealTitle={tr("recovery_reveal")}
          revealHint={tr("recovery_watch")}
        />
        <YourRelay />
        <label className={styles.saved} data-revealed={revealed}>
          <input
            type="checkbox"
            checked={saved}
            disabled={!revealed}
            onChange={() => setSaved(!saved)}
            aria-label={lang.tx(tr("recovery_saved"))}
          />
          <span className={styles.box}>{saved && <Icon name="check" size={17} />}</span>
          <Text>{tr("recovery_saved")}</Text>
        </label>
        <GradientButton
          label="Done"
          icon="check"
          busy={done.busy}
          onTap={saved ? done.run : undefined}
          testId="phrase-done"
        />
        <GradientOutlineButton
          label="Also make a printable code"
          icon="qrCode2"
          onTap={() => openSettingsPage(here, RecoveryQrScreen, {})}
        />
      </div>
    </PageScaffold>
  );
}
