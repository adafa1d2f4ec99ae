/*
 * Draws a card on the first settings page that is there only while the recovery words are unsaved.
 * The flag comes from the app state, so the card leaves by itself once it clears, and the button
 * runs the flow that opens the words.
 */
import { PhraseDot } from "#features/security/words/nudge/phrase-nudge-card.tsx";
import { openRecoveryPhrase } from "#features/security/words/open-recovery-phrase.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./phrase-card.module.css";

/** Asks the user to save their recovery words, until they have. */
export function PhraseCard() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const save = useAction(() => openRecoveryPhrase(here));
  // The return comes after the last hook: React needs the same hooks in the same order on each
  // render, so leaving earlier would break the component when the flag changes.
  if (!useApp(({ recovery }) => recovery.phraseNeedsSaving)) return null;
  return (
    <section className={styles.card} data-testid="phrase-card">
      <div className={styles.title}>
        <PhraseDot />
        <Text as="h2">Save your 12 recovery words</Text>
      </div>
      <Text as="p">
        {`This account was made with one tap and its recovery words have not been saved yet. They are the only way back into it if this ${word} is lost or reset — nobody, not even Velmura, can recover it for you. The amber dot goes once they are saved.`}
      </Text>
      <VelmuraButtonBar>
        <VelmuraButton label="Save them now" icon="key" onPressed={save.run} testId="phrase-card-save" />
      </VelmuraButtonBar>
    </section>
  );
}
