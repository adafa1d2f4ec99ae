import { useCallback } from "react";
import type { ChangeNotifier } from "#core/change-notifier.ts";
import { useSelected } from "#ui/app-scope.tsx";

/** What a view shows of something that is being written, without waiting for a frame. */
export function useDraft<Draft extends ChangeNotifier, T>(draft: Draft, select: (draft: Draft) => T): T {
  const subscribe = useCallback((draw: () => void) => draft.listen(draw), [draft]);
  return useSelected(subscribe, () => select(draft));
}
