/*
 * Draws the thumb beside a quoted Flash by looking its id up in the list: a picture, the letters
 * “Aa” or an icon while it is found, and a bolt once it isn't. Pictures have a component of their
 * own, because only they need bytes, and the hook that fetches them can't be called conditionally.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import type { StoryItem } from "../story-item.ts";
import styles from "./story-quote-thumb.module.css";

/** Stands beside the quote of a Vazad, for as long as that can be seen. */
export function StoryQuoteThumb({ id, size }: { id: string; size: number }) {
  const item = useApp(({ flashes }) => flashes.list.liveById(id));
  // A size of 40 gives an icon of 22 and, for a text, letters of 14.4, so both keep their
  // proportion to the thumb.
  const glyph = size * 0.55;
  if (!item)
    return (
      <span className={styles.ended} data-testid="quote-thumb-flash-ended">
        <GradientIcon name="bolt" size={glyph} />
      </span>
    );
  if (item.kind === "image") return <QuotedPhoto item={item} glyph={glyph} />;
  const icon = item.kind === "video" ? "videocam" : item.kind === "audio" ? "mic" : "bolt";
  return (
    <span className={styles.box} data-testid="quote-thumb-flash">
      {item.kind === "text" ? (
        <Text verbatim as="strong" style={{ fontSize: size * 0.36 }}>
          Aa
        </Text>
      ) : (
        <Icon name={icon} size={glyph} />
      )}
    </span>
  );
}

function QuotedPhoto({ glyph, item }: { glyph: number; item: StoryItem }) {
  const { media } = useAppState().flashes;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is fetched once, also when somebody reacts meanwhile
  const { value: picture } = useRead(() => media.fetchStoryImage(item), [media, item.id]);
  // Serves twice: while there are no bytes, whether they are on their way or couldn't be fetched,
  // and when those that came can't be drawn.
  const placeholder = <Icon name="bolt" size={glyph} />;
  return (
    <span className={styles.box} data-testid={`quote-thumb-flash-${item.id}`}>
      {picture ? <BytesPicture bytes={picture} broken={placeholder} /> : placeholder}
    </span>
  );
}
