import type { PartColours } from "./chat-skin.ts";
import {
  black,
  type Colour,
  contrast,
  faded,
  inkOn,
  luminance,
  markContrast,
  over,
  readable,
  textContrast,
  white,
  withAlpha,
} from "./colour.ts";
import { colourOfCode } from "./skin-colours.ts";
import { changeTokens, type VelmuraTokens } from "./tokens.ts";

/** The colours of the bubbles of one side. In CSS `quoteBar` is `--bubble-quote-bar` inside such a bubble. */
export interface BubbleInk {
  readonly fill: Colour;
  readonly text: Colour;
  readonly time: Colour;
  /** The sender's name. */
  readonly name: Colour;
  readonly quote: Colour;
  readonly quoteInk: Colour;
  readonly quoteBar: Colour;
  /** Cards inside the bubble. */
  readonly card: Colour;
  readonly cardInk: Colour;
  readonly cardMuted: Colour;
  readonly border: Colour | undefined;
  readonly shadow: boolean;
}

export interface BubblePaint {
  accent: Colour;
  fill: Colour;
  ink: Colour;
  shadow: boolean;
  /** Fill and ink are the theme's own. They were picked by hand, so a lower contrast is accepted. */
  themeFill: boolean;
  /** The quote bar when none is chosen. */
  warn: Colour;
  chosen: PartColours;
}

export function resolveBubble({
  accent,
  fill,
  ink,
  shadow,
  themeFill,
  warn,
  chosen,
}: BubblePaint): BubbleInk {
  const part = (name: Parameters<PartColours["get"]>[0]) => colourOfCode(chosen.get(name));
  const on = inkOn(fill);
  const text = part("text") ?? readable(ink, fill, on, themeFill ? markContrast : textContrast);
  // The user may have chosen an unreadable text colour. Derived colours start from a readable one.
  const base = readable(text, fill, on, markContrast);
  const card = part("card") ?? cardOn(fill, base, text);
  const ownInks = themeFill && !chosen.has("card") && !chosen.has("text");
  const cardInk = readable(text, card, inkOn(card), ownInks ? markContrast : textContrast);
  const quote = part("quote");
  return {
    fill,
    text,
    time: part("time") ?? faded(base, 0.8, fill),
    name: part("name") ?? readable(accent, fill, base, markContrast),
    quote: quote ?? 0xffd4d4d4,
    quoteInk: quote === undefined ? 0xff141414 : inkOn(quote),
    quoteBar: part("quoteBar") ?? warn,
    card,
    cardInk,
    cardMuted: faded(cardInk, 0.72, card),
    border: part("border"),
    shadow,
  };
}

/** A shade of the bubble on which its text can still be read. */
function cardOn(fill: Colour, base: Colour, text: Colour): Colour {
  const shade = (colour: Colour) => over(withAlpha(colour, 0.14), fill);
  const card = shade(base);
  if (contrast(text, card) >= textContrast) return card;
  const other = shade(luminance(text) > luminance(fill) ? black : white);
  return contrast(text, other) > contrast(text, card) ? other : card;
}

export function mediaTileFill(tokens: VelmuraTokens, { fill, text }: BubbleInk, mine: boolean): Colour {
  return mine ? over(withAlpha(text, 0.14), fill) : tokens.surface2;
}

export function mediaTileInk({ muted }: VelmuraTokens, fill: Colour): Colour {
  const dark = 0xff2f3527;
  return readable(muted, fill, contrast(dark, fill) >= contrast(white, fill) ? dark : white, textContrast);
}

/** For what stands inside a bubble. */
export function tokensInBubble(tokens: VelmuraTokens, { fill, text }: BubbleInk): VelmuraTokens {
  const mark = (colour: Colour) => readable(colour, fill, text, markContrast);
  return changeTokens(tokens, {
    ink: readable(tokens.ink, fill, text, textContrast),
    ink2: readable(tokens.ink2, fill, withAlpha(text, 0.86), textContrast),
    muted: readable(tokens.muted, fill, withAlpha(text, 0.85), markContrast),
    green: mark(tokens.green),
    magenta: mark(tokens.magenta),
    cyan: mark(tokens.cyan),
    violet: mark(tokens.violet),
  });
}
