/*
 * Shows the public posts that carry one hashtag, a page at a time. The first page is asked for
 * when the screen opens; a refresh asks for it again, and "Show more" passes on the cursor of the
 * last page. Each answer goes through withPage, which decides whether it replaces what is shown,
 * is added to it or only brings an error. Unwanted cards and broadcasts are filtered out when
 * drawing, while the state keeps all that was fetched.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { TextButton, VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { type Broadcast, isBroadcast, withBroadcast } from "../ads/broadcast.ts";
import { BroadcastTile } from "../ads/broadcast-tile.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Pull, V4RefreshButton } from "../elements/pages/refreshing.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { feedKey } from "../feeds/feed-item.ts";
import { mergePublic } from "../feeds/feed-rows.ts";
import type { WavePage } from "../feeds/feeds.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import { WaveTile } from "../post-cards/wave-tile.tsx";
import styles from "./frequency-screen.module.css";

interface FrequencyScreenProps {
  /** In lower case and without its sign. */
  tag: string;
}

/** The public posts that carry a hashtag, the newest first. */
export function FrequencyScreen({ tag }: FrequencyScreenProps & PageProps) {
  const { feeds } = useAppState().zidure;
  const [found, setFound] = useState<WavePage>();
  // Without a cursor this fetches the first page and replaces the list; with one it fetches what
  // follows and adds to it.
  const { busy, run } = useAction(async (cursor?: string) => {
    const page = await feeds.frequencyPage(tag, cursor);
    // Built on the state at the time the answer is taken in, not the one from when the request
    // began.
    setFound((before) => withPage(before, page, cursor !== undefined));
  });
  // An effect event may be left out of the effect's dependencies, so the empty list makes this
  // load on opening and not after every render.
  const begin = useEffectEvent(() => void run());
  useEffect(() => begin(), []);
  const refresh = () => void run();

  // Filtering the kept page here means that a change in what the user wants shows without fetching
  // again.
  const cards = useApp(({ zidure }) => found?.cards.filter((card) => zidure.wants(card)) ?? []);
  const broadcast = useApp(({ zidure }) =>
    found?.broadcast && !zidure.broadcasts.isUnwanted(found.broadcast) ? found.broadcast : undefined,
  );
  // A cursor can be left even when every fetched card is unwanted. The empty notice therefore
  // waits until there is no further page, and "Show more" stays in reach.
  const { error, next } = found ?? {};
  return (
    <PageScaffold
      appBar={
        <VelmuraAppBar
          title={verbatim(`~${tag}`)}
          home={false}
          actions={
            <>
              <V4RefreshButton busy={busy} onRefresh={refresh} />
              <V4HomeMark />
            </>
          }
        />
      }
    >
      <V4Pull busy={busy} onRefresh={refresh} />
      <header className={styles.head}>
        <Text as="p">
          Every public post that carries this hashtag, newest first. Reading it sends no account and no token.
        </Text>
        <FollowHashtag tag={tag} />
        {error !== undefined && !busy && (
          <Text as="p" className={styles.error} role="alert">
            {error}
          </Text>
        )}
      </header>
      {cards.length > 0 && (
        <div className={styles.list} data-testid="frequency-list">
          <RowsInSight name="Posts" items={withBroadcast(cards, broadcast)} keyOf={keyOf}>
            {(item, tabIndex) =>
              isBroadcast(item) ? (
                <BroadcastTile broadcast={item} tabIndex={tabIndex} />
              ) : (
                <Found card={item} tabIndex={tabIndex} />
              )
            }
          </RowsInSight>
        </div>
      )}
      {cards.length === 0 && (busy || !found) && (
        <div className={styles.waiting}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
      {cards.length === 0 && found && !busy && next === undefined && (
        <V4Empty
          icon="graphicEq"
          title="No posts carry this hashtag in the last 30 days."
          text={["Write ~{0} in a post and it appears here.", tag]}
          testId="frequency-empty"
        />
      )}
      {next !== undefined && (
        <div className={styles.more}>
          <TextButton
            label="Show more"
            onPressed={busy ? undefined : () => void run(next)}
            testId="frequency-more"
          />
        </div>
      )}
    </PageScaffold>
  );
}

/** What is shown once this page has come. One that couldn't be fetched changes nothing but the error. */
function withPage(before: WavePage | undefined, page: WavePage, isFurther: boolean): WavePage {
  // After an error the earlier cards, broadcast and cursor stay, so the same page can be asked for
  // again. If the very first page fails there is nothing earlier, and the failed page itself is
  // kept.
  if (page.error !== undefined) return { ...(before ?? page), error: page.error };
  // A first page or a refresh starts over, so pages added earlier are dropped along with any old
  // error.
  if (!before || !isFurther) return { ...page, cards: mergePublic(page.cards) };
  // The cursor comes from the new page, but the broadcast stays the one of the first, so it
  // doesn't change while the user reads on. Old and new cards are merged together and not page by
  // page, so that the merge sees the whole list.
  return { ...page, broadcast: before.broadcast, cards: mergePublic([...before.cards, ...page.cards]) };
}

function FollowHashtag({ tag }: FrequencyScreenProps) {
  const here = usePlace();
  const { feeds } = useAppState().zidure;
  const isFollowed = useApp(({ zidure }) => zidure.feeds.followsFrequency(tag));

  function toggle(): void {
    feeds.toggleFrequency(tag);
    // isFollowed still has its value from the last render, before the toggle, so true here means
    // that the hashtag has just been removed.
    const told = isFollowed
      ? "Removed from your hashtags."
      : "Added to your hashtags in Trending. The list stays on this device.";
    showVelmuraSnack(here, told, { kind: "success" });
  }

  return (
    <VelmuraButton
      label={isFollowed ? "Followed on this device" : "Follow this hashtag"}
      icon={isFollowed ? "check" : "graphicEq"}
      kind={isFollowed ? "secondary" : "primary"}
      onPressed={toggle}
      testId="frequency-attune"
    />
  );
}

function Found({ card, tabIndex }: { card: WaveCard; tabIndex: number }) {
  const here = usePlace();
  const { likes } = useAppState().zidure;
  // The outcome of the like is told to the user in either case, and busy covers the wait for it.
  // Each row has its own action, so one like doesn't mark other rows as busy.
  const like = useAction(async () => tellOutcome(here, await likes.amplifyWave(card)));
  return (
    <article className={styles.post} tabIndex={tabIndex} data-testid={`freq-${card.post.id}`}>
      <WaveTile
        card={card}
        busy={like.busy}
        onOpen={() => openPublicPost(here, card.echo.id, card.post.id)}
        onLike={like.run}
      />
    </article>
  );
}

function keyOf(item: WaveCard | Broadcast): string {
  // Broadcasts and posts share one list, and the prefix keeps a broadcast's key apart from those
  // of the posts.
  return isBroadcast(item) ? `broadcast-tile-${item.id}` : feedKey(item);
}
