import { Icon } from "#ui/elements/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { BubbleProps } from "../bubble-props.ts";
import { albumTiles } from "./album-layout.ts";
import styles from "./tiles.module.css";
import { Tile } from "./tiles.tsx";

/** Photos and videos that were sent in one go, as a square of up to four tiles. */
export function AlbumGrid({ album = [], albumCount, conversation }: BubbleProps) {
  const lang = useLang();
  return (
    <div className={styles.album} data-testid="album-grid">
      {albumTiles(album, albumCount).map(({ area, member, more }) => {
        const count = more > 0 && <Text verbatim className={styles.more}>{`+${more}`}</Text>;
        const style = { gridArea: area };
        return member ? (
          <Tile
            key={member.id}
            conversation={conversation}
            message={member}
            style={style}
            decodeWidth={420}
            compact
          >
            {count}
          </Tile>
        ) : (
          <div key={area} className={styles.tile} style={style}>
            {count || <Icon name="hourglassBottom" label={lang.tx("Waiting")} />}
          </div>
        );
      })}
    </div>
  );
}
