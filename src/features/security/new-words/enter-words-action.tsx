import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { runEnterWordsFlow } from "./enter-words-flow.ts";

/** Stands below what can't be done on a device that was left behind when the account moved. Others show nothing there. */
export function EnterWordsAction() {
  const here = usePlace();
  const isBehind = useApp(({ newWords }) => newWords.keysOutdated);
  const { busy, run } = useAction(async () => tellOutcome(here, await runEnterWordsFlow(here)));
  return isBehind && <VelmuraRowAction label="Enter the new words" busy={busy} onTap={run} />;
}
