/*
 * Draws a bar whose filled share goes to the style sheet as a custom property and to screen
 * readers as a number.
 */
import type { CSSProperties } from "react";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./brand-progress-bar.module.css";

interface BrandProgressBarProps {
  /** From 0 to 1; without one it runs until it is done. */
  value?: number | undefined;
  /**
   * In pixels.
   */
  height?: number;
  /** What is under way. */
  label: string;
}

export function BrandProgressBar({ value, height = 6, label }: BrandProgressBarProps) {
  const lang = useLang();
  // In percent with one decimal, held between 0 and 100: 0.1234 gives 123 / 10 = 12.3, and 1.4
  // gives 100.
  const done = value === undefined ? undefined : Math.round(Math.min(Math.max(value, 0), 1) * 1000) / 10;
  return (
    <div
      className={styles.bar}
      style={{ height, "--done": `${done}%` } as CSSProperties}
      data-running={done === undefined}
      role="progressbar"
      aria-label={lang.tx(label)}
      aria-valuenow={done}
    />
  );
}
