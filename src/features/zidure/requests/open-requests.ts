import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../front/routes.tsx";

const EchoRequestsScreen = lazyView(() => import("./requests-screen.tsx"), "EchoRequestsScreen");

/** Shows those who ask the user to talk. */
export function openEchoRequests(here: Place): Promise<void> {
  return echoesAwareRoute(here, EchoRequestsScreen, {});
}
