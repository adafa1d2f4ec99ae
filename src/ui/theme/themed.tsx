import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { ScallopShape } from "../avatars/scallop.tsx";
import { leaveCursorByClicks } from "../gestures/leave-cursor.tsx";
import { unmarkAtMenus, unmarkByClicks } from "../gestures/unmark.tsx";
import { Tips } from "../over/notices/tips.tsx";
import { followPresses } from "../over/popups/last-press.tsx";
import { useMedia } from "../use-media.ts";
import bubble from "./bubble-scope.module.css";
import { type BubbleSide, type ChatSkin, plainChats } from "./chat-skin.ts";
import { type Colour, css } from "./colour.ts";
import { type AppThemeSpec, withSurfaces } from "./palettes.ts";
import type { SurfaceSkin } from "./surface-skin.ts";
import { themeOf, type VelmuraTheme } from "./theme.ts";
import { groundVariables, themeVariables, tokenVariables } from "./theme-variables.ts";
import styles from "./themed.module.css";
import { tokensOnMenu, tokensOnPopup, tokensOnTint, type VelmuraTokens } from "./tokens.ts";

export type ThemeMode = "light" | "dark" | "system";

const ThemeContext = createContext<VelmuraTheme | undefined>(undefined);

/** The theme around a view, for what can't be said in CSS. */
export function useTheme(): VelmuraTheme {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error("this view stands outside every theme");
  return theme;
}

interface AppThemeProps {
  spec: AppThemeSpec;
  mode: ThemeMode;
  /** Nobody knows yet what the user has chosen. A look that the window has stays, or a start in the dark would dazzle. */
  isGuess?: boolean;
  /** Without one, the theme has its own. */
  surfaceSkin?: SurfaceSkin | undefined;
  chatSkin?: ChatSkin | undefined;
  children: ReactNode;
}

/** Gives the whole window the look that the user has chosen. */
export function AppTheme(props: AppThemeProps) {
  const { spec, mode, isGuess = false, surfaceSkin, chatSkin = plainChats, children } = props;
  const systemIsDark = useMedia("(prefers-color-scheme: dark)");
  const dark = mode === "system" ? systemIsDark : mode === "dark";
  const theme = useFaded(
    useMemo(() => {
      const palette = dark ? spec.dark : spec.light;
      return themeOf(surfaceSkin ? withSurfaces(palette, surfaceSkin) : palette, chatSkin);
    }, [spec, dark, surfaceSkin, chatSkin]),
    isGuess,
  );
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    if (isGuess && style.length > 0) return;
    for (const [name, value] of Object.entries(themeVariables(theme))) style.setProperty(name, value);
    style.colorScheme = theme.tokens.palette.brightness;
  }, [theme, isGuess]);
  useEffect(followPresses, []);
  useEffect(unmarkByClicks, []);
  useEffect(unmarkAtMenus, []);
  useEffect(leaveCursorByClicks, []);
  return (
    <ThemeContext value={theme}>
      <meta name="theme-color" content={css(theme.tokens.page)} />
      <ScallopShape />
      {children}
      <Tips />
    </ThemeContext>
  );
}

/** The theme that is seen. Another one fades in over the whole window, since a sudden change dazzles. */
function useFaded(wanted: VelmuraTheme, isGuess: boolean): VelmuraTheme {
  const [seen, show] = useState(wanted);
  const [wasGuess, note] = useState(isGuess);
  // Nobody has seen what a guess gives way to.
  if (wasGuess && seen !== wanted) show(wanted);
  if (wasGuess !== isGuess) note(isGuess);
  const still = useMedia("(prefers-reduced-motion: reduce)");
  useEffect(() => {
    if (wanted === seen) return;
    if (still || document.hidden || !document.startViewTransition) return show(wanted);
    const fade = document.startViewTransition(() => flushSync(() => show(wanted)));
    // The fade is cut short by the next one, or when the window is hidden.
    fade.ready.catch(() => {});
  }, [wanted, seen, still]);
  return seen;
}

/** Gives a part of the window a look of its own, as a preview has. */
export function ThemeScope({ theme, children }: { theme: VelmuraTheme; children: ReactNode }) {
  const variables = useMemo(() => themeVariables(theme), [theme]);
  const colorScheme = theme.tokens.palette.brightness;
  return (
    <ThemeContext value={theme}>
      <div className={styles.scope} style={{ ...variables, colorScheme }}>
        {children}
      </div>
    </ThemeContext>
  );
}

/** Lets whatever stands on a card of this colour be read. Without one it changes nothing. */
export function CardTint({ tint, children }: { tint: Colour | undefined; children: ReactNode }) {
  const { tokens } = useTheme();
  const tinted = useMemo(() => (tint === undefined ? tokens : tokensOnTint(tokens, tint)), [tokens, tint]);
  return <TokenScope tokens={tinted}>{children}</TokenScope>;
}

/** Lets whatever stands on a popup be read, also on one that the user has painted. */
export function PopupScope({ children }: { children: ReactNode }) {
  const { tokens, chrome } = useTheme();
  const onPopup = useMemo(() => tokensOnPopup(tokens, chrome), [tokens, chrome]);
  return <TokenScope tokens={onPopup}>{children}</TokenScope>;
}

export function MenuScope({ children }: { children: ReactNode }) {
  const { tokens, chrome } = useTheme();
  const onMenu = useMemo(() => tokensOnMenu(tokens, chrome), [tokens, chrome]);
  return (
    <TokenScope tokens={onMenu} className={styles.menu}>
      {children}
    </TokenScope>
  );
}

/** One bubble of a chat with all that stands in it. */
export function BubbleScope({ side, children }: { side: BubbleSide; children: ReactNode }) {
  const theme = useTheme();
  const inside = useMemo(() => ({ ...theme, tokens: theme[side].tokens }), [theme, side]);
  return (
    <ThemeContext value={inside}>
      <div className={bubble[side]}>{children}</div>
    </ThemeContext>
  );
}

interface TokenScopeProps {
  tokens: VelmuraTokens;
  className?: string | undefined;
  children: ReactNode;
}

function TokenScope({ tokens, className = styles.scope, children }: TokenScopeProps) {
  const theme = useTheme();
  const inside = useMemo(() => ({ ...theme, tokens }), [theme, tokens]);
  if (tokens === theme.tokens) return children;
  const style = { ...tokenVariables(tokens), ...groundVariables(theme, tokens) };
  return (
    <ThemeContext value={inside}>
      <div className={className} style={style}>
        {children}
      </div>
    </ThemeContext>
  );
}
