/*
 * Turns colour codes, stored values and typed hex into colours, and keeps the maps from a part's
 * name to its code. The range test in `colourOfCode` decides which numbers are codes, and both the
 * reading of stored values and the changing of a map go through it. A number that names no colour
 * is therefore left out of the maps built here.
 */
import { asInteger, asObject } from "#core/json.ts";
import type { Colour } from "./colour.ts";

/**
 * Skins keep a colour as one number: the place of a swatch, or any other colour with a mark above its red, green
 * and blue. Everything else stands for none.
 */
export type ColourCode = number;

/** Stored by their place in the list. */
export const skinSwatches: readonly { name: string; colour: Colour }[] = [
  { name: "Leaf green", colour: 0xff96be37 },
  { name: "Olive", colour: 0xff5a7f13 },
  { name: "Lime", colour: 0xffb7da5e },
  { name: "Green black", colour: 0xff10150b },
  { name: "Dark moss", colour: 0xff1c2712 },
  { name: "Pale green", colour: 0xffe8f1cf },
  { name: "Navy", colour: 0xff173a5e },
  { name: "Blue", colour: 0xff2f6fa3 },
  { name: "Pale blue", colour: 0xffd8e7f6 },
  { name: "Dark teal", colour: 0xff0f4c4c },
  { name: "Teal", colour: 0xff2a9d8f },
  { name: "Pale teal", colour: 0xffd5f0ec },
  { name: "Brick", colour: 0xff6b2a1c },
  { name: "Coral", colour: 0xffe76f51 },
  { name: "Apricot", colour: 0xfff4a261 },
  { name: "Cream", colour: 0xfffce9d8 },
  { name: "Plum", colour: 0xff3d2b56 },
  { name: "Violet", colour: 0xff8e6bbf },
  { name: "Lavender", colour: 0xffede3f7 },
  { name: "Black", colour: 0xff000000 },
  { name: "Charcoal", colour: 0xff1a1a1a },
  { name: "Grey", colour: 0xff5c5c5c },
  { name: "Light grey", colour: 0xfff2f2f2 },
  { name: "White", colour: 0xffffffff },
];

/**
 * One bit above the 24 bits of red, green and blue. Codes from 16777216 to 33554431 are custom, so
 * they can't meet the places 0 to 23 of the swatches.
 */
const custom = 0x1000000;

/**
 * Opacity is dropped: 0xffffffff becomes 0x1ffffff, which is 33554431. Black becomes 16777216 and
 * not 0, which would be the first swatch.
 */
export function customCode(colour: Colour): ColourCode {
  return custom | (colour & 0xffffff);
}

/**
 * The integer test is needed besides the lookup, which would cut the fraction off 16777216.5 and
 * find a colour.
 */
function isColourCode(value: unknown): value is ColourCode {
  return Number.isInteger(value) && colourOfCode(value as number) !== undefined;
}

export function colourOfCode(code: ColourCode | undefined): Colour | undefined {
  if (code === undefined) return undefined;
  const isCustom = code >= custom && code < 2 * custom;
  // `|` yields a signed number, negative once the alpha bits are set; `>>> 0` makes it the
  // positive 0xAARRGGBB again. A place outside the list, such as -1 or 24, finds no swatch.
  return isCustom ? (0xff000000 | (code & 0xffffff)) >>> 0 : skinSwatches[code]?.colour;
}

/** A stored number counts without its fraction. */
export function readColourCode(value: unknown): ColourCode | undefined {
  const code = asInteger(value);
  return isColourCode(code) ? code : undefined;
}

/** What people read and type: "#96BE37". */
export function hexOf(colour: Colour): string {
  return `#${(colour & 0xffffff).toString(16).toUpperCase().padStart(6, "0")}`;
}

export function parseHex(text: string): Colour | undefined {
  // "#7ab" becomes "7ab", then "77aabb", since `$&` stands for the matched character. Six digits
  // must be left at the end, so five or eight are refused.
  const typed = text.trim().replace("#", "");
  const digits = typed.length === 3 ? typed.replace(/./g, "$&$&") : typed;
  return /^[0-9a-fA-F]{6}$/.test(digits) ? Number.parseInt(`ff${digits}`, 16) : undefined;
}

export function readPartColours<Part extends string>(
  parts: readonly Part[],
  stored: unknown,
): Map<Part, ColourCode> {
  const colours = new Map<Part, ColourCode>();
  const codes = asObject(stored) ?? {};
  for (const part of parts) {
    // Only the object's own entries count, not what it inherits. Names that aren't in `parts` are
    // never looked at.
    const code = Object.hasOwn(codes, part) ? readColourCode(codes[part]) : undefined;
    if (code !== undefined) colours.set(part, code);
  }
  return colours;
}

/**
 * Works on a copy, so a skin that holds the old map stays as it was. A code without a colour, such
 * as 24, removes the part just as `undefined` does.
 */
export function withPartColour<Part>(
  colours: ReadonlyMap<Part, ColourCode>,
  part: Part,
  code: ColourCode | undefined,
): Map<Part, ColourCode> {
  const changed = new Map(colours);
  if (isColourCode(code)) changed.set(part, code);
  else changed.delete(part);
  return changed;
}

export function sameColours(a: ReadonlyMap<string, ColourCode>, b: ReadonlyMap<string, ColourCode>): boolean {
  // With equal sizes, finding each entry of `a` in `b` is enough, and the order of entries doesn't
  // matter.
  return a.size === b.size && [...a].every(([part, code]) => b.get(part) === code);
}
