import { type Colour, css, withAlpha } from "../theme/colour.ts";
import type { Pen } from "../theme/painting.tsx";

interface Moment {
  /** How far the rings have turned, from 0 to 1. */
  phase: number;
  /** How loud it is, from 0 to 1. */
  level: number;
  colour: Colour;
  /** Of the square that they are painted on. */
  width: number;
}

/** How far the square reaches beyond the avatar on each side: as far as the loudest voice. */
const waveReach = 18;

/** Two rings around an avatar, which swell with the voice. */
export function paintVoiceWave(pen: Pen, { phase, level, colour, width }: Moment): void {
  const edge = width / 2 - waveReach;
  pen.lineWidth = 1.6;
  pen.strokeStyle = css(withAlpha(colour, 0.9));
  strokeRing(pen, width / 2, edge + 4, 1.5 + 5 * level, 17, phase);
  pen.strokeStyle = css(withAlpha(colour, 0.2));
  strokeRing(pen, width / 2, edge + 9, 1 + 7 * level, 13, -0.7 * phase);
}

function strokeRing(
  pen: Pen,
  centre: number,
  radius: number,
  height: number,
  waves: number,
  phase: number,
): void {
  pen.beginPath();
  for (let step = 0; step < 180; step++) {
    const angle = (step / 180) * 2 * Math.PI;
    const reach = radius + height * Math.sin(waves * angle + phase * 2 * Math.PI);
    pen.lineTo(centre + reach * Math.cos(angle), centre + reach * Math.sin(angle));
  }
  pen.closePath();
  pen.stroke();
}
