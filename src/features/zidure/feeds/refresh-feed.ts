import type { V4Form } from "#records/zidure/form-limits.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Fetches a feed anew for a user who has asked for it. Gives whether anybody answered. */
export async function refreshFeed(here: Place, form: V4Form): Promise<boolean> {
  const { access, home } = here.app.zidure;
  const feed = home.feed(form);
  const answered = await feed.reload();
  // An empty feed says so itself.
  if (!answered && feed.rows.length > 0 && !here.gone)
    showVelmuraSnack(here, access.publicGate ?? "Couldn't refresh feed", { kind: "error" });
  return answered;
}
