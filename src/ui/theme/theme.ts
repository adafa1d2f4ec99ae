import {
  type BubbleInk,
  mediaTileFill,
  mediaTileInk,
  resolveBubble,
  tokensInBubble,
} from "./bubble-colours.ts";
import { type BubbleSide, type ChatSkin, plainChats, type SealedPicture } from "./chat-skin.ts";
import { chromeOf, dangerOn, type VelmuraChrome } from "./chrome.ts";
import { type Colour, inkOn, markContrast, readable, white } from "./colour.ts";
import type { ThemePalette } from "./palettes.ts";
import { colourOfCode } from "./skin-colours.ts";
import { changeTokens, tokensOf, type VelmuraTokens } from "./tokens.ts";
import type { Wallpaper } from "./wallpapers.ts";

/** The colours that no card, popup or bubble changes. */
interface VelmuraColors {
  readonly brand: Colour;
  /** The brand where it has to be seen on a light page. */
  readonly brandDeep: Colour;
  readonly onBrand: Colour;
  readonly violet: Colour;
  readonly success: Colour;
  readonly warn: Colour;
  readonly danger: Colour;
  readonly onDanger: Colour;
  /** From where to where the gradients of the brand go. */
  readonly livingStops: readonly [Colour, Colour];
}

/** The ground of the chats and the button that sends. */
interface ChatSkinTheme {
  readonly background: Colour;
  readonly wallpaper: Wallpaper;
  readonly button: Colour | undefined;
  readonly buttonInk: Colour | undefined;
  /** In place of the wallpaper. */
  readonly image: SealedPicture | undefined;
}

/** One side of a chat: its bubbles, and the tokens for what stands in them. */
export interface SideTheme {
  readonly ink: BubbleInk;
  readonly tokens: VelmuraTokens;
  /** Links and highlights in the bubble, and on a card in it. */
  readonly accent: Colour;
  readonly accentOnCard: Colour;
  readonly dangerOnCard: Colour;
  /** The ground of a photo or a video that isn't there yet, and the marks on it. */
  readonly tile: Colour;
  readonly tileInk: Colour;
}

/** Everything that is derived from one palette and the user's skins. */
export interface VelmuraTheme extends Readonly<Record<BubbleSide, SideTheme>> {
  readonly colors: VelmuraColors;
  readonly tokens: VelmuraTokens;
  readonly chrome: VelmuraChrome;
  readonly chat: ChatSkinTheme;
}

export function themeOf(palette: ThemePalette, skin: ChatSkin = plainChats): VelmuraTheme {
  const chrome = chromeOf(palette);
  const plain = tokensOf(palette, chrome);
  const bubbleOf = (side: BubbleSide, own: { fill: Colour; ink: Colour; shadow: boolean }) => {
    const fill = colourOfCode(skin[side]) ?? own.fill;
    // A chosen colour that equals the theme's own is treated as not chosen.
    const themeFill = fill === own.fill;
    return resolveBubble({
      accent: plain.cyan,
      fill,
      ink: themeFill ? own.ink : inkOn(fill),
      shadow: skin[`${side}Shadow`] ?? own.shadow,
      themeFill,
      warn: palette.warn,
      chosen: skin[`${side}Parts`],
    });
  };
  const sent = bubbleOf("sent", { fill: plain.outA, ink: plain.outInk, shadow: false });
  const received = bubbleOf("received", {
    fill: plain.inBubble,
    ink: plain.inInk,
    shadow: palette.brightness === "light",
  });
  const tokens = changeTokens(plain, {
    outA: sent.fill,
    outB: sent.fill,
    outInk: sent.text,
    inBubble: received.fill,
    inInk: received.text,
  });
  return {
    colors: colorsOf(palette),
    tokens,
    chrome,
    sent: sideOf(tokens, sent, tokens.outInk, mediaTileFill(tokens, sent, true)),
    received: sideOf(tokens, received, tokens.magenta, mediaTileFill(tokens, received, false)),
    chat: chatOf(palette, skin),
  };
}

function colorsOf({
  brightness,
  brand,
  accent,
  onBrand,
  success,
  warn,
  danger,
}: ThemePalette): VelmuraColors {
  return {
    brand,
    brandDeep: brightness === "light" ? accent : brand,
    onBrand,
    violet: accent,
    success,
    warn,
    danger,
    onDanger: readable(white, danger, inkOn(danger), markContrast),
    livingStops: [brand, brand],
  };
}

function sideOf(tokens: VelmuraTokens, ink: BubbleInk, accent: Colour, tile: Colour): SideTheme {
  return {
    ink,
    tokens: tokensInBubble(tokens, ink),
    accent: readable(accent, ink.fill, ink.text, markContrast),
    accentOnCard: readable(accent, ink.card, ink.cardInk, markContrast),
    dangerOnCard: dangerOn(ink.card, tokens.palette.danger),
    tile,
    tileInk: mediaTileInk(tokens, tile),
  };
}

function chatOf(palette: ThemePalette, skin: ChatSkin): ChatSkinTheme {
  const button = colourOfCode(skin.button);
  return {
    background: colourOfCode(skin.background) ?? palette.chatBg,
    wallpaper: skin.image ? "none" : (skin.wallpaper ?? palette.wallpaper),
    button,
    buttonInk: button === undefined ? undefined : inkOn(button),
    image: skin.image,
  };
}
