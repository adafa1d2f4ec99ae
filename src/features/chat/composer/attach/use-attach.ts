import { attempt } from "#ui/attempt.ts";
import { useChatPlace, useVisitState } from "../../visit-scope.tsx";
import type * as Roads from "./roads.ts";

export type Road = (roads: typeof Roads, gates: Roads.Gates) => Promise<void>;

export const loadRoads = () => import("./roads.ts");

/** Starts an attachment in this chat: `attach((roads, gates) => roads.pasteMedia(gates))`. */
export function useAttach(): (road: Road) => void {
  const here = useChatPlace();
  const visit = useVisitState();
  return (road) =>
    attempt(here, async () => {
      const { opened } = here.app.pages;
      const roads = await loadRoads();
      // The user has gone to another chat, or the second click of a double click came before the first had opened anything.
      if (here.gone || here.app.pages.opened !== opened) return;
      await road(roads, new roads.Gates(here, visit));
    });
}
