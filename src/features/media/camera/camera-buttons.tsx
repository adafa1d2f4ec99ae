import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { TipButton, type TipButtonProps } from "#ui/over/notices/tip-button.tsx";
import styles from "./camera-buttons.module.css";
import type { CaptureKind } from "./camera-choices.ts";

/** A round button, as large as its place in the row of controls, and 42 px elsewhere. */
export function RoundButton({ icon, children, ...button }: { icon?: IconName } & TipButtonProps) {
  return (
    <TipButton className={styles.round} {...button}>
      {icon ? <Icon name={icon} size={24} /> : children}
    </TipButton>
  );
}

interface CaptureButtonProps {
  kind: CaptureKind;
  /** A video is being recorded. */
  active?: boolean;
  enabled: boolean;
  onTap: () => void;
}

/** The button that takes a photo or a video. It keeps the focus while it isn't enabled, so that the key which starts a video also stops it. */
export function CaptureButton({ kind, active = false, enabled, onTap }: CaptureButtonProps) {
  const isPhoto = kind === "photo";
  const videoLabel = active ? "Stop recording" : "Record video";
  return (
    <TipButton
      label={isPhoto ? "Take photo" : videoLabel}
      className={styles.shutter}
      aria-disabled={!enabled}
      data-kind={kind}
      data-active={active}
      data-testid={`camera-${kind}-btn`}
      onClick={() => enabled && onTap()}
    >
      <span className={styles.ring} data-testid={`camera-${kind}-inner`}>
        <span className={styles.core}>{isPhoto && <Icon name="photoCamera" size={24} />}</span>
      </span>
    </TipButton>
  );
}
