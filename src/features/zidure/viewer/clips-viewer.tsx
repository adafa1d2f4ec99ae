/*
 * Shows the clips of several posts as full pages, one in front, below a header that counts them.
 * The position lives in the outer component alone: `FullPages` reports a turn, the new position
 * goes back in as `at`, and each page it renders is told whether it is in front. That flag ends at
 * the video player as `active`. A page takes its clip's bytes from the app's pictures through a
 * memory source, and shows the author, the caption and the buttons of the same card with it.
 */
import { useMemo, useState } from "react";
import { memorySource } from "#features/media/playing/sources.ts";
import { VideoPlayer } from "#features/media/playing/video-player.tsx";
import { MediaViewerHeader } from "#features/media/viewer/viewer-header.tsx";
import { ViewerPage } from "#features/media/viewer/viewer-page.tsx";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoAuthor } from "../avatars/echo-author.tsx";
import { FullPages } from "../elements/pages/full-pages.tsx";
import { postMediaOf } from "../media/post-media-of.ts";
import { PublicPicture } from "../media/public-picture.tsx";
import { like, type PostDeed, repost, share } from "../post-cards/menu/post-deeds.ts";
import { replyToPublicPost } from "../post-cards/open-post.ts";
import { usePostFacts } from "../post-cards/post-facts.ts";
import styles from "./clips-viewer.module.css";

interface EchoClipsViewerProps {
  cards: readonly WaveCard[];
  /**
   * Counts from zero and is used as it stands, so it must lie within `cards`. `openEchoClips` sees
   * to that: it clamps the position and opens nothing for an empty list.
   */
  first: number;
}

/** The clips of several posts, of which the one in front plays. */
export function EchoClipsViewer({ cards, first }: EchoClipsViewerProps) {
  // `first` counts for the first render only; a later change of it doesn't turn the page.
  const [at, setAt] = useState(first);
  // With three cards and `at` 1 this is "2 / 3". A single card gets no counter.
  const counter = cards.length > 1 ? `${at + 1} / ${cards.length}` : undefined;
  return (
    <ViewerPage label="Clips" header={<MediaViewerHeader counter={counter} />}>
      <FullPages
        items={cards}
        at={at}
        onTurn={setAt}
        testId="clips-pages"
        pageId={({ post }) => `clip-page-${post.id}`}
      >
        {(card, inFront) => <ClipPage card={card} active={inFront} />}
      </FullPages>
    </ViewerPage>
  );
}

function ClipPage({ card, active }: { card: WaveCard; active: boolean }) {
  const { pictures } = useAppState().zidure;
  // A card may turn out to have no clip, which is why the address and the poster below are read
  // with `?.`.
  const { clip } = useMemo(() => postMediaOf(card), [card]);
  // Kept while the address stays the same, so that a new render, as when the page comes to the
  // front, doesn't hand the player another source for the same clip.
  const source = useMemo(
    () => memorySource((unwanted) => pictures.clip(clip?.url, unwanted), "video/mp4"),
    [clip?.url, pictures],
  );
  return (
    <div className={styles.page}>
      <VideoPlayer
        source={source}
        active={active}
        poster={<PublicPicture address={clip?.poster} fit="contain" />}
      />
      <Words card={card} />
      <Deeds card={card} />
    </div>
  );
}

function Words({ card }: { card: WaveCard }) {
  const { echo, post } = card;
  // The title goes before the body, which stands in when the title is empty. Runs of spaces and
  // line breaks become one space, so "A  clip" reads "A clip"; if nothing is left, no caption is
  // rendered.
  const caption = (post.title || post.body).replace(/\s+/g, " ").trim();
  return (
    <div className={styles.words}>
      <EchoAuthor
        tag={EchoPost.tag(post)}
        voice={post.voice}
        size={26}
        pav={post.pav}
        photo={EchoPost.photoIn(post, echo.id)}
      />
      <Text verbatim maxLines={1} className={styles.echo}>
        {PublicEcho.display(echo)}
      </Text>
      {caption && (
        <Text verbatim maxLines={3} className={styles.caption}>
          {caption}
        </Text>
      )}
    </div>
  );
}

function Deeds({ card }: { card: WaveCard }) {
  const here = usePlace();
  const { echo, post } = card;
  const { liked, likes, replies, reposted, reposts } = usePostFacts(card);
  // A deed takes two cards. `V4PostBubbles` gives it the card it was handed and the one that
  // `useCarried` made of it; here the same card serves as both.
  const run = (deed: PostDeed) => () => attempt(here, () => deed.run(here, card, card));
  // In a closed echo this gives nothing to tap, and `Deed` then disables its button. Replying and
  // sharing don't pass through here, so they stay usable.
  const ifOpen = (deed: PostDeed) => (echo.closed ? undefined : run(deed));
  return (
    <div className={styles.deeds}>
      <Deed
        icon={liked ? "favorite" : "favoriteBorder"}
        label="Like"
        count={likes}
        done={liked}
        onTap={ifOpen(like)}
        testId={`clip-amplify-${post.id}`}
      />
      <Deed
        icon="forum"
        label="Reply"
        count={replies}
        onTap={() => void replyToPublicPost(here, echo.id, post.id)}
        testId={`clip-reverb-${post.id}`}
      />
      <Deed
        icon="repeat"
        label="Repost"
        count={reposts || undefined}
        done={reposted}
        onTap={ifOpen(repost)}
        testId={`clip-resound-${post.id}`}
      />
      <Deed icon="share" label="Share" onTap={run(share)} testId={`clip-share-${post.id}`} />
    </div>
  );
}

interface DeedProps {
  icon: IconName;
  label: string;
  /** Stands in the place of its name. */
  count?: number | undefined;
  /**
   * Left out for a button that is no toggle, which then has no `aria-pressed` at all, rather than
   * a false one.
   */
  done?: boolean;
  onTap: (() => void) | undefined;
  testId: string;
}

function Deed({ icon, label, count, done, onTap, testId }: DeedProps) {
  const name = useLang().tx(label);
  // Only a missing count gives way to the name: no likes show as "0", while no reposts show as
  // "Repost", because `Deeds` turns that zero into `undefined`. The spoken label has both, as in
  // "Like 3".
  const words = count === undefined ? name : String(count);
  return (
    <button
      type="button"
      className={styles.deed}
      aria-label={count === undefined ? name : `${name} ${count}`}
      aria-pressed={done}
      disabled={!onTap}
      data-testid={testId}
      onClick={onTap}
    >
      <Icon name={icon} size={28} />
      <Text verbatim>{words}</Text>
    </button>
  );
}
