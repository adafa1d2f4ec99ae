import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

/** The message went while the user was making up their mind. */
export function showGone(here: Place): void {
  showVelmuraSnack(here, "That message is no longer in this chat.");
}
