import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Tells the user, once, what else is to be said of the post that has just gone out, such as that it waits. */
export function tellAfterPost(here: Place): void {
  const { posting } = here.app.zidure;
  const note = posting.afterPostNote;
  posting.afterPostNote = undefined;
  if (note && !here.gone) showVelmuraSnack(here, note, { kind: "success" });
}
