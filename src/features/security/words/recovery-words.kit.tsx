/*
 * Shows the word list with twelve sample words, hidden until the veil is tapped, and keeps the
 * revealed state that `RecoveryWords` leaves to its parent.
 */
import { useState } from "react";
import { RecoveryWords } from "./recovery-words.tsx";

const words = "abandon ability able about above absent absorb abstract absurd abuse access accident".split(
  " ",
);

export function SecretWords() {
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
