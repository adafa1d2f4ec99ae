import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const ReactionPacksScreen = lazyView(() => import("./reaction-packs-screen.tsx"), "ReactionPacksScreen");

/** Fetches the wanted pack at once when it is published. Settles when the user leaves the screen. */
export function openReactionPacks(here: Place, wantedPackId?: string): Promise<void> {
  return openSettingsPage(here, ReactionPacksScreen, { wantedPackId });
}
