import { type Colour, pack, rgb } from "#ui/theme/colour.ts";

/** A colour as its three bars have it. Unlike red, green and blue, it keeps its hue when it turns grey or black. */
export interface Hsv {
  /** In degrees. */
  readonly hue: number;
  /** From 0 to 1. */
  readonly saturation: number;
  /** From 0 to 1. */
  readonly value: number;
}

export function hsvOf(colour: Colour): Hsv {
  const [red, green, blue] = rgb(colour);
  const most = Math.max(red, green, blue);
  const range = most - Math.min(red, green, blue);
  if (range === 0) return { hue: 0, saturation: 0, value: most / 255 };
  const [start, toward] =
    most === red ? [360, green - blue] : most === green ? [120, blue - red] : [240, red - green];
  return { hue: (start + (60 * toward) / range) % 360, saturation: range / most, value: most / 255 };
}

/** Always opaque. */
export function colourOfHsv({ hue, saturation, value }: Hsv): Colour {
  /** A channel is full within 60 degrees of its own hue, and falls to its least over the next 60. */
  const channel = (ownHue: number) => {
    const distance = Math.abs(((hue - ownHue + 540) % 360) - 180);
    const fall = Math.min(Math.max(distance / 60 - 1, 0), 1);
    return Math.round(255 * value * (1 - saturation * fall));
  };
  return pack(255, channel(0), channel(120), channel(240));
}
