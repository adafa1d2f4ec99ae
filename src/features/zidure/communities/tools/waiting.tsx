import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import styles from "./tools.module.css";

/** Stands for a list that is being fetched for the first time. */
export function Waiting() {
  return (
    <div className={styles.waiting}>
      <ProgressRing size={28} label="Loading…" />
    </div>
  );
}
