import { black, type Colour, css, mix, white } from "#ui/theme/colour.ts";
import type { VelmuraTokens } from "#ui/theme/tokens.ts";

/** What words stand on: one colour, or those of a gradient across the frame. */
export type Ground = readonly string[];

const grey = mix(black, white, 0.2);

export function flashGrounds({ palette }: Pick<VelmuraTokens, "palette">): readonly Ground[] {
  const sent = palette.outBubble;
  const grounds: readonly Colour[][] = [
    [black],
    [grey],
    [mix(black, white, 0.36), black],
    [sent, black],
    [grey, mix(sent, black, 0.45)],
    [sent],
  ];
  return grounds.map((colours) => colours.map(css));
}

/** As CSS shows it: this angle leads from corner to corner of a frame of 9 by 16. */
export function backgroundOf([first, last = first]: Ground): string {
  return `linear-gradient(${180 - (Math.atan2(9, 16) * 180) / Math.PI}deg, ${first}, ${last})`;
}
