import type { IconName } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import styles from "./settings-choice.module.css";

/** The row above what there is to choose. */
export interface SettingsHeader {
  icon: IconName;
  title: Words;
  subtitle: Words;
  /** What holds for this computer. */
  note?: Words;
  danger?: boolean;
}

/** One of several values that a setting can have. */
export interface SettingsChoice<Value> {
  value: Value;
  label: string;
  /** For a label that names itself, as a language does. */
  verbatim?: boolean;
  subtitle?: string;
  icon?: IconName;
}

export function SettingsRadioMark({ selected }: { selected: boolean }) {
  return <span className={styles.mark} data-selected={selected} />;
}
