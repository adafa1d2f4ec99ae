/*
 * Opens the history as a page whose code is imported on demand, and settles with that page's
 * answer.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";

const StoryHistoryScreen = lazyView(() => import("./history-screen.tsx"), "StoryHistoryScreen");

/** All that the user has posted. */
export async function openStoryHistory({ app, layer }: Place): Promise<void> {
  await app.pages.open(StoryHistoryScreen, {}, { layer }).answer;
}
