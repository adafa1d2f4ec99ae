import { type CSSProperties, type ReactNode, useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { useAppState } from "../app-scope.tsx";
import styles from "./ambient-background.module.css";
import { type Colour, css, withAlpha } from "./colour.ts";
import { newParticles, type Particle, particleAt } from "./particles.ts";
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

/**
 * Milliseconds from one step of the dust to the next. Without a graphics card, each step a second costs 1 to 2 % of a
 * core however little has moved, so they are few: `npm run bench -- rest`.
 */
const step = 1000;

/** So long that a step is a pixel or two, and looks like drifting. */
const cycle = 144_000;

function Particles({ still, strength, colour }: { still: boolean; strength: number; colour: Colour }) {
  const { clock, program } = useAppState();
  const { front } = program.platform;
  const inFront = useSyncExternalStore(front.follow, () => front.inFront);
  const particles = useMemo(newParticles, []);
  const dust = useRef<HTMLDivElement>(null);
  const phase = useRef(0);
  const moves = inFront && !still && !program.build.testing;

  useEffect(() => {
    if (!moves) return;
    // The styles are set by hand, so that React has nothing to do while the window is at rest.
    const specks = [...(dust.current?.children ?? [])] as HTMLElement[];
    const timer = clock.every(step, () => {
      phase.current = (phase.current + step / cycle) % 1;
      particles.forEach((particle, index) => {
        Object.assign(specks[index]?.style ?? {}, lookOf(particle, phase.current));
      });
    });
    return () => timer.stop();
  }, [clock, moves, particles]);

  const colours = {
    "--core": css(withAlpha(colour, 0.42 * strength)),
    "--halo": css(withAlpha(colour, 0.15 * strength)),
  };
  return (
    <div ref={dust} className={styles.dust} style={colours as CSSProperties}>
      {particles.map((particle) => (
        <span
          key={particle.x}
          style={{ padding: 3.2 * particle.radius, margin: -3.2 * particle.radius, ...lookOf(particle, 0) }}
        />
      ))}
    </div>
  );
}

function lookOf(particle: Particle, phase: number) {
  const { left, top, bright } = particleAt(particle, phase);
  return { translate: `${100 * left}cqw ${100 * top}cqh`, opacity: 0.3 + 0.7 * bright };
}
