import { openRecoveryPhrase } from "#features/security/words/open-recovery-phrase.ts";
import { openTypeWords } from "#features/security/words/open-type-words.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";

/** Shows the words on the old device, and takes them on the new one. In between, the user carries them. */
export function WordsButton({ isOld, kind }: { isOld: boolean; kind?: "secondary" | undefined }) {
  const here = usePlace();
  const { busy, run } = useAction(() => (isOld ? openRecoveryPhrase(here) : openTypeWords(here)));
  return (
    <VelmuraButton
      label={isOld ? "Show my 12 words" : "Type my 12 words"}
      {...(kind && { kind })}
      busy={busy}
      onPressed={run}
    />
  );
}
