import { type Colour, contrast, css, markContrast, readable } from "./colour.ts";
import type { SideTheme, VelmuraTheme } from "./theme.ts";
import type { VelmuraTokens } from "./tokens.ts";

/**
 * How CSS reaches the colours of a theme. A name in camel case becomes one with hyphens:
 *
 * | from | variable |
 * |---|---|
 * | `VelmuraTokens.ink2`, `VelmuraColors.onBrand` | `--ink2`, `--on-brand` |
 * | `VelmuraChrome.menuFill` | `--chrome-menu-fill` |
 * | `BubbleInk.quoteBar` of the bubble that one stands in | `--bubble-quote-bar` |
 * | `ChatSkinTheme.background` | `--chat-background` |
 *
 * What the user may choose and hasn't is not set: `var(--chrome-settings-title, var(--ink))`. `--danger` is a text that
 * can be read where it stands; a fill of that colour is `--danger-fill`, with `--on-danger` on it.
 */
export type ThemeVariables = Record<`--${string}`, string>;

export function themeVariables({
  colors,
  tokens,
  chrome,
  sent,
  received,
  chat,
}: VelmuraTheme): ThemeVariables {
  const { background, button, buttonInk } = chat;
  return {
    ...variables("", { ...colors, dangerFill: colors.danger }),
    ...tokenVariables(tokens),
    ...variables("chrome-", { ...chrome }),
    ...sideVariables("sent-", sent),
    ...sideVariables("received-", received),
    ...variables("chat-", { background, button, buttonInk }),
  };
}

export function tokenVariables({ palette, glow, ...colours }: VelmuraTokens): ThemeVariables {
  return variables("", colours);
}

/**
 * For what stands on a ground of the user's own: a warning that can be seen there, and no colour that they have chosen for rows on the
 * page and nobody could read here.
 */
export function groundVariables(
  { chrome, colors }: VelmuraTheme,
  { ink, surface }: VelmuraTokens,
): ThemeVariables {
  const names = ["settingsArrow", "settingsIcon", "settingsText", "settingsTitle"] as const;
  const lost = names.filter((name) => contrast(chrome[name] ?? surface, surface) < markContrast);
  return {
    ...variables("", { warn: readable(colors.warn, surface, ink, markContrast) }),
    ...variables("chrome-", Object.fromEntries(lost.map((name) => [name, undefined]))),
  };
}

/** Inside a bubble these go by their usual names; see bubble-scope.module.css. */
function sideVariables(prefix: string, { ink: bubble, tokens, ...marks }: SideTheme): ThemeVariables {
  const { ink, inkSoft, ink2, muted, green, magenta, cyan, violet } = tokens;
  const inside = { ink, inkSoft, ink2, muted, green, magenta, cyan, violet };
  const shadow = bubble.shadow ? tokens.shadow : undefined;
  return variables(prefix, { ...inside, ...bubble, shadow, ...marks });
}

function variables(
  prefix: string,
  colours: Record<string, Colour | readonly Colour[] | undefined>,
): ThemeVariables {
  const named: ThemeVariables = {};
  for (const [name, colour] of Object.entries(colours)) {
    const hyphened = name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    // An unset colour is written as "initial", or it would be inherited from an enclosing theme.
    named[`--${prefix}${hyphened}`] = colour === undefined ? "initial" : [colour].flat().map(css).join(", ");
  }
  return named;
}
