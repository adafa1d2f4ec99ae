import type { V4Form } from "#records/zidure/form-limits.ts";
import type { Place } from "#ui/over/place.ts";
import { openV4Composer } from "../composer/open-composer.ts";

/** Lets the user write a post, and shows it in their feed. */
export async function createPost(here: Place, form?: V4Form): Promise<void> {
  if (await openV4Composer(here, { form })) here.app.zidure.home.posted();
}
