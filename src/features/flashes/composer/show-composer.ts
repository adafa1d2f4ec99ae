import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";

const StoryComposer = lazyView(() => import("./story-composer.tsx"), "StoryComposer");

/** Lets the user make a new Vazad. */
export function showStoryComposer(here: Place): Promise<void> {
  return showVelmuraModal(here, StoryComposer, { opener: here });
}
