import { useLang } from "../language/lang-scope.tsx";
import styles from "./progress-ring.module.css";

interface ProgressRingProps {
  size: number;
  stroke?: number;
  /** Only where nothing else says what is being waited for. */
  label?: string;
}

/** Turns while something is under way, in the colour of the text around it. */
export function ProgressRing({ size, stroke = 2, label }: ProgressRingProps) {
  const lang = useLang();
  const named = label ? { role: "progressbar", "aria-label": lang.tx(label) } : { "aria-hidden": true };
  return (
    <span className={styles.ring} style={{ width: size, height: size, borderWidth: stroke }} {...named} />
  );
}
