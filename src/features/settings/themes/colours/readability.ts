import { type Colour, contrast } from "#ui/theme/colour.ts";
import { type ColourCode, colourOfCode } from "#ui/theme/skin-colours.ts";

/**
 * The contrast of a chosen colour with its ground, as it is shown, where that is less than it needs. What the user
 * hasn't chosen is readable anyway.
 */
export function poorContrast(
  code: ColourCode | undefined,
  ground: Colour,
  least: number,
): string | undefined {
  const colour = colourOfCode(code);
  if (colour === undefined) return undefined;
  const ratio = contrast(colour, ground);
  return ratio < least ? ratio.toFixed(1) : undefined;
}
