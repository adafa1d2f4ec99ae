import { dangerOn, type VelmuraChrome } from "./chrome.ts";
import { type Colour, faded, inkOn, markContrast, mix, over, readable, white, withAlpha } from "./colour.ts";
import type { ThemePalette } from "./palettes.ts";
import { paintsAny } from "./surface-skin.ts";

/** What every view takes its colours from. In CSS `inkSoft` is `--ink-soft`, and so on. */
export interface VelmuraTokens extends Fixed, Given {
  readonly inkSoft: Colour;
  readonly menuMuted: Colour;
}

/** What stays the same on every ground. */
interface Fixed {
  readonly palette: ThemePalette;
  /** The palette's border, also where a card has tokens of its own. */
  readonly divider: Colour;
  readonly menuInk: Colour;
  readonly menuInk2: Colour;
  readonly shadow: Colour;
  /** How strongly the page glows, from 0 to 1. */
  readonly glow: number;
}

interface Given {
  readonly page: Colour;
  readonly surface: Colour;
  readonly surface2: Colour;
  readonly ink: Colour;
  readonly ink2: Colour;
  readonly muted: Colour;
  readonly border: Colour;
  /** Around what has the cursor. */
  readonly edge: Colour;
  /** These four are one accent, until a card or a bubble replaces some of them. */
  readonly green: Colour;
  readonly magenta: Colour;
  readonly cyan: Colour;
  readonly violet: Colour;
  readonly danger: Colour;
  readonly outA: Colour;
  readonly outB: Colour;
  readonly outInk: Colour;
  readonly inBubble: Colour;
  readonly inInk: Colour;
}

export function tokensOf(palette: ThemePalette, chrome: VelmuraChrome): VelmuraTokens {
  const {
    divider = palette.border,
    page,
    surface,
    surface2,
    ink,
    ink2,
    muted,
    border,
    accent,
    danger,
    outBubble,
    inBubble,
    inInk,
  } = palette;
  const light = palette.brightness === "light";
  return derive({
    palette,
    divider,
    edge: chrome.edgeColor,
    menuInk: chrome.menuInk,
    menuInk2: chrome.menuInk2,
    shadow: light ? 0x29334a1a : 0x85000000,
    glow: light ? 0.48 : 0,
    page,
    surface,
    surface2,
    ink,
    ink2,
    muted,
    border,
    green: accent,
    magenta: accent,
    cyan: accent,
    violet: accent,
    danger,
    outA: outBubble,
    outB: outBubble,
    outInk: white,
    inBubble,
    inInk,
  });
}

export function changeTokens(tokens: VelmuraTokens, changes: Partial<Given>): VelmuraTokens {
  return derive({ ...tokens, ...changes });
}

function derive(given: Fixed & Given): VelmuraTokens {
  const { palette, ink, muted, menuInk } = given;
  const menuSkinned = paintsAny(palette.surfaceSkin, "menuFill", "menuText");
  return {
    ...given,
    inkSoft: withAlpha(ink, 0.84),
    menuMuted: menuSkinned ? withAlpha(menuInk, 0.6) : muted,
  };
}

/** For what stands on a card of this colour. */
export function tokensOnTint(tokens: VelmuraTokens, tint: Colour): VelmuraTokens {
  const on = inkOn(tint);
  return changeTokens(tokens, {
    surface: tint,
    surface2: over(withAlpha(on, 0.08), tint),
    ink: on,
    ink2: faded(on, 0.82, tint),
    muted: faded(on, 0.64, tint),
    border: withAlpha(on, 0.22),
    green: readable(tokens.green, tint, on, markContrast),
    danger: dangerOn(tint, tokens.danger),
  });
}

/** For what stands on a popup, when the user has painted those. */
export function tokensOnPopup(tokens: VelmuraTokens, chrome: VelmuraChrome): VelmuraTokens {
  const skin = tokens.palette.surfaceSkin;
  if (!paintsAny(skin, "popupFill", "popupTitle", "popupText")) return tokens;
  return onSkinned(tokens, chrome.popupTitle, chrome.popupText, chrome.fill, paintsAny(skin, "popupFill"));
}

/** For what stands on a menu, when the user has painted those. */
export function tokensOnMenu(tokens: VelmuraTokens, chrome: VelmuraChrome): VelmuraTokens {
  const skin = tokens.palette.surfaceSkin;
  if (!paintsAny(skin, "menuFill", "menuText")) return tokens;
  return onSkinned(tokens, chrome.menuInk, chrome.menuInk2, chrome.menuFill, paintsAny(skin, "menuFill"));
}

function onSkinned(
  tokens: VelmuraTokens,
  title: Colour,
  text: Colour,
  fill: Colour,
  fillChosen: boolean,
): VelmuraTokens {
  const inks = { ink: title, ink2: text, muted: mix(text, fill, 0.28) };
  if (!fillChosen) return changeTokens(tokens, inks);
  const on = inkOn(fill);
  // The palette's accent was made for its own page: a fill that was chosen by day may swallow it at night.
  const accent = readable(tokens.green, fill, on, markContrast);
  return changeTokens(tokens, {
    ...inks,
    green: accent,
    magenta: accent,
    cyan: accent,
    violet: accent,
    edge: readable(tokens.edge, fill, on, markContrast),
    danger: dangerOn(fill, tokens.danger),
    page: fill,
    surface: mix(fill, on, 0.06),
    surface2: mix(fill, on, 0.11),
  });
}
