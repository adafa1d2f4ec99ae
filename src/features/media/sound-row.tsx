import { IconButton } from "#ui/elements/icon-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./sound-row.module.css";

interface SoundRowProps {
  /** A name that only the rows of one choice share. */
  group: string;
  label: Words;
  subtitle?: Words | undefined;
  selected: boolean;
  playing?: boolean;
  onTap: () => void;
  /** Silence has nothing to listen to. */
  onPlay?: (() => void) | undefined;
}

/** One of the sounds that there are to choose from. */
export function SoundRow({ group, label, subtitle, selected, playing, onTap, onPlay }: SoundRowProps) {
  return (
    <div className={styles.row}>
      <label className={styles.choice} data-dense={!subtitle}>
        <input type="radio" name={group} checked={selected} readOnly onClick={onTap} />
        <SettingsRadioMark selected={selected} />
        <span className={styles.texts}>
          <Text {...worded(label)} />
          {subtitle && <Text {...worded(subtitle)} className={styles.subtitle} />}
        </span>
      </label>
      {onPlay && (
        <IconButton
          icon={playing ? "stop" : "playArrow"}
          size={22}
          label={playing ? "Stop" : "Play"}
          className={styles.play}
          onClick={onPlay}
        />
      )}
    </div>
  );
}
