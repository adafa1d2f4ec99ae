import { useTheme } from "#ui/theme/themed.tsx";
import styles from "./faces.module.css";

/** For light and for dark windows. */
const tones = [
  ["#6a3fd6", "#b39dff"],
  ["#1f63c2", "#7eb6ff"],
  ["#0b7a70", "#5fd6c4"],
  ["#2e7d32", "#8bd98f"],
  ["#b35500", "#ffb06b"],
  ["#c2185b", "#ff8ab8"],
  ["#c62828", "#ff8a80"],
  ["#3949ab", "#9fa8ff"],
] as const;

interface V4WaveLettersProps {
  /** The first four of a mark. */
  letters: string;
  /** As `v4MarkTone` gives it. */
  tone: number;
  size: number;
  testId?: string;
}

/** The letters of somebody who writes under a mark, in colours by which neighbours are told apart. */
export function V4WaveLetters({ letters, tone, size, testId }: V4WaveLettersProps) {
  const isDark = useTheme().tokens.palette.brightness === "dark";
  return (
    <span className={styles.waves} style={{ fontSize: size }} data-testid={testId}>
      {[...letters].map((letter, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a letter is only its place
        <span key={at} style={{ color: tones[(tone + 3 * at) & 7]?.[isDark ? 1 : 0] }}>
          {letter}
        </span>
      ))}
    </span>
  );
}
