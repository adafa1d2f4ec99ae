import { useEffect } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { useTabInFront } from "../front/use-tab-in-front.ts";

interface Feed {
  readonly isEmpty: boolean;
  /** Puts what has come of those whom the user follows among the others. */
  addNew(): void;
}

/** What the dot that leads here tells of is here, and the dot has done its part. */
export function useNew(feed: Feed): void {
  const { program, zidure } = useAppState();
  const { front } = program.platform;
  const awake = useSelected(front.follow, () => front.visible);
  const isSeen = useInSight() && awake;
  const isOpened = useTabInFront();
  useEffect(() => {
    if (isOpened) feed.addNew();
  }, [feed, isOpened]);
  useEffect(() => {
    if (!isSeen) return;
    // While somebody reads, nothing moves.
    return zidure.posts.followNew(() => feed.isEmpty && feed.addNew());
  }, [feed, isSeen, zidure]);
}
