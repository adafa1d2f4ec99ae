import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./page-notes.module.css";

/** In the place of what a page will show. */
export function Loading() {
  return (
    <div className={styles.note}>
      <ProgressRing size={36} stroke={3} label="Loading…" />
    </div>
  );
}

/** Stands in the place of a Flash that can't be loaded. */
export function CannotLoad() {
  return (
    <div className={styles.note}>
      <Text>Couldn't load this story</Text>
    </div>
  );
}
