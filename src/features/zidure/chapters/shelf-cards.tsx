import type { ReactNode } from "react";
import { EchoPost } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { v4Ago } from "../cards/ages.ts";
import { openPublicPost } from "../cards/open-post.ts";
import { PublicPicture } from "../media/public-picture.tsx";
import styles from "./shelves.module.css";
import { keyOf, type ShelfItem, sourceOf, titleOf } from "./shelves.ts";

interface ShelfCardProps {
  item: ShelfItem;
}

/** A post with a clip. */
export function VideoCard({ item }: ShelfCardProps) {
  const { echo, post } = item.card;
  const { avatar, id, pav } = post.voice ?? echo;
  return (
    <Card item={item} shelf="watch">
      <span className={styles.film}>
        {item.thumb && <PublicPicture address={item.thumb} />}
        <span className={styles.play}>
          <Icon name="playArrow" size={18} />
        </span>
      </span>
      <span className={styles.below}>
        <VoiceAvatar {...{ avatar, id, pav }} tag={EchoPost.tag(post)} size={34} />
        <Words item={item} />
      </span>
    </Card>
  );
}

/** A post to listen to or to read. */
export function ReadCard({ item }: ShelfCardProps) {
  return (
    <Card item={item} shelf="read">
      <span className={styles.square}>
        <Icon name={item.audio ? "headphones" : "article"} size={28} />
        {item.thumb && <PublicPicture address={item.thumb} />}
      </span>
      <Words item={item} />
    </Card>
  );
}

function Card({ children, item, shelf }: ShelfCardProps & { shelf: string; children: ReactNode }) {
  const here = usePlace();
  const { echo, post } = item.card;
  return (
    <button
      type="button"
      className={styles.card}
      data-shelf={shelf}
      data-testid={`v4-${shelf}-${keyOf(item)}`}
      onClick={() => void openPublicPost(here, echo.id, post.id)}
    >
      {children}
    </button>
  );
}

function Words({ item }: ShelfCardProps) {
  const lang = useLang();
  const source = sourceOf(item);
  const age = useApp(({ clock }) => v4Ago(item.card.post.created, clock.now(), lang));
  return (
    <span className={styles.words}>
      <Text verbatim as="strong" maxLines={2}>
        {titleOf(item) || source}
      </Text>
      <Text verbatim maxLines={1} className={styles.source}>{`${source} · ${age}`}</Text>
    </span>
  );
}
