import { useCallback } from "react";
import type { AppState } from "#core/hall.ts";
import { useApp, useAppState, useSelected } from "../app-scope.tsx";

/** `useApp` for a view that shows whether this person is online, which changes without the rest being told. */
export function useAppWithPresence<T>(account: string | undefined, select: (app: AppState) => T): T {
  const { presence } = useAppState();
  const subscribe = useCallback(
    (draw: () => void) => (account ? presence.watch(account, draw) : () => {}),
    [presence, account],
  );
  useSelected(subscribe, () => presence.presenceFor(account));
  return useApp(select);
}
