import { useCallback } from "react";
import { useSelected } from "#ui/app-scope.tsx";
import type { PublicDraft } from "./public-draft.ts";

/** What a view shows of a draft, without waiting for a frame. */
export function useDraft<T>(draft: PublicDraft, select: (draft: PublicDraft) => T): T {
  const subscribe = useCallback((draw: () => void) => draft.listen(draw), [draft]);
  return useSelected(subscribe, () => select(draft));
}
