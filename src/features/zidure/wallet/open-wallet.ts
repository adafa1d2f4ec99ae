/*
 * Opens the wallet screen as a route from the given place; its module is fetched by dynamic
 * import.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";

const V4Wallet = lazyView(() => import("./wallet-screen.tsx"), "V4Wallet");

/** Opens the user's wallet. */
export function openWallet(here: Place): Promise<void> {
  return echoesRoute(here, V4Wallet, {});
}
