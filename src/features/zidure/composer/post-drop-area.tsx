import { type ReactNode, useEffect, useEffectEvent } from "react";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { addBrought } from "./media-tools.ts";
import type { PostDraft } from "./post-draft.ts";

interface PostDropAreaProps {
  draft: PostDraft;
  /** It takes no clips. */
  picturesOnly?: boolean;
  /** What the composer was opened with. */
  brought?: Transferred | undefined;
  children: ReactNode;
}

/** Around a post that is being written: what is dropped on it or pasted is attached. */
export function PostDropArea({ draft, picturesOnly = false, brought, children }: PostDropAreaProps) {
  const here = usePlace();
  const add = (brought: Transferred) =>
    attempt(here, () => addBrought(here, draft, brought, picturesOnly ? "image" : undefined));
  const addFirst = useEffectEvent(add);
  useEffect(() => {
    if (brought) addFirst(brought);
  }, [brought]);
  return (
    <DropZoneArea enabled label="Add to your post" onDrop={add} onPaste={add}>
      {children}
    </DropZoneArea>
  );
}
