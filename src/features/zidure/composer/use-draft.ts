import { useCallback } from "react";
import { useSelected } from "#ui/app-scope.tsx";
import type { PostDraft } from "./post-draft.ts";

/** What a view shows of a draft, without waiting for a frame. */
export function useDraft<Draft extends PostDraft, T>(draft: Draft, select: (draft: Draft) => T): T {
  const subscribe = useCallback((draw: () => void) => draft.listen(draw), [draft]);
  return useSelected(subscribe, () => select(draft));
}
