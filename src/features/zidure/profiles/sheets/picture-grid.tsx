/*
 * Lays out the media of a list of posts as a grid of buttons. Each card is first reduced to a tile
 * with one picture to show, and cards without one drop out. The clips among those tiles form a
 * second list, so that a tapped clip opens in its place among the others, while a tapped picture
 * goes to the caller through onOpen.
 */
import type { WaveCard } from "#records/zidure/public-post.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { GridInSight } from "#ui/lists/grid-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { postMediaOf } from "../../media/post-media-of.ts";
import { PublicPicture } from "../../media/public-picture.tsx";
import { openEchoClips } from "../../viewer/open-clips.ts";
import styles from "./sheets.module.css";

interface EchoPictureGridProps {
  cards: readonly WaveCard[];
  onOpen: (card: WaveCard) => void;
}

/** The pictures and clips of posts, three in a row. A picture leads to its post, and a clip plays before the others. */
export function EchoPictureGrid({ cards, onOpen }: EchoPictureGridProps) {
  const here = usePlace();
  const lang = useLang();
  // Returning an empty array from flatMap drops the card, so filtering and mapping take one pass
  // and the order of the posts is kept.
  const tiles = cards.flatMap((card) => {
    const { clip, images } = postMediaOf(card);
    // A clip is shown by its poster; without one, the post's first image serves.
    const shown = clip?.poster ?? images[0];
    // Three images give a count of 3 and so the library sign. A clip counts as 1 but gets the play
    // sign regardless, and a single image gets no sign.
    return card.post.removed || !shown ? [] : { card, clip, shown, count: clip ? 1 : images.length };
  });
  // Holds the same card objects as the tiles, which the indexOf in onClick relies on: copies would
  // give -1. With picture, clip, clip, the last tile opens at index 1.
  const clips = tiles.filter(({ clip }) => clip).map(({ card }) => card);
  if (tiles.length === 0)
    return (
      <Text as="p" className={styles.none} data-testid="picture-grid-empty">
        No pictures or Clips yet.
      </Text>
    );
  return (
    <div data-testid="picture-grid">
      <GridInSight name="Pictures" items={tiles} keyOf={({ card }) => card.post.id} leastWidth={100} gap={3}>
        {({ card, clip, count, shown }, tabIndex) => (
          <button
            type="button"
            className={styles.tile}
            tabIndex={tabIndex}
            aria-label={lang.tx(clip ? "Play video" : "Photo")}
            data-testid={`picture-${card.post.id}`}
            onClick={() => (clip ? void openEchoClips(here, clips, clips.indexOf(card)) : onOpen(card))}
          >
            <PublicPicture address={shown} broken={<Icon name="brokenImage" size={24} />} />
            {(clip || count > 1) && (
              <span className={styles.sign}>
                <Icon name={clip ? "playArrow" : "photoLibrary"} size={16} />
              </span>
            )}
          </button>
        )}
      </GridInSight>
    </div>
  );
}
