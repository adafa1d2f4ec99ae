/*
 * Watches the widths of a box and its content, and sets the scale on the element itself, without
 * rendering again.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import styles from "./fitted.module.css";

/** One line that becomes smaller where it has too little room, and is never cut. */
export function Fitted({ children }: { children: ReactNode }) {
  const box = useRef<HTMLSpanElement>(null);
  const content = useRef<HTMLSpanElement>(null);

  useLayoutEffect(() => {
    const [outer, inner] = [box.current, content.current];
    if (!outer || !inner) return;
    const observer = new ResizeObserver(() => {
      // Scaling leaves offsetWidth as it was, so the result doesn't set off the observer again. A
      // box of 150 around 200 gives 0.75, and a wider box stops at 1.
      inner.style.scale = `${Math.min(1, outer.clientWidth / inner.offsetWidth)}`;
    });
    observer.observe(outer);
    observer.observe(inner);
    return () => observer.disconnect();
  }, []);

  return (
    <span ref={box} className={styles.box}>
      <span ref={content} className={styles.content}>
        {children}
      </span>
    </span>
  );
}
