/*
 * Shows the bar part full, with a value above 1, which is held to 100 %, and without one.
 */
import styles from "../kit/kit.module.css";
import { BrandProgressBar } from "./brand-progress-bar.tsx";

export function ProgressBars() {
  return (
    <div className={styles.column}>
      <BrandProgressBar value={0.3} label="Restoring" />
      <BrandProgressBar value={1.4} height={5} label="Restored" />
      <BrandProgressBar label="Looking for it" />
    </div>
  );
}
