import { useLayoutEffect, useState } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useHoldsRow } from "#ui/lists/held-row.tsx";
import { Player, type PlayerOptions, type PlayerState } from "./player.ts";

/** A player for this view, whose element takes `ref={player.attach}`. A new source counts from the next load on. */
export function usePlayer(options: PlayerOptions): [Player, PlayerState] {
  const app = useAppState();
  const [player] = useState(() => new Player(app, options));
  useLayoutEffect(() => {
    player.options = options;
  });
  const state = useSelected(player.listen, () => player.state);
  // What sounds goes on while the user reads elsewhere in the list.
  useHoldsRow(state.playing || state.starting);
  return [player, state];
}
