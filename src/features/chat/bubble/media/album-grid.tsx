/*
 * Lays out an album as a square of tiles, leaving it to `albumTiles` which item goes where. A tile
 * without an item shows how many are hidden, or else an hourglass.
 */
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { BubbleProps } from "../bubble-props.ts";
import { albumTiles, allPlaces } from "./album-layout.ts";
import styles from "./tiles.module.css";
import { More, Tile } from "./tiles.tsx";

/** Photos and videos that were sent in one go, as a square of up to four tiles. */
export function AlbumGrid({ album = [], albumCount, albumGone, conversation }: BubbleProps) {
  const lang = useLang();
  // Once the album has stopped growing, every place without an item counts as gone. If two of
  // three came, the third tile is dropped rather than left waiting for good.
  const isGrowing = useApp(({ media }) => media.albums.isGrowing(conversation, album));
  return (
    <div className={styles.album} data-testid="album-grid">
      {albumTiles(album, albumCount, isGrowing ? albumGone : allPlaces).map(({ area, member, more }) => {
        const style = { gridArea: area };
        return member ? (
          <Tile
            key={member.id}
            conversation={conversation}
            message={member}
            style={style}
            decodeWidth={420}
            more={more}
            compact
          />
        ) : (
          <div key={area} className={styles.tile} style={style}>
            {more > 0 ? <More count={more} /> : <Icon name="hourglassBottom" label={lang.tx("Waiting")} />}
          </div>
        );
      })}
    </div>
  );
}
