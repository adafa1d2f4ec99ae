import { useCallback, useEffect } from "react";
import type { ChangeNotifier } from "#core/change-notifier.ts";
import { useSelected } from "#ui/app-scope.tsx";
import { useAskBeforeClosing } from "#ui/use-ask-before-closing.tsx";
import type { KeptDraft } from "./kept-draft.ts";

/** What a view shows of something that is being written, without waiting for a frame. */
export function useDraft<Draft extends ChangeNotifier, T>(draft: Draft, select: (draft: Draft) => T): T {
  const subscribe = useCallback((draw: () => void) => draft.listen(draw), [draft]);
  return useSelected(subscribe, () => select(draft));
}

/** Keeps what is written on this page, for as long as that is open and afterwards. */
export function useKeptDraft(draft: KeptDraft): void {
  useAskBeforeClosing(useDraft(draft, ({ isUnderWay }) => isUnderWay));
  useEffect(() => {
    draft.begin();
    return () => draft.end();
  }, [draft]);
}
