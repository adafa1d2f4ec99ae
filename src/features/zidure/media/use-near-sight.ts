import { type RefObject, useEffect, useState } from "react";

/** Whether an element is in the window or will soon be scrolled into it. Other views may cover it. */
export function useNearSight(element: RefObject<Element | null>): boolean {
  const [near, setNear] = useState(false);
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver(
      (seen) => setNear(seen.at(-1)?.isIntersecting ?? false),
      // Without a scroller of its own a margin would count for the window alone, in which nothing scrolls.
      { root: element.current.closest("[data-scrolls]"), rootMargin: "600px 0px" },
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return near;
}
