import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { VaroDraftOptions } from "./varo-draft.ts";

const PostComposer = lazyView(() => import("./post-composer.tsx"), "PostComposer");

export interface PostComposerResult {
  readonly posted: boolean;
  /** As whom the user posts there from now on. */
  readonly asVoice: boolean;
}

/** Lets the user write a post with more to it than words. */
export async function showPostComposer(here: Place, options: VaroDraftOptions): Promise<PostComposerResult> {
  // A stray tap beside it would lose all that was written.
  const result = await showVelmuraModal<VaroDraftOptions, PostComposerResult>(here, PostComposer, options, {
    isDismissible: false,
  });
  return result ?? { posted: false, asVoice: options.asVoice };
}
