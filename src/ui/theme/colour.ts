/** A colour as settings keep it: 0xAARRGGBB. */
export type Colour = number;

export const white = 0xffffffff;
export const black = 0xff000000;

/** The colour with this opacity, from 0 to 1, whatever it was before. */
export function withAlpha(colour: Colour, alpha: number): Colour {
  return pack(Math.round(alpha * 255), ...rgb(colour));
}

/** From one colour toward another; opacity goes along. */
export function mix(from: Colour, to: Colour, part: number): Colour {
  const between = (a: number, b: number) => Math.round(a + (b - a) * part);
  const [r, g, b] = rgb(from);
  const [r2, g2, b2] = rgb(to);
  return pack(between(from >>> 24, to >>> 24), between(r, r2), between(g, g2), between(b, b2));
}

/** What is seen when a colour lies over an opaque ground. */
export function over(colour: Colour, ground: Colour): Colour {
  return mix(ground, withAlpha(colour, 1), (colour >>> 24) / 255);
}

/** Relative luminance as WCAG 2 has it, from 0 to 1. */
export function luminance(colour: Colour): number {
  const [r, g, b] = rgb(colour).map((part) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

/** From 1, the same, to 21, black on white. */
export function contrast(a: Colour, b: Colour): number {
  const [dark, light] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

/** What running text needs on its ground, and what is enough for large text and marks. */
export const textContrast = 4.5;
export const markContrast = 3;

/** The colour where it can be read on this ground, and the fallback where it can't. */
export function readable(colour: Colour, ground: Colour, fallback: Colour, least: number): Colour {
  return contrast(colour, ground) >= least ? colour : fallback;
}

/** The ink at this opacity, unless it would be lost on its ground. */
export function faded(ink: Colour, alpha: number, ground: Colour): Colour {
  const quiet = withAlpha(ink, alpha);
  return contrast(over(quiet, ground), ground) >= markContrast ? quiet : ink;
}

/** What can be read on any fill: soft black, or white where that stands out more. */
export function inkOn(fill: Colour): Colour {
  const light = luminance(fill) + 0.05;
  return light / 0.05 >= 1.05 / light ? 0xdd000000 : white;
}

/** As CSS writes it. */
export function css(colour: Colour): string {
  const hex = colour.toString(16).padStart(8, "0");
  return `#${hex.slice(2)}${colour >>> 24 === 255 ? "" : hex.slice(0, 2)}`;
}

export function rgb(colour: Colour): [red: number, green: number, blue: number] {
  return [(colour >>> 16) & 255, (colour >>> 8) & 255, colour & 255];
}

export function pack(alpha: number, red: number, green: number, blue: number): Colour {
  return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0;
}
