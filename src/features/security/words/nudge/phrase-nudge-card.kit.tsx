/*
 * Shows the reminder card and the dot, each by itself.
 */
import { PhraseDot, PhraseNudgeCard } from "./phrase-nudge-card.tsx";

export function PhraseNudge() {
  return <PhraseNudgeCard />;
}

export function UnsavedPhrase() {
  return <PhraseDot />;
}
