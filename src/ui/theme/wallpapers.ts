/*
 * Paints the ground of a chat and a pattern over it. `paintWallpaper` sets up the pen and opens
 * one path, the chosen entry of `patterns` only adds shapes to that path, and a single fill or
 * stroke at the end makes them visible. Since it is all one stroke, half-transparent lines don't
 * grow darker where they cross.
 */
import { type Colour, css, inkOn, withAlpha } from "./colour.ts";
import type { Pen } from "./painting.tsx";
import { seededRandom } from "./seeded-random.ts";

/** The patterns that may lie behind a chat. Stored by name. */
export const wallpapers = [
  "none",
  "dots",
  "grid",
  "waves",
  "diagonal",
  "hex",
  "rings",
  "leaves",
  "crosshatch",
  "confetti",
] as const;
/**
 * A name added to the list also needs an entry in `patterns`, or the `Record` there won't compile.
 */
export type Wallpaper = (typeof wallpapers)[number];

export interface WallpaperPaint {
  wallpaper: Wallpaper;
  ground: Colour;
  /** How strongly the pattern shows, from 0 to 1. */
  opacity: number;
}

export function paintWallpaper(
  pen: Pen,
  { wallpaper, ground, opacity }: WallpaperPaint,
  width: number,
  height: number,
): void {
  pen.fillStyle = css(ground);
  pen.fillRect(0, 0, width, height);
  const ink = css(withAlpha(inkOn(ground), opacity));
  pen.strokeStyle = ink;
  pen.fillStyle = ink;
  pen.lineWidth = 1.2;
  pen.lineCap = "butt";
  // Without this, shapes left in the pen's path from earlier would be painted again.
  pen.beginPath();
  patterns[wallpaper](pen, width, height);
  if (wallpaper === "dots") pen.fill();
  else pen.stroke();
}

/** Each adds its lines to the path of the pen. */
const patterns: Record<Wallpaper, (pen: Pen, width: number, height: number) => void> = {
  none() {},

  dots(pen, width, height) {
    for (const y of steps(14, height, 28)) for (const x of steps(14, width, 28)) circle(pen, x, y, 1.8);
  },

  grid(pen, width, height) {
    for (const x of steps(0, width, 28)) line(pen, x, 0, x, height);
    for (const y of steps(0, height, 28)) line(pen, 0, y, width, y);
  },

  waves(pen, width, height) {
    // One row more than fits: at a height of 56 the rows are 0, 28 and 56, and the crests of the
    // last rise into view.
    for (const y of steps(0, height + 28, 28)) {
      pen.moveTo(0, y);
      for (let x = 6; x <= width; x += 6) pen.lineTo(x, y + 5 * Math.sin(x / 22));
    }
  },

  diagonal(pen, width, height) {
    // Starting at `-height` lets the first line end in the lower left corner, so no corner stays
    // bare.
    for (const x of steps(-height, width, 28)) line(pen, x, 0, x + height, height);
  },

  hex(pen, width, height) {
    // Half the height of a hexagon of radius 16, about 13.86. With columns 48 apart and odd rows
    // moved by 24, neighbours share their sides.
    const rise = 8 * Math.sqrt(3);
    steps(0, height + 2 * rise, rise).forEach((y, row) => {
      for (const x of steps(-32, width + 32, 48)) hexagon(pen, x + (row % 2) * 24, y, 16);
    });
  },

  rings(pen, width, height) {
    for (const y of steps(22, height + 44, 44)) {
      for (const x of steps(22, width + 44, 44)) {
        circle(pen, x, y, 14);
        circle(pen, x, y, 7);
      }
    }
  },

  leaves(pen, width, height) {
    steps(20, height + 40, 40).forEach((y, row) => {
      for (const x of steps(row % 2 ? 40 : 20, width + 40, 64)) leaf(pen, x, y);
    });
  },

  crosshatch(pen, width, height) {
    for (const x of steps(-height, width, 28)) {
      line(pen, x, 0, x + height, height);
      line(pen, x + height, 0, x, height);
    }
  },

  confetti(pen, width, height) {
    // The fixed seed puts the pieces in the same places at each repaint of the same size.
    const next = seededRandom(7);
    // This still replaces the width set before, because the stroke comes after the pattern.
    pen.lineWidth = 2.2;
    pen.lineCap = "round";
    // One piece for every 2600 square pixels: 390 by 800 gives 120.
    for (let left = Math.round((width * height) / 2600); left > 0; left--) {
      const x = next() * width;
      const y = next() * height;
      const angle = [0.3, 1.2, 2.2][Math.floor(next() * 3)] as number;
      line(pen, x, y, x + 7 * Math.cos(angle), y + 7 * Math.sin(angle));
    }
  },
};

/** From the first place on, always this far apart, up to the end and without it. */
function steps(from: number, end: number, step: number): number[] {
  // From 14 to 70 by 28 gives 14 and 42, as 70 itself is left out. An end at or before the start
  // gives none.
  return Array.from(
    { length: Math.max(0, Math.ceil((end - from) / step)) },
    (_, index) => from + index * step,
  );
}

function line(pen: Pen, x: number, y: number, x2: number, y2: number): void {
  pen.moveTo(x, y);
  pen.lineTo(x2, y2);
}

function circle(pen: Pen, x: number, y: number, radius: number): void {
  // Moves to where the arc begins, or a line would join it to the previous shape.
  pen.moveTo(x + radius, y);
  pen.arc(x, y, radius, 0, 2 * Math.PI);
}

function hexagon(pen: Pen, x: number, y: number, radius: number): void {
  pen.moveTo(x + radius, y);
  for (let corner = 1; corner < 6; corner++) {
    const angle = (corner * Math.PI) / 3;
    pen.lineTo(x + radius * Math.cos(angle), y + radius * Math.sin(angle));
  }
  // Draws the sixth side, back to the first corner.
  pen.closePath();
}

/**
 * Two curves between the same two tips, mirrored through the centre, and a vein along the middle.
 */
function leaf(pen: Pen, x: number, y: number): void {
  pen.moveTo(x - 12, y + 8);
  pen.quadraticCurveTo(x - 2, y - 14, x + 12, y - 8);
  pen.quadraticCurveTo(x + 2, y + 14, x - 12, y + 8);
  line(pen, x - 10, y + 6, x + 10, y - 6);
}
