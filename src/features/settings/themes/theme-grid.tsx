/*
 * Draws one button for each entry of appThemes, with a small sketch of a chat in that theme's
 * colours. The brightness in use picks which palette of a theme is sketched, and the theme id in
 * the appearance state marks one tile as pressed. A click runs setTheme through attempt, with the
 * place of this component.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { WallpaperPainting } from "#ui/theme/chat-backdrop.tsx";
import { css } from "#ui/theme/colour.ts";
import { appThemes, type ThemePalette } from "#ui/theme/palettes.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import styles from "./theme-grid.module.css";

/** A tile for each built-in theme, light or dark as the window is now. */
export function ThemeGrid() {
  const here = usePlace();
  const active = useApp(({ appearance }) => appearance.appTheme.id);
  // Used below as a computed key, so that each theme hands over just its palette for this
  // brightness.
  const { brightness } = useTheme().tokens.palette;
  return (
    <div className={styles.grid} data-testid="theme-grid">
      {appThemes.map(({ id, name, [brightness]: palette }) => (
        <button
          key={id}
          type="button"
          className={styles.tile}
          aria-pressed={id === active}
          data-testid={`theme-${id}`}
          onClick={() => attempt(here, () => here.app.appearance.setTheme(id))}
        >
          <ChatSketch palette={palette} />
          <Text className={styles.name} maxLines={1}>
            {name}
          </Text>
        </button>
      ))}
    </div>
  );
}

/**
 * The colours come from the palette handed in, not from the theme in use, so that tiles can differ
 * side by side.
 */
function ChatSketch({ palette }: { palette: ThemePalette }) {
  return (
    <span className={styles.picture}>
      <WallpaperPainting wallpaper={palette.wallpaper} ground={palette.chatBg} />
      <svg viewBox="0 0 96 80" aria-hidden="true">
        <rect x="8" y="8" width="80" height="10" rx="3" fill={css(palette.surface2)} />
        <rect x="8" y="22" width="40" height="12" rx="6" fill={css(palette.inBubble)} />
        <rect x="48" y="39" width="40" height="12" rx="6" fill={css(palette.outBubble)} />
        <circle cx="80" cy="64" r="8" fill={css(palette.brand)} />
      </svg>
    </span>
  );
}
