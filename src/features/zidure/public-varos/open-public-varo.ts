import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";

const PublicVaroScreen = lazyView(() => import("./public-varo-screen.tsx"), "PublicVaroScreen");

/** Opens what the user follows in public, to which a notice leads: an @handle, or a Varo of the older kind. */
export function openPublicVaro(here: Place, echo: string): Promise<void> {
  return echoesRoute(here, PublicVaroScreen, { id: echo });
}
