import type { V4Form } from "#records/zidure/form-limits.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Fetches a feed anew for a user who has asked for it. Gives whether anybody answered. */
export async function refreshFeed(here: Place, form: V4Form): Promise<boolean> {
  const feed = here.app.zidure.home.feed(form);
  const answered = await feed.reload();
  // An empty feed says so itself.
  if (!answered && feed.rows.length > 0 && !here.gone)
    showVelmuraSnack(here, "Couldn't refresh feed", { kind: "error" });
  return answered;
}
