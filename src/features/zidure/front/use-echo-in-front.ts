import { useEffect } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";

/**
 * For a page with the posts of an echo, or with what has come of them: while the user has it before them, nobody needs to tell
 * them what is new there.
 */
export function useEchoInFront(id: string | undefined): void {
  const { posts } = useAppState().zidure;
  const isSeen = useInSight();
  useEffect(() => {
    if (!isSeen) return;
    posts.echoInFront = id;
    return () => {
      if (posts.echoInFront === id) posts.echoInFront = undefined;
    };
  }, [id, isSeen, posts]);
}
