/*
 * Renders samples of the theme for looking at: its colours, texts, bubbles, surfaces and
 * wallpapers. The components take no props and keep no state. Some read the current theme through
 * `useTheme` and pass its values on, others rely on CSS variables and on the scopes around their
 * content. `Themes` alone builds themes of its own, and gives each preview its own `ThemeScope`.
 */
import { Icon } from "../elements/icons/icon.tsx";
import { ChromePanel } from "../over/chrome-surfaces.tsx";
import { PopupSurface } from "../over/popups/popup-surface.tsx";
import { Text } from "../text/text.tsx";
import { AmbientBackground } from "./ambient-background.tsx";
import { ChatBackdrop, WallpaperPainting } from "./chat-backdrop.tsx";
import { css } from "./colour.ts";
import { appThemes } from "./palettes.ts";
import { skinSwatches } from "./skin-colours.ts";
import styles from "./theme.kit.module.css";
import { themeOf } from "./theme.ts";
import { BubbleScope, CardTint, MenuScope, ThemeScope, useTheme } from "./themed.tsx";
import { wallpapers } from "./wallpapers.ts";

/**
 * Shows colours from both halves of the theme, the tokens and the general colours, in one list.
 */
export function Colours() {
  const { tokens, colors } = useTheme();
  const { page, surface, surface2, border, ink, ink2, muted, green } = tokens;
  const { brand, onBrand, success, warn, danger } = colors;
  // The property names are the labels and the React keys, and their order is the order on screen.
  // A further colour has to be taken out of `tokens` or `colors` above and added here.
  const shown = {
    page,
    surface,
    surface2,
    border,
    ink,
    ink2,
    muted,
    green,
    brand,
    onBrand,
    success,
    warn,
    danger,
  };
  return (
    <ul className={styles.colours}>
      {Object.entries(shown).map(([name, colour]) => (
        <li key={name}>
          <span style={{ background: css(colour) }} />
          {name}
        </li>
      ))}
    </ul>
  );
}

/**
 * Takes the colours from CSS variables and not from `useTheme`, so it shows what a stylesheet
 * would get. The names go into `var()` unchanged, which suits these because they have no capitals;
 * one like `onBrand` would have to be written "on-brand". `--danger` is the warning colour meant
 * for text, while the fill has `--danger-fill`.
 */
export function Inks() {
  return (
    <div className={styles.inks}>
      {["ink", "ink2", "muted", "green", "danger"].map((name) => (
        <Text as="p" key={name} style={{ color: `var(--${name})` }}>
          Say things to each other, and to nobody else.
        </Text>
      ))}
    </div>
  );
}

/**
 * A short talk that puts the parts of a bubble on show: a name, running text and times, a quote in
 * the sent bubble and a card with an icon in the last received one. Each bubble lies in a
 * `BubbleScope` for its side, as the two sides have inks of their own.
 */
export function Chat() {
  return (
    <div className={styles.chat}>
      <ChatBackdrop>
        <div className={styles.messages}>
          <BubbleScope side="received">
            <div className={styles.bubble}>
              <Text as="strong">Ada</Text>
              <Text as="p">Are you still up? I have a long story, and the good biscuits.</Text>
              <Text as="time">21:04</Text>
            </div>
          </BubbleScope>
          <BubbleScope side="sent">
            <div className={`${styles.bubble} ${styles.mine}`}>
              <Text as="div" className={styles.quote}>
                the good biscuits
              </Text>
              <Text as="p">Always. The kettle is on.</Text>
              <Text as="time">21:05</Text>
            </div>
          </BubbleScope>
          <BubbleScope side="received">
            <div className={styles.bubble}>
              <div className={styles.card}>
                <Icon name="schedule" size={20} />
                <Text>Tea, in ten minutes</Text>
              </div>
              <Text as="time">21:05</Text>
            </div>
          </BubbleScope>
        </div>
      </ChatBackdrop>
    </div>
  );
}

export function Themes() {
  // `flatMap` keeps the light and the dark palette of one theme next to each other. The arrow
  // function hands over the palette alone, where a bare `map(themeOf)` would pass the index as a
  // second argument.
  const previews = appThemes.flatMap(({ light, dark }) => [light, dark]).map((palette) => themeOf(palette));
  // The key joins brand and brightness, as in "#96be37light", because a light and a dark palette
  // may share a brand. Two palettes alike in both would get the same key, which React needs to be
  // unique among siblings.
  return (
    <div className={styles.themes}>
      {previews.map((theme) => (
        <ThemeScope key={css(theme.colors.brand) + theme.tokens.palette.brightness} theme={theme}>
          <div className={styles.preview}>
            <ChatBackdrop>
              <BubbleScope side="received">
                <Text className={styles.line ?? ""}>Tea?</Text>
              </BubbleScope>
              <BubbleScope side="sent">
                <Text className={`${styles.line} ${styles.reply}`}>Always</Text>
              </BubbleScope>
            </ChatBackdrop>
          </div>
        </ThemeScope>
      ))}
    </div>
  );
}

/**
 * Puts a popup, a menu and a small panel side by side, so that their fills, inks and edges can be
 * compared. The menu is a plain element inside `MenuScope`, whereas the search field and the tip
 * get their look from their classes, outside any scope set here.
 */
export function Surfaces() {
  return (
    <div className={styles.surfaces}>
      <PopupSurface role="group" className={styles.question}>
        <Text as="h3" className={styles.title ?? ""}>
          Leave this group?
        </Text>
        <Text as="p" className={styles.text ?? ""}>
          You won't see what is written there from now on.
        </Text>
      </PopupSurface>
      <MenuScope>
        <div className={styles.menu}>
          <Text>Reply</Text>
          <Text>Forward</Text>
          <Text>Copy</Text>
        </div>
      </MenuScope>
      <div className={styles.small}>
        <ChromePanel>
          <Text>Saved</Text>
        </ChromePanel>
        <Text className={styles.search ?? ""}>Search</Text>
        <Text className={styles.tip ?? ""}>Close</Text>
      </div>
    </div>
  );
}

/**
 * Draws one card for each swatch, from near black to white, to show whether title and text stay
 * readable on every tint. The colour itself is the key, so no two swatches may have the same one.
 */
export function TintedCards() {
  return (
    <div className={styles.cards}>
      {skinSwatches.map(({ colour: tint }) => (
        <CardTint key={tint} tint={tint}>
          <div className={styles.tinted}>
            <Text as="strong">Title</Text>
            <Text>and more</Text>
          </div>
        </CardTint>
      ))}
    </div>
  );
}

/**
 * All the wallpapers are painted over the chat background of the current theme, so the same
 * pattern can look different under another theme. The list has "none" in it, which gets an entry
 * like the rest.
 */
export function Wallpapers() {
  const { chat } = useTheme();
  return (
    <ul className={styles.wallpapers}>
      {wallpapers.map((wallpaper) => (
        <li key={wallpaper}>
          <div>
            <WallpaperPainting wallpaper={wallpaper} ground={chat.background} />
          </div>
          {wallpaper}
        </li>
      ))}
    </ul>
  );
}

/**
 * Passes `null` as the content, so that nothing stands on the background and it can be seen by
 * itself.
 */
export function AmbientGround() {
  return (
    <div className={styles.ambient}>
      <AmbientBackground still={false} calm={false}>
        {null}
      </AmbientBackground>
    </div>
  );
}
