import { type ReactNode, useCallback, useEffect, useState } from "react";
import { useAppState } from "../app-scope.tsx";
import { type Paint, Painting } from "../theme/painting.tsx";
import { useTheme } from "../theme/themed.tsx";
import { useMedia } from "../use-media.ts";
import { paintVoiceWave } from "./voice-wave.ts";
import styles from "./voice-wave-avatar.module.css";

interface VoiceWaveAvatarProps {
  /** The avatar. */
  children: ReactNode;
  /** How loud it is, from 0 to 1. */
  level: number;
}

/** Whoever is being recorded, with their voice around them. */
export function VoiceWaveAvatar({ children, level }: VoiceWaveAvatarProps) {
  const { brand } = useTheme().colors;
  const phase = usePhase();
  const paint = useCallback<Paint>(
    (pen, width) => {
      const loudness = Math.min(Math.max(level, 0), 1);
      paintVoiceWave(pen, { phase, level: loudness, colour: brand, width });
    },
    [phase, level, brand],
  );
  return (
    <span className={styles.wave}>
      <span className={styles.rings}>
        <Painting paint={paint} />
      </span>
      {children}
    </span>
  );
}

/** Runs from 0 to 1 over and over, unless the user has asked for reduced motion. */
function usePhase(): number {
  const { testing } = useAppState().program.build;
  const still = useMedia("(prefers-reduced-motion: reduce)") || testing;
  const [phase, setPhase] = useState(0);
  useEffect(() => {
    if (still) return;
    let frame = requestAnimationFrame(function turn(now) {
      setPhase((now % 1600) / 1600);
      frame = requestAnimationFrame(turn);
    });
    return () => cancelAnimationFrame(frame);
  }, [still]);
  return phase;
}
