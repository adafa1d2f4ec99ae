import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { postAside } from "./post-all.ts";

const StoryComposer = lazyView(() => import("./story-composer.tsx"), "StoryComposer");

/** Lets the user make a new Vazad. It is posted here, since the sheet answers once, while a second click still finds its button. */
export async function showStoryComposer(here: Place): Promise<void> {
  const posts = await showVelmuraModal(here, StoryComposer, {
    opener: here,
    words: here.app.flashes.posting.takeUnkept(),
  });
  if (posts) postAside(here.app, posts);
}
