import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";

const EchoScreen = lazyView(() => import("./echo-screen.tsx"), "EchoScreen");

/** Opens a private Varo by the id of its chat. */
export function openVaro(here: Place, chat: string): Promise<void> {
  return echoesRoute(here, EchoScreen, { chat });
}
