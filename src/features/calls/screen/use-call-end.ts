import { useEffect } from "react";
import { useApp } from "#ui/app-scope.tsx";

/** Closes what is there for the call alone, once that is over. */
export function useCallEnd(close: () => void): void {
  const isOver = useApp(({ calls }) => !calls.engine.live && !calls.group.current);
  useEffect(() => {
    if (isOver) close();
  }, [close, isOver]);
}
