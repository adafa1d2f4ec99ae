import { type ReactNode, useCallback, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { useAppState } from "../app-scope.tsx";
import styles from "./ambient-background.module.css";
import { type Colour, css, withAlpha } from "./colour.ts";
import { type Paint, Painting } from "./painting.tsx";
import { newParticles, paintParticles } from "./particles.ts";
import { useTheme } from "./themed.tsx";

interface AmbientBackgroundProps {
  /** Nothing moves. */
  still: boolean;
  /** Dimmed. */
  calm: boolean;
  children: ReactNode;
}

/** The ground of the whole window. Light themes glow softly in the corners, and a little dust drifts through them. */
export function AmbientBackground({ still, calm, children }: AmbientBackgroundProps) {
  const { tokens, colors } = useTheme();
  const strength = tokens.glow * (calm ? 0.28 : 1);
  return (
    <div className={styles.ambient}>
      <div className={styles.ground} style={{ backgroundImage: glows(colors.brand, strength) }} />
      {strength > 0 && (
        // A pause goes on where it was; after stillness the drift starts anew.
        <Particles key={String(still)} still={still} strength={strength} colour={colors.brand} />
      )}
      <div className={styles.content}>{children}</div>
    </div>
  );
}

/** Centre and radius in parts of the width and height, and how strong it is. */
const corners = [
  [14, 10, 95, 0.16],
  [92, 88, 105, 0.16],
  [88, 6, 72, 0.1],
  [6, 92, 72, 0.08],
] as const;

function glows(colour: Colour, strength: number): string {
  if (strength === 0) return "none";
  const glow = ([x, y, radius, part]: (typeof corners)[number]) =>
    `radial-gradient(circle ${radius}cqw at ${x}% ${y}%, ${css(withAlpha(colour, strength * part))}, transparent)`;
  return corners.map(glow).join(", ");
}

function Particles({ still, strength, colour }: { still: boolean; strength: number; colour: Colour }) {
  const phase = usePhase(still);
  const particles = useMemo(newParticles, []);
  const paint = useCallback<Paint>(
    (pen, width, height) => paintParticles(pen, particles, { phase, strength, colour, width, height }),
    [particles, phase, strength, colour],
  );
  return <Painting paint={paint} />;
}

/** From 0 to 1 and round again in 48 seconds, ten times a second, while somebody looks. */
function usePhase(still: boolean): number {
  const { clock, program } = useAppState();
  const { front } = program.platform;
  const inFront = useSyncExternalStore(front.follow, () => front.inFront);
  const [phase, setPhase] = useState(0);
  const moves = inFront && !still && !program.build.testing;
  useEffect(() => {
    if (!moves) return;
    const timer = clock.every(100, () => setPhase((last) => (last + 100 / 48_000) % 1));
    return () => timer.stop();
  }, [clock, moves]);
  return phase;
}
