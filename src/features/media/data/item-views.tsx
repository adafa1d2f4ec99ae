/*
 * Draws one found message either as a picture tile or as a row with a thumbnail and two lines of
 * text. Both take the same props, split off the button's part, and pass the rest on as the found
 * item to the text helpers. Pictures pass through a safety veil whose props come from a hook on
 * the message, while documents get a glyph instead. Opening is left to the caller through
 * `onOpen`.
 */
import { SafetyVeil, useVeil } from "#features/safety/safety-veil.tsx";
import { isSavable, type Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { SealedImage } from "../pictures/sealed-image.tsx";
import { isPhotoOrVideo } from "../saving/outside-names.ts";
import type { DataPick } from "./data-index.ts";
import { docGlyphFor, spokenName, subtitleOf } from "./item-texts.ts";
import styles from "./item-views.module.css";

export interface ItemViewProps extends DataPick {
  /** For its buttons. */
  tabIndex: number;
  /** Shows a photo or a video in the pager, and opens a document. */
  onOpen: () => void;
}

/**
 * The button is empty and a sibling of the picture, so its `aria-label` is the only name that a
 * screen reader gets from it. The play mark sits inside the veil here, unlike in the row's
 * thumbnail.
 */
export function MediaTile({ onOpen, tabIndex, ...found }: ItemViewProps) {
  const lang = useLang();
  const { message } = found;
  const name = useApp((app) => spokenName(app, found, lang));
  return (
    <div className={styles.tile} data-testid={`media-${message.id}`}>
      <button type="button" className={styles.cover} aria-label={name} tabIndex={tabIndex} onClick={onOpen} />
      <SafetyVeil {...useVeil(message)} compact>
        <SealedImage message={message} decodeWidth={480} fit="cover" />
        {message.mediaKind === "video" && <PlayMark size={26} />}
      </SafetyVeil>
    </div>
  );
}

/** A photo, a video or a document. */
export function ItemRow({ onOpen, tabIndex, ...found }: ItemViewProps) {
  // No label is set on the button in this row, so its name comes from the words inside it.
  const lang = useLang();
  const { message } = found;
  const subtitle = useApp((app) => subtitleOf(app, found, lang));
  // Whatever isn't a photo or a video counts as a document. That decides both the glyph and
  // whether a share icon can appear, which also needs the message to be savable.
  const isDocument = !isPhotoOrVideo(message);
  return (
    <SurfaceCard inset={0} testId={`data-row-${message.id}`}>
      <button type="button" className={styles.row} tabIndex={tabIndex} onClick={onOpen}>
        <span className={styles.thumb}>
          {isDocument ? <DocGlyph message={message} /> : <Thumb message={message} />}
        </span>
        <span className={styles.words}>
          <Text verbatim maxLines={1} className={styles.name}>
            {withoutBidi(message.mediaName) || lang.tx("Shared item")}
          </Text>
          <Text verbatim maxLines={1} className={styles.subtitle}>
            {subtitle}
          </Text>
        </span>
        {isDocument && isSavable(message) && <Icon name="share" size={18} />}
      </button>
    </SurfaceCard>
  );
}

/**
 * A component of its own, because it calls the veil's hook. Called inside the row's choice between
 * glyph and picture, the hook would run conditionally, which React forbids.
 */
function Thumb({ message }: { message: Message }) {
  const isVideo = message.mediaKind === "video";
  // This is `false` for a video, so no broken-image icon is handed on and the play mark alone
  // marks it.
  const broken = !isVideo && <Icon name="brokenImage" size={18} />;
  return (
    <>
      <SafetyVeil {...useVeil(message)} bare>
        <SealedImage message={message} decodeWidth={132} fit="cover" fallback={broken} />
      </SafetyVeil>
      {isVideo && <PlayMark size={16} />}
    </>
  );
}

function PlayMark({ size }: { size: number }) {
  return (
    <span className={styles.play}>
      <Icon name="playArrow" size={size} />
    </span>
  );
}

/**
 * Hidden from screen readers, since the row's text already names the file. The icon shrinks from
 * 22 to 18 to leave room for a label.
 */
function DocGlyph({ message }: { message: Message }) {
  const { icon, label } = docGlyphFor(message.contentType, message.mediaName);
  return (
    <span className={styles.glyph} aria-hidden>
      <GradientIcon name={icon} size={label ? 18 : 22} />
      {label && <Text verbatim>{label}</Text>}
    </span>
  );
}
