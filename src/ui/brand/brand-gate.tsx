import { type ReactNode, useState } from "react";
import { GradientButton } from "../elements/buttons/buttons.tsx";
import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import styles from "./brand-gate.module.css";
import { BrandProgressBar } from "./brand-progress-bar.tsx";
import { type MascotMood, mascotAsset, stickerAddress } from "./mascot.ts";
import { VelmuraLogo } from "./velmura-logo.tsx";

interface BrandGateProps {
  mascot: MascotMood;
  title: string;
  message: Words;
  actionLabel?: string;
  onAction?: () => void;
  busy?: boolean;
  /** From 0 to 1, or below 0 where nobody knows how far it is. */
  progress?: number | undefined;
  progressLabel?: string | undefined;
  footnote: string;
  /** More to read or to choose, below the button. */
  extra?: ReactNode;
}

/** Takes the whole window where one can't go on, and says why. It belongs into a layer of its own, which has no way back. */
export function BrandGate({
  mascot,
  title,
  message,
  actionLabel,
  onAction,
  busy = false,
  progress,
  progressLabel,
  footnote,
  extra,
}: BrandGateProps) {
  const [broken, setBroken] = useState(false);
  return (
    <main className={styles.gate}>
      <div className={styles.column}>
        <VelmuraLogo size={44} />
        <div className={styles.mascot}>
          {broken ? (
            <VelmuraLogo size={72} />
          ) : (
            <img src={stickerAddress(mascotAsset(mascot))} alt="" onError={() => setBroken(true)} />
          )}
        </div>
        <Text as="h1">{title}</Text>
        <Text {...worded(message)} as="p" />
        {progress !== undefined && (
          <div className={styles.progress}>
            <BrandProgressBar value={progress < 0 ? undefined : progress} label={progressLabel ?? title} />
            {progressLabel && <Text as="p">{progressLabel}</Text>}
          </div>
        )}
        {actionLabel && (
          <div className={styles.action}>
            <GradientButton label={actionLabel} icon="arrowForward" busy={busy} onTap={onAction} />
          </div>
        )}
        {extra && <div className={styles.extra}>{extra}</div>}
        <Text as="p" className={styles.footnote}>
          {footnote}
        </Text>
      </div>
    </main>
  );
}
