import { useEffect, useState } from "react";
import { useApp } from "#ui/app-scope.tsx";

/** Closes what is there for this call alone, once that is over, also when the next one has begun by then. */
export function useCallEnd(close: () => void): void {
  const current = useApp(({ calls }) => calls.live?.recordsKey);
  const [own] = useState(current);
  const isOver = own === undefined || current !== own;
  useEffect(() => {
    if (isOver) close();
  }, [close, isOver]);
}
