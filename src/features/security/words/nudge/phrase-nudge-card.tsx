import { ReminderCard } from "#ui/elements/reminder-card.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { openRecoveryPhrase } from "../open-recovery-phrase.ts";
import styles from "./phrase-nudge-card.module.css";

/** Reminds people once more of the words that they haven't saved. */
export function PhraseNudgeCard() {
  const here = usePlace();
  const save = useAction(() => openRecoveryPhrase(here));
  const dismiss = useAction(() => here.app.onboarding.dismissPhraseNudge());
  return (
    <ReminderCard
      icon="key"
      warns
      title="Save your 12 words"
      text="They are your account, and nobody can reset them for you — not even us. Settings → Account → Recovery phrase."
      action={{ label: "Save them now", onTap: save.run }}
      onClose={dismiss.run}
    />
  );
}

/** Marks where the words wait to be saved. */
export function PhraseDot() {
  return <span className={styles.dot} />;
}
