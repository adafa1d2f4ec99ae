import { type ReactNode, useLayoutEffect, useRef } from "react";
import styles from "./fitted.module.css";

interface FittedProps {
  /** Where the line stays while it becomes smaller. */
  from?: "start" | "middle";
  children: ReactNode;
}

/** One line that becomes smaller where it has too little room, and is never cut. */
export function Fitted({ from = "middle", children }: FittedProps) {
  const box = useRef<HTMLSpanElement>(null);
  const content = useRef<HTMLSpanElement>(null);

  useLayoutEffect(() => {
    const outer = box.current;
    const inner = content.current;
    if (!outer || !inner) return;
    const observer = new ResizeObserver(() => {
      inner.style.scale = `${Math.min(1, outer.clientWidth / inner.offsetWidth)}`;
    });
    observer.observe(outer);
    observer.observe(inner);
    return () => observer.disconnect();
  }, []);

  return (
    <span ref={box} className={styles.box} data-from={from}>
      <span ref={content} className={styles.content}>
        {children}
      </span>
    </span>
  );
}
