import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";

const StoryViewer = lazyView(() => import("./story-viewer.tsx"), "StoryViewer");

/** Shows what an author has posted; the user's own for an empty one. It begins with `first`, or else with the oldest. */
export async function openStoryViewer({ app, layer }: Place, author: string, first?: string): Promise<void> {
  // A double click asks twice before the first has covered what was clicked.
  if (!app.pages.isOpen(StoryViewer)) await app.pages.open(StoryViewer, { author, first }, { layer }).answer;
}
