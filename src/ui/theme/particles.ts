import { type Colour, css, withAlpha } from "./colour.ts";
import type { Pen } from "./painting.tsx";
import { seededRandom } from "./seeded-random.ts";

/** A speck of dust. Places and ways are parts of the width or the height. */
interface Particle {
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

interface Moment {
  phase: number;
  strength: number;
  colour: Colour;
  width: number;
  height: number;
}

export function paintParticles(pen: Pen, particles: Particle[], moment: Moment): void {
  const { phase, strength, colour, width, height } = moment;
  for (const { x, y, radius, rise, sway, phase: own } of particles) {
    const left = (x + Math.sin(2 * Math.PI * (phase + own)) * sway) * width;
    const top = ((y - phase * rise + 1) % 1) * height;
    const bright = Math.sin(2 * Math.PI * (1.3 * phase + own)) * 0.5 + 0.5;

    const halo = pen.createRadialGradient(left, top, 0, left, top, 3.2 * radius);
    halo.addColorStop(0, css(withAlpha(colour, (bright * 0.1 + 0.05) * strength)));
    halo.addColorStop(1, css(withAlpha(colour, 0)));
    disc(pen, left, top, 3.2 * radius, halo);
    disc(pen, left, top, radius, css(withAlpha(colour, (bright * 0.3 + 0.12) * strength)));
  }
}

function disc(pen: Pen, x: number, y: number, radius: number, fill: string | CanvasGradient): void {
  pen.fillStyle = fill;
  pen.beginPath();
  pen.arc(x, y, radius, 0, 2 * Math.PI);
  pen.fill();
}
