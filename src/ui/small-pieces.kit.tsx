/*
 * Renders expandable texts, progress bars and recovery words with fixed sample data. Only the
 * recovery words have state here, namely whether they are revealed.
 */
import { useState } from "react";
import { BrandProgressBar } from "./brand/brand-progress-bar.tsx";
import styles from "./kit/kit.module.css";
import { ExpandableText } from "./text/expandable-text.tsx";
import { RecoveryWords } from "./text/recovery-words.tsx";

const words = "abandon ability able about above absent absorb abstract absurd abuse access accident".split(
  " ",
);
/**
 * The space at the end keeps the sentences apart when the text is repeated.
 */
const explanation =
  "Nobody but you and the people you write to can read what you say, and Velmura doesn't know who they are. ";

export function Explanations() {
  return (
    <div className={styles.column}>
      <ExpandableText text="A short one." />
      <ExpandableText text={explanation.repeat(3)} />
    </div>
  );
}

export function ProgressBars() {
  // The three cases are a value between 0 and 1, one beyond 1, and none at all.
  return (
    <div className={styles.column}>
      <BrandProgressBar value={0.3} label="Restoring" />
      <BrandProgressBar value={1.4} height={5} label="Restored" />
      <BrandProgressBar label="Looking for it" />
    </div>
  );
}

export function SecretWords() {
  // Only ever goes from false to true, so the words stay revealed until this is mounted anew.
  const [revealed, setRevealed] = useState(false);
  return (
    <RecoveryWords
      words={words}
      revealed={revealed}
      onReveal={() => setRevealed(true)}
      revealTitle="Tap to reveal"
      revealHint="Make sure no one is watching"
    />
  );
}
