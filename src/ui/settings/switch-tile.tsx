import { type ReactNode, useId } from "react";
import { ScallopClipper } from "../avatars/scallop.tsx";
import { Icon } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import styles from "./switch-tile.module.css";

/** Whether something is on. It is part of a row, which can be tapped and says the same to those who don't see it. */
export function OnOffBadge({
  on,
  enabled = true,
  testId,
}: {
  on: boolean;
  enabled?: boolean;
  testId?: string | undefined;
}) {
  return (
    <span
      className={styles.badge}
      data-on={on}
      data-enabled={enabled}
      data-testid={testId}
      aria-hidden="true"
    >
      <ScallopClipper size={30}>
        <span className={styles.seal}>
          <Icon name={on ? "check" : "block"} size={16} />
        </span>
      </ScallopClipper>
      <Text className={styles.word}>{on ? "ON" : "OFF"}</Text>
    </span>
  );
}

interface VelmuraSwitchTileProps {
  title: Words;
  subtitle?: Words | undefined;
  /** The subtitle warns. */
  danger?: boolean;
  /** A further line below the subtitle. */
  note?: Words | undefined;
  value: boolean;
  /** Without it the tile can be read, but not changed. */
  onChanged?: ((value: boolean) => void) | undefined;
  /** Stands before the texts; usually an `IconOrb`. */
  secondary?: ReactNode;
  /** Pages that have room at their sides give none here. */
  contentPadding?: string | number;
  testId?: string | undefined;
}

/** A setting that is on or off. Its texts are never cut. */
export function VelmuraSwitchTile({
  title,
  subtitle,
  danger = false,
  note,
  value,
  onChanged,
  secondary,
  contentPadding = "0 16px",
  testId,
}: VelmuraSwitchTileProps) {
  const titleId = useId();
  const subtitleId = useId();
  return (
    <button
      type="button"
      className={styles.tile}
      style={{ padding: contentPadding }}
      role="switch"
      aria-checked={value}
      aria-labelledby={titleId}
      aria-describedby={subtitle && subtitleId}
      disabled={!onChanged}
      data-testid={testId}
      onClick={() => onChanged?.(!value)}
    >
      <span className={styles.row}>
        {secondary && <span className={styles.secondary}>{secondary}</span>}
        <span className={styles.texts}>
          <Text {...worded(title)} id={titleId} className={styles.title} />
          {subtitle && (
            <Text {...worded(subtitle)} id={subtitleId} className={styles.subtitle} data-danger={danger} />
          )}
          {note && <Text {...worded(note)} className={styles.subtitle} />}
        </span>
        <OnOffBadge on={value} enabled={onChanged !== undefined} />
      </span>
    </button>
  );
}
