import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";

const PrivateThread = lazyView(() => import("./private-thread.tsx"), "PrivateThread");

/** Opens a post of a private Varo with all its replies. */
export function openPrivateThread(here: Place, chat: string, post: string): Promise<void> {
  return echoesRoute(here, PrivateThread, { chat, post });
}
