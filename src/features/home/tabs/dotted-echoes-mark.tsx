import { tabs } from "#core/tabs.ts";
import { useApp } from "#ui/app-scope.tsx";
import { EchoesTabMark } from "./echoes-tab-mark.tsx";
import styles from "./tab-pages.module.css";

/** The icon of the Zidure tab, with a dot while there is something new. */
export function DottedEchoesMark() {
  const dotted = useApp(({ zidure }) => zidure.activity.hasEchoActivity);
  return (
    <span className={styles.marked}>
      <EchoesTabMark />
      {dotted && <span className={styles.dot} data-testid={`tab-dot-${tabs.echoes}`} />}
    </span>
  );
}
