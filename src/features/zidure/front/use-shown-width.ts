import { type RefObject, useLayoutEffect, useState } from "react";

/** How wide an element is, or was when it was last shown. */
export function useShownWidth(element: RefObject<HTMLElement | null>, shown: boolean): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!shown || !element.current) return;
    const measure = () => setWidth(element.current?.parentElement?.clientWidth ?? 0);
    measure();
    const observer = new ResizeObserver(measure);
    if (element.current.parentElement) observer.observe(element.current.parentElement);
    return () => observer.disconnect();
  }, [element, shown]);
  return width;
}
