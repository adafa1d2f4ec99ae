import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Tells the user that the message was removed while its menu or dialog was open. */
export function showGone(here: Place): void {
  showVelmuraSnack(here, "That message is no longer in this chat.");
}
