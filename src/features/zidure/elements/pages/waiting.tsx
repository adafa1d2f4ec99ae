import { useApp } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { V4Empty } from "./v4-empty.tsx";
import styles from "./waiting.module.css";

/** Stands for a list that is being fetched for the first time, or couldn't be had. */
export function Waiting({ busy = true }: { busy?: boolean }) {
  const gate = useApp(({ zidure }) => zidure.access.publicGate);
  if (!busy)
    return (
      <V4Empty
        icon="cloudOff"
        title="Could not load"
        text={gate ?? "Could not read them just now. Try again in a moment."}
      />
    );
  return (
    <div className={styles.waiting}>
      <ProgressRing size={28} label="Loading…" />
    </div>
  );
}
