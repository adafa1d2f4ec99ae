import type { ReactNode } from "react";
import styles from "./scallop.module.css";
import { scallopPath } from "./scallop.ts";

/** One shape for avatars of all sizes. The window has it once, and they refer to it. */
export function ScallopShape() {
  return (
    <svg className={styles.shape} aria-hidden="true">
      <defs>
        <path id="scallop-edge" d={scallopPath(1, 1)} vectorEffect="non-scaling-stroke" />
        <clipPath id="scallop" clipPathUnits="objectBoundingBox">
          <use href="#scallop-edge" />
        </clipPath>
      </defs>
    </svg>
  );
}

interface ScallopProps {
  size: number;
  children: ReactNode;
}

/** Cuts what is in it to the shape of an avatar. */
export function ScallopClipper({ size, children }: ScallopProps) {
  return (
    <span className={styles.clip} style={{ width: size, height: size }}>
      {children}
    </span>
  );
}

/** Any picture in the frame of an avatar. */
export function ScallopFrame({ size, children }: ScallopProps) {
  const line = Math.min(Math.max(size * 0.02625, 0.75), 1.2);
  return (
    <span className={styles.frame}>
      <ScallopClipper size={size}>{children}</ScallopClipper>
      <svg
        className={styles.edge}
        style={{ inset: line / 2, width: size - line, height: size - line, strokeWidth: line }}
        viewBox="0 0 1 1"
        aria-hidden="true"
      >
        <use href="#scallop-edge" />
      </svg>
    </span>
  );
}
