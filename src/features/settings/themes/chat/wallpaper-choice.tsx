/*
 * Shows which wallpaper the chats have and lets the user change it. The row opens a sheet that has
 * two ways out: a pattern is handed back to the row, which stores it, while a picture is stored
 * from within the sheet, which then closes with nothing. The row must therefore leave the skin
 * alone when it gets no pick. A picture takes precedence over a pattern in all that is shown here.
 */
import type { PageProps } from "#core/pages.ts";
import { choosePictureFromData } from "#features/media/cropping/pick-one-photo.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Lang, Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { useSealedPicture, WallpaperPainting } from "#ui/theme/chat-backdrop.tsx";
import { type ChatSkin, withChoices } from "#ui/theme/chat-skin.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { type Wallpaper, wallpapers } from "#ui/theme/wallpapers.ts";
import { useAction } from "#ui/use-action.ts";
import { SwatchButton } from "../colours/swatch-row.tsx";
import { EditorNote, SheetColumn, SheetHeading } from "../editor-parts.tsx";
import { useChatSkin } from "../use-skins.ts";
import styles from "./wallpaper-choice.module.css";
import { chooseWallpaperPicture } from "./wallpaper-picture.ts";

/**
 * The record type demands a name for each pattern, so a new `Wallpaper` doesn't compile until it
 * is named here.
 */
const names: Record<Wallpaper, string> = {
  none: "None",
  dots: "Dots",
  grid: "Grid",
  waves: "Waves",
  diagonal: "Diagonal",
  hex: "Honeycomb",
  rings: "Rings",
  leaves: "Leaves",
  crosshatch: "Crosshatch",
  confetti: "Confetti",
};

/** Without a pattern, the user wants the theme's own. */
interface WallpaperPick {
  /**
   * Undefined inside a pick is a choice, unlike a sheet that closes without any pick, which
   * changes nothing.
   */
  wallpaper: Wallpaper | undefined;
}

/** Says what lies behind the chats, and opens the choice of it. */
export function WallpaperRow() {
  const here = usePlace();
  const [skin, change] = useChatSkin();
  const { tokens, chat } = useTheme();
  // While this gives no bytes, the sample in the row falls back to the pattern.
  const picture = useSealedPicture(skin.image);
  const pattern = skin.wallpaper ?? tokens.palette.wallpaper;
  // The pattern "none" is a choice as well, being a string that isn't empty: it reads "None",
  // while no choice at all reads "The theme's own · " and the name of the theme's pattern.
  const patternName = skin.wallpaper ? names[pattern] : `The theme's own · ${names[pattern]}`;

  async function open(): Promise<void> {
    const pick = await showVelmuraSheet<object, WallpaperPick>(
      here,
      WallpaperSheet,
      {},
      { title: "Wallpaper" },
    );
    // The picture is cleared along with the new pattern, as it would otherwise still count before
    // it. Without a pick nothing may be written: the sheet may just have stored a picture, and
    // this would remove it.
    if (pick) change((now) => withChoices(now, { wallpaper: pick.wallpaper, image: undefined }));
  }

  // The subtitle goes by the stored image and the sample by its loaded bytes, so the row can say
  // "Your picture" before the picture appears.
  return (
    <PanelRow
      icon="texture"
      title="Wallpaper"
      subtitle={skin.image ? "Your picture" : patternName}
      onTap={open}
      control={
        <SwatchButton icon="image" label="Choose the wallpaper" onTap={open} testId="swatch-Wallpaper">
          {picture ? (
            <BytesPicture bytes={picture} />
          ) : (
            <WallpaperPainting wallpaper={pattern} ground={chat.background} />
          )}
        </SwatchButton>
      }
    />
  );
}

/** Closes with the pattern that is picked. A picture it stores itself, so that it can stay open when that fails. */
function WallpaperSheet({ close }: PageProps<WallpaperPick>) {
  const here = usePlace();
  const lang = useLang();
  const [skin] = useChatSkin();
  // Used for the first card and the note, which show the theme's pattern even while the user has
  // another.
  const themesOwn = useTheme().tokens.palette.wallpaper;
  // Closes only once a picture is stored, and without a pick, so that the row doesn't clear it. If
  // the user backs out, or storing throws, `close` isn't reached and the sheet stays open.
  const fromGallery = useAction(async () => {
    if (await chooseWallpaperPicture(here)) close();
  });
  // Differs only in the chooser that is passed on; scaling and storing are the same.
  const fromMedia = useAction(async () => {
    if (await chooseWallpaperPicture(here, choosePictureFromData)) close();
  });
  // The leading undefined makes the card for the theme's own pattern. It is marked when neither a
  // picture nor a pattern is chosen, by the same comparison as the others, and no card is marked
  // while a picture is in use.
  return (
    <SheetColumn>
      <EditorNote text={inUse(skin, themesOwn, lang)} />
      <div className={styles.room}>
        <div className={styles.cards}>
          {[undefined, ...wallpapers].map((wallpaper) => (
            <WallpaperCard
              key={wallpaper ?? "theme"}
              name={wallpaper ? names[wallpaper] : "Theme's own"}
              pattern={wallpaper ?? themesOwn}
              selected={!skin.image && wallpaper === skin.wallpaper}
              onTap={() => close({ wallpaper })}
              testId={`wallpaper-${wallpaper ?? "theme"}`}
            />
          ))}
        </div>
      </div>
      <SheetHeading title="A picture of your own" />
      <VelmuraButtonBar fullWidth>
        <VelmuraButton
          kind="secondary"
          icon="photoLibrary"
          label="From the gallery"
          busy={fromGallery.busy}
          onPressed={fromGallery.run}
          testId="wallpaper-gallery"
        />
        <VelmuraButton
          kind="secondary"
          icon="permMedia"
          label="From Velmura · Data"
          busy={fromMedia.busy}
          onPressed={fromMedia.run}
          testId="wallpaper-media"
        />
      </VelmuraButtonBar>
    </SheetColumn>
  );
}

/**
 * The picture is asked for first, so it is named even where a pattern is stored too.
 */
function inUse({ image, wallpaper }: ChatSkin, themesOwn: Wallpaper, lang: Lang): Words {
  if (image) return "In use: your picture";
  // The name is translated on its own before it goes into the sentence: "dots" gives "In use: {0}"
  // with the translated "Dots".
  if (wallpaper) return ["In use: {0}", lang.tx(names[wallpaper])];
  return ["In use: the theme's own ({0})", lang.tx(names[themesOwn])];
}

interface WallpaperCardProps {
  name: string;
  /**
   * What is painted, which for the theme's card is the theme's pattern, though its pick carries
   * undefined.
   */
  pattern: Wallpaper;
  selected: boolean;
  onTap: () => void;
  testId: string;
}

function WallpaperCard({ name, pattern, selected, onTap, testId }: WallpaperCardProps) {
  const lang = useLang();
  const { background } = useTheme().chat;
  // The card is a small chat: the pattern on the present chat background, with three empty bubbles
  // of 52, 44 and 34 percent width over it. The label translates the name first, then the phrase
  // around it.
  return (
    <button
      type="button"
      className={styles.card}
      aria-label={lang.tx("{0} wallpaper", lang.tx(name))}
      aria-pressed={selected}
      data-testid={testId}
      onClick={onTap}
    >
      <span className={styles.picture}>
        <WallpaperPainting wallpaper={pattern} ground={background} opacity={0.16} />
        <span className={styles.received} style={{ width: "52%" }} />
        <span className={styles.sent} style={{ width: "44%" }} />
        <span className={styles.received} style={{ width: "34%" }} />
        {selected && (
          <span className={styles.badge} data-testid="wallpaper-chosen">
            <Icon name="check" size={15} />
          </span>
        )}
      </span>
      <Text className={styles.name} maxLines={1}>
        {name}
      </Text>
    </button>
  );
}
