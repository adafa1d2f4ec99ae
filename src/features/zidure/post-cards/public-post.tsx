/*
 * Draws one public post for lists and for the pager, by filling a PostFrame with a header, the
 * words, the media and the actions. Two cards run through it: the one that is listed, and the
 * carried one, which differs from it only for a repost whose post could be found. What is read
 * comes from the carried card, while the repost line and the test ids come from the listed one.
 * Reposts out of a community take a path of their own and skip the header, words and actions used
 * here.
 */
import { memo } from "react";
import { EchoPost, VoiceRef, WaveCard } from "#records/zidure/public-post.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { EchoChapterBody } from "../chapters/chapter-body.tsx";
import { EchoChapterPreview } from "../chapters/chapter-preview.tsx";
import { V4RepostedCommunityPost } from "../communities/cards/reposted-community-post.tsx";
import { V4FollowButton } from "../elements/forms/follow-buttons.tsx";
import { V4PostHeader } from "../elements/posts/post-header.tsx";
import { topicIcon } from "../elements/topics/topic-icons.ts";
import { VerifiedBadge } from "../profiles/verified/verified-badge.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import { v4Ago } from "./ages.ts";
import { PostMenuButton } from "./menu/post-menu-button.tsx";
import { openPublicPost } from "./open-post.ts";
import { PostActions } from "./post-actions.tsx";
import { useCarried } from "./post-facts.ts";
import { PostFrame, type PostShown } from "./post-frame.tsx";
import { PostMedia } from "./post-media.tsx";
import styles from "./public-post.module.css";
import { EchoQuoteCard } from "./quote-card.tsx";
import { quoteDataOf } from "./quote-data.ts";

interface V4PublicPostProps extends PostShown {
  card: WaveCard;
  /** What a tap on it does. */
  onOpen?: (() => void) | undefined;
  /** With all of a long text. Otherwise it has the beginning, and a way to the rest. */
  whole?: boolean;
}

/** One public post, wherever posts are listed. A repost shows the post that it reposts. */
export const V4PublicPost = memo(function V4PublicPost({
  card,
  onOpen,
  whole = false,
  ...shown
}: V4PublicPostProps) {
  // The parts below compare the two by identity. Another object than card means a repost that was
  // resolved; the same object means an ordinary post, or a repost whose post is gone. A copy of
  // card with equal content would therefore be drawn as a repost.
  const carried = useCarried(card);
  const { echo, post } = carried;
  // Read here but left in shown, so that PostFrame still receives it through the spread below.
  const { full = false } = shown;
  // The pager shows what it was given, also when the post was deleted in its thread. What was filed stays as it was.
  const isRemoved = useApp(
    ({ zidure }) => post.removed || (full && zidure.posts.find(echo.id, post.id)?.removed === true),
  );
  // The scope and id belong to the carried post, so seeing a repost notes the reposted post as
  // seen. The test id is built from the listed card, which keeps a post and its repost apart when
  // both stand in one list.
  const frame = {
    ...shown,
    scope: echo.id,
    id: post.id,
    testId: full ? `v4-post-full-${card.post.id}` : `v4p-${card.echo.id}-${card.post.id}`,
  };
  // Asks for both: the listed post is a repost, and the echo of what it carries is a community.
  // The frame gets no header, actions or tap here, as the inner card is given only the repost line
  // and brings the rest itself.
  if (EchoPost.isResound(card.post) && echo.kind === "community")
    return (
      <PostFrame {...frame}>
        <V4RepostedCommunityPost card={card} line={<RepostLine card={card} />} />
      </PostFrame>
    );
  // In full form the frame makes no use of onOpen, and Words is given none either. A chapter
  // preview then falls back to opening the thread, and plain text gets no tap.
  return (
    <PostFrame
      {...frame}
      header={<Header card={card} carried={carried} />}
      title={post.title}
      actions={<PostActions card={card} carried={carried} />}
      removed={isRemoved}
      onOpen={onOpen}
    >
      <Words card={card} carried={carried} whole={whole} onOpen={full ? undefined : onOpen} />
      <PostMedia card={card} carried={carried} />
    </PostFrame>
  );
});

/**
 * Both are handed down together, because a part needs the listed card to know how the post came
 * here and the carried one for what it says.
 */
interface PartProps {
  /** What is listed. */
  card: WaveCard;
  /** The post that it stands for. */
  carried: WaveCard;
}

/**
 * Who wrote the carried post, with the reposter on a line above when the two cards differ. A post
 * without a known author gets a wave-mark for an avatar, its signature or letters for a name, and
 * no handle or way to a profile.
 */
function Header({ card, carried }: PartProps) {
  const here = usePlace();
  const lang = useLang();
  const { echo, post } = carried;
  const author = WaveCard.authorOf(carried);
  // Counted from the carried post, so a post from last week that is reposted today still shows a
  // week.
  const age = useApp(({ clock }) => v4Ago(post.created, clock.now(), lang));
  // Following is offered only where the author is the echo itself, not for a voice that wrote in
  // another echo, and not on the user's own voice.
  const canFollow = useApp(({ zidure }) => author?.id === echo.id && !zidure.profile.isOwnVoice(echo));
  const verified = useApp(({ zidure }) => zidure.access.verified.of(author?.id));
  const tag = EchoPost.tag(post);
  const topic = EchoTopics.byCode(WaveCard.topicOf(carried) ?? "");
  return (
    <div>
      {carried !== card && <RepostLine card={card} />}
      <V4PostHeader
        avatar={
          author ? (
            <VoiceAvatar pav={author.pav} id={author.id} avatar={author.avatar} tag={tag} size={40} />
          ) : (
            <WaveMark mark={tag} size={40} pav={post.pav} photo={EchoPost.photoIn(post, echo.id)} />
          )
        }
        name={author ? VoiceRef.nameOf(author) : (WaveCard.signedBy(carried) ?? EchoPost.letters(post))}
        handle={author && VoiceRef.display(author)}
        age={age}
        badge={verified && <VerifiedBadge kind={verified} size={16} tappable />}
        onName={
          author && (() => void here.app.zidure.ways.openProfile(here, author.handle, { seed: author }))
        }
        nameTestId={`v4-author-${post.id}`}
      >
        {topic && (
          <span style={{ color: topic.colour }} data-tip={lang.tx(topic.label)}>
            <Icon name={topicIcon(topic)} size={16} label={lang.tx(topic.label)} />
          </span>
        )}
        {canFollow && <V4FollowButton echo={echo} />}
        <PostMenuButton card={card} />
      </V4PostHeader>
    </div>
  );
}

/**
 * Names who reposted, from the listed card alone. The line leads to the reposter's profile, except
 * when that is the user or when the repost has no author; then the button is disabled.
 */
function RepostLine({ card }: { card: WaveCard }) {
  const here = usePlace();
  const { keys, ways } = useAppState().zidure;
  const isMine = keys.isVoices(card.post.pn);
  const reposter = WaveCard.authorOf(card);
  // Without an author the echo stands in: a handle of "night" gives ":::night".
  const name = reposter ? VoiceRef.nameOf(reposter) : `:::${card.echo.handle}`;
  return (
    <button
      type="button"
      className={styles.reposted}
      disabled={isMine || !reposter}
      data-testid={`v4-reposted-${card.post.id}`}
      onClick={() => reposter && void ways.openProfile(here, reposter.handle, { seed: reposter })}
    >
      <Icon name="repeat" size={15} />
      {isMine ? (
        <Text maxLines={1}>You reposted</Text>
      ) : (
        <Text maxLines={1} slots={[name]}>
          {"{0} reposted"}
        </Text>
      )}
    </button>
  );
}

/**
 * Takes the listed card too, since only that one tells whether this is a repost and whether its
 * copy of the post was cut.
 */
interface WordsProps extends PartProps {
  /**
   * Matters for chapters only: true draws the chapter body, false its preview. Posts of other
   * forms are given to EchoMarkdown with their whole body either way.
   */
  whole: boolean;
  /**
   * Undefined in the pager, and wherever the list gave no tap.
   */
  onOpen: (() => void) | undefined;
}

/**
 * Puts the text, the way to the rest of it and a quoted post below each other. A body of nothing
 * but white space draws no text at all, so a post of pictures leaves no empty paragraph.
 */
function Words({ card, carried, whole, onOpen }: WordsProps) {
  const here = usePlace();
  const { post } = carried;
  const isRepost = EchoPost.isResound(card.post);
  // A repost that still stands for itself found no post to carry. This relies on useCarried
  // handing back the same object in that case.
  const isGone = isRepost && carried === card;
  // For a lost repost, post is the repost itself. Without this check its own ref could add a quote
  // card below the notice that already says the post is gone.
  const quote = useApp((app) => (isGone ? undefined : quoteDataOf(app, post)));
  // Leads to the carried post and not to the repost. "Show more" uses it when the repost came with
  // only the beginning, and a chapter preview uses it when no onOpen was given.
  const openThread = () => openPublicPost(here, carried.echo.id, post.id);
  return (
    <>
      {isGone && (
        <Text as="p" className={styles.gone} data-testid={`v4-repost-gone-${card.post.id}`}>
          The post that was reposted is no longer available.
        </Text>
      )}
      {post.body.trim() &&
        (post.form === "chapter" && whole ? (
          <EchoChapterBody text={post.body} size={15.5} linkify postedAt={post.created} />
        ) : post.form === "chapter" ? (
          <EchoChapterPreview text={post.body} postedAt={post.created} onOpen={onOpen ?? openThread} />
        ) : (
          <EchoMarkdown text={post.body} size={15.5} linkify postedAt={post.created} onTap={onOpen} />
        ))}
      {carried !== card && card.post.refCut && (
        <button
          type="button"
          className={styles.more}
          data-testid={`v4-repost-more-${card.post.id}`}
          onClick={openThread}
        >
          <Text>Show more</Text>
        </button>
      )}
      {quote && (
        <EchoQuoteCard quote={quote} onTap={() => openPublicPost(here, quote.echoId, quote.postId)} />
      )}
    </>
  );
}
