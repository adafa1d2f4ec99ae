import type { Words } from "../../language/lang.ts";
import { useLang } from "../../language/lang-scope.tsx";
import { Text, worded } from "../../text/text.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import styles from "./capsule.module.css";

interface VelmuraCapsuleProps {
  label: Words;
  icon?: IconName;
  count?: string | number | undefined;
  /** For one that is chosen from among others. */
  selected?: boolean;
  enabled?: boolean;
  compact?: boolean;
  /** Without it the icon has to be enough, where there is one. */
  showLabel?: boolean;
  onTap: () => void;
  testId?: string;
}

/** A filter among others, or a small thing to do. */
export function VelmuraCapsule({
  label,
  icon,
  count,
  selected,
  enabled = true,
  compact = false,
  showLabel = true,
  onTap,
  testId,
}: VelmuraCapsuleProps) {
  const lang = useLang();
  const labelled = showLabel || !icon;
  const hidden = labelled ? undefined : lang.say(label);
  return (
    <button
      type="button"
      className={styles.capsule}
      data-compact={compact}
      aria-pressed={selected}
      aria-label={hidden}
      data-tip={hidden}
      disabled={!enabled}
      data-testid={testId}
      onClick={onTap}
    >
      {icon && <Icon name={icon} size={18} />}
      {labelled && <Text {...worded(label)} maxLines={1} />}
      {count !== undefined && <span className={styles.count}>{count}</span>}
    </button>
  );
}
