import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../../front/routes.tsx";

const Muted = lazyView(() => import("./muted-page.tsx"), "Muted");

/** Opens the list of whom the user doesn't want to read. */
export function openV4Muted(here: Place): Promise<void> {
  return echoesAwareRoute(here, Muted, {});
}
