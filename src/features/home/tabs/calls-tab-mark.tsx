import { tabs } from "#core/tabs.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import styles from "./tab-pages.module.css";

/** The icon of the Calls tab, with a dot while a missed call hasn't been seen. */
export function CallsTabMark({ selected }: { selected: boolean }) {
  const dotted = useApp(({ calls }) => calls.log.hasUnseenMissedCall);
  return (
    <span className={styles.marked}>
      <Icon name={selected ? "call" : "callOutlined"} />
      {dotted && <span className={styles.dot} data-testid={`tab-dot-${tabs.calls}`} />}
    </span>
  );
}
