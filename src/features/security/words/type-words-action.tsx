import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { openTypeWords } from "./open-type-words.ts";

/** Stands below what a device says that misses the words. */
export function TypeWordsAction() {
  const here = usePlace();
  const { busy, run } = useAction(() => openTypeWords(here));
  return <VelmuraRowAction label="Type my 12 words" busy={busy} onTap={run} />;
}
