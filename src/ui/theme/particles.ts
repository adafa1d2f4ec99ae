import { seededRandom } from "./seeded-random.ts";

/** A speck of dust. Places and ways are parts of the width or the height. */
export interface Particle {
  x: number;
  y: number;
  radius: number;
  /** How far it rises in one cycle. */
  rise: number;
  sway: number;
  phase: number;
}

export function newParticles(): Particle[] {
  const next = seededRandom(7);
  return Array.from({ length: 34 }, () => ({
    x: next(),
    y: next(),
    radius: 0.6 + 1.5 * next(),
    rise: 0.06 + 0.22 * next(),
    sway: 0.004 + 0.012 * next(),
    phase: next(),
  }));
}

/** Where it is at this phase of the cycle, and how bright; each from 0 to 1. */
export function particleAt({ x, y, rise, sway, phase: own }: Particle, phase: number) {
  return {
    left: x + Math.sin(2 * Math.PI * (phase + own)) * sway,
    top: (y - phase * rise + 1) % 1,
    bright: Math.sin(2 * Math.PI * (1.3 * phase + own)) * 0.5 + 0.5,
  };
}
