/*
 * Draws the rows of the sound picker: a radio row for a sound, with a play button if it can be
 * heard, and a button row that leads to the user's own files. The rows keep no state; the sheet
 * says what is selected, playing or busy, and hears of taps through callbacks. A change in one of
 * them therefore shows only after the sheet renders again.
 */
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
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
  /**
   * Turns the play button into a stop button. It has no effect without `onPlay`.
   */
  playing?: boolean;
  onTap: () => void;
  /** Silence has nothing to listen to. */
  onPlay?: (() => void) | undefined;
  testId?: string;
}

/** One of the sounds that there are to choose from. */
export function SoundRow({
  group,
  label,
  subtitle,
  selected,
  playing,
  onTap,
  onPlay,
  testId,
}: SoundRowProps) {
  // The radio shows what `selected` says and listens for clicks instead of changes, so a tap on
  // the row that is already selected is reported too. The play button stands outside the label, or
  // playing a sound would also choose it.
  return (
    <div className={styles.row} data-testid={testId}>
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

/** Leads to the file chooser. */
export function TrackPickRow({ label, busy, onTap }: { label: string; busy: boolean; onTap: () => void }) {
  // The ring has the size of the icon that it replaces, so the text beside it stays put.
  return (
    <div className={styles.row}>
      <button type="button" className={styles.choice} data-testid="sound-track-pick" onClick={onTap}>
        {busy ? <ProgressRing size={22} stroke={2} /> : <Icon name="libraryMusic" size={22} />}
        <span className={styles.texts}>
          <Text>{label}</Text>
          <Text className={styles.subtitle}>Any audio file on this device</Text>
        </span>
      </button>
    </div>
  );
}
