import { useEffect } from "react";
import { useApp } from "#ui/app-scope.tsx";

/** Closes what is there for the group's call alone, once that is over. */
export function useGroupCallEnd(close: () => void): void {
  const isOver = useApp(({ calls }) => calls.group.current === undefined);
  useEffect(() => {
    if (isOver) close();
  }, [close, isOver]);
}
