/*
 * Draws the cards for the two shelves. Both kinds share one button, which opens the post, and one
 * block of words with title, source and age; they differ in the picture. A post of a community and
 * one of an echo take separate paths wherever an address or a name is needed, because they are
 * identified differently.
 */
import type { ReactNode } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { createdAt, type FeedItem, feedKey, isOfCommunity } from "../feeds/feed-item.ts";
import { PublicPicture } from "../media/public-picture.tsx";
import { v4Ago } from "../post-cards/ages.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import styles from "./shelves.module.css";
import { type ShelfItem, titleOf } from "./shelves.ts";

/**
 * By default a card takes posts of both kinds. The card for clips narrows this, since it reads the
 * echo and the post directly, and a community post has neither in that shape.
 */
interface ShelfCardProps<Item extends FeedItem = FeedItem> {
  item: ShelfItem<Item>;
}

/** A post with a clip. */
export function VideoCard({ item }: ShelfCardProps<WaveCard>) {
  const { echo, post } = item.card;
  // When no separate author is given, the echo itself supplies the avatar.
  const { avatar, id, pav } = WaveCard.authorOf(item.card) ?? echo;
  return (
    <Card item={item} shelf="watch">
      <span className={styles.film}>
        {item.thumb && <PublicPicture address={item.thumb} />}
        <span className={styles.play}>
          <Icon name="playArrow" size={18} />
        </span>
      </span>
      <span className={styles.below}>
        <VoiceAvatar avatar={avatar} id={id} pav={pav} tag={EchoPost.tag(post)} size={34} />
        <Words item={item} />
      </span>
    </Card>
  );
}

/** A post to listen to or to read. */
export function ReadCard({ item }: ShelfCardProps) {
  // Posts of communities come without a picture and without the audio mark, so they show the
  // article icon alone.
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
  const { card } = item;
  // A thread in a community is found by the community and the post, a public post by its echo and
  // the post. The check also narrows the type, so neither branch can read the other's fields.
  const { run } = useAction(() =>
    isOfCommunity(card)
      ? here.app.zidure.ways.openCommunityThread(here, card.community, card.id)
      : openPublicPost(here, card.echo.id, card.post.id),
  );
  return (
    <button
      type="button"
      className={styles.card}
      data-shelf={shelf}
      data-testid={`v4-${shelf}-${feedKey(card)}`}
      onClick={() => run()}
    >
      {children}
    </button>
  );
}

function Words({ item: { card } }: ShelfCardProps) {
  const lang = useLang();
  // Reads the clock within the selection, so the age is worked out from the app's time together
  // with the name. A community whose info isn't known yields an empty source.
  const { age, source } = useApp(({ clock, zidure }) => {
    const age = v4Ago(createdAt(card), clock.now(), lang);
    if (!isOfCommunity(card)) return { age, source: WaveCard.signedBy(card) ?? EchoPost.letters(card.post) };
    const info = zidure.communities.memberships.communityOf(card.community)?.info;
    return { age, source: info ? CommunityInfo.display(info) : "" };
  });
  // A post without a title or words takes its source as the heading, so the same name stands in
  // both lines.
  return (
    <span className={styles.words}>
      <Text verbatim as="strong" maxLines={2}>
        {titleOf(card) || source}
      </Text>
      <Text verbatim maxLines={1} className={styles.source}>{`${source} · ${age}`}</Text>
    </span>
  );
}
