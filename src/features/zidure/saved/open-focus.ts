/*
 * Opens the screen of collections, whose code is loaded lazily so that callers don't pull it in
 * themselves.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";

const V4FocusScreen = lazyView(() => import("./focus-screen.tsx"), "V4FocusScreen");

/** Opens the user's collections of posts. */
export async function openV4Focus(here: Place): Promise<void> {
  await echoesRoute(here, V4FocusScreen, {});
}
