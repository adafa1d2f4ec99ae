/*
 * Draws a small label with a sign before its text and, if `link` is given, a button after it. The
 * chip keeps no state; `look` only reaches the styles, and `signOf` turns the sign into what is
 * drawn.
 */
import type { ReactNode } from "react";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./status-chip.module.css";

export interface StatusChipProps {
  look: "neutral" | "brand" | "danger";
  /** "busy" turns, and "recording" is a dot that pulses. */
  sign: IconName | "busy" | "recording";
  text: Words;
  link?: { label: string; onTap: () => void } | undefined;
}

/** One thing that is going on in a call. */
export function StatusChip({ look, sign, text, link }: StatusChipProps) {
  return (
    <div className={styles.chip} data-look={look}>
      <span className={styles.sign}>{signOf(sign)}</span>
      <Text {...worded(text)} />
      {link && (
        <button type="button" className={styles.link} onClick={link.onTap}>
          <Text>{link.label}</Text>
        </button>
      )}
    </div>
  );
}

/**
 * The two signs that aren't icon names must be dealt with first, as whatever is left goes to Icon
 * as a name. Another special sign needs its own branch before that.
 */
function signOf(sign: StatusChipProps["sign"]): ReactNode {
  if (sign === "busy") return <ProgressRing size={12} stroke={1.6} />;
  return sign === "recording" ? <span className={styles.recDot} /> : <Icon name={sign} size={14} />;
}
