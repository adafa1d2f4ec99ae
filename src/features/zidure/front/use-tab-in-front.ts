import { useApp } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";

/** Whether the user has the tab before them in which this view stands. A thread of it, or another page, may lie above. */
export function useTabInFront(): boolean {
  const { area } = usePlace();
  return useApp(({ pages }) => area === undefined || area === pages.area);
}
