/*
 * Draws one row of a thread, the root or a reply, from a `ThreadRow` that was worked out
 * beforehand. `ThreadPost` lays out the fold lines, the face and the head, then leaves the words
 * and media to `Content` and the buttons to `Strip`. No state is kept here: folding, replying,
 * liking and moderating go back through `onFold`, `onReply` and `deeds`, while likes and the clock
 * are read through `useApp`.
 */
import { VoiceRef } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoBadge } from "../avatars/echo-badge.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import { WaveMark } from "../avatars/wave-mark.tsx";
import { EchoChapterBody } from "../chapters/chapter-body.tsx";
import { EchoMediaCarousel } from "../media/media-carousel.tsx";
import { PublicVoiceNote } from "../media/public-voice-note.tsx";
import { EchoQuoteCard } from "../post-cards/quote-card.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import { openClipAt, openPicturesAt } from "../viewer/open-viewer.ts";
import { ReplyMenu } from "./reply-menu.tsx";
import styles from "./thread.module.css";
import { hasEnded, type ThreadNode } from "./thread-node.ts";
import type { ThreadDeeds } from "./thread-page.tsx";
import type { ThreadRow } from "./thread-rows.ts";

interface ThreadPostProps<Node> {
  row: ThreadRow<Node>;
  isRoot: boolean;
  /**
   * Nobody can reply here. It takes the reply button away and disables the like button, but
   * folding still works.
   */
  closed: boolean;
  tabIndex: number;
  onFold: (id: string) => void;
  onReply: (node: Node) => void;
  deeds: ThreadDeeds<Node>;
}

/** One row of a thread. */
export function ThreadPost<Node extends ThreadNode>(props: ThreadPostProps<Node>) {
  const { row, isRoot, tabIndex, onFold, deeds } = props;
  const { folded, node, replies, within } = row;
  const lang = useLang();
  const { onModerate } = deeds;
  // The hook is called in either case, with `undefined` where there is nothing to do, so that the
  // order of hooks stays the same between renders.
  const press = useLongPress(onModerate && !node.removed ? () => onModerate(node) : undefined);
  // The line under the face runs on through the rows of this reply's own answers, which carry its
  // id in `within`. At depth 5 the answers get the same `within` as the reply itself, so a line
  // begun here would have nothing to join: a reply at depth 4 with two open answers begins one, a
  // reply at depth 5 doesn't. The 5 has to stay equal to `deepest` in thread-rows.ts. The root has
  // no line, as its direct replies start with an empty `within`.
  const opensLine = !isRoot && replies > 0 && !folded && row.depth < 5;
  // Each id in `within` becomes one line, the outermost first, and a tap on it folds that post
  // above rather than this row. For `within` of a and b, the second line folds b.
  return (
    <article
      className={styles.post}
      data-root={isRoot}
      data-testid={`thread-comment-${node.id}`}
      tabIndex={tabIndex}
      {...press}
    >
      {within.map((above) => (
        <ThreadLine key={above} onTap={() => onFold(above)} />
      ))}
      {!isRoot && (
        <div className={styles.side}>
          <Face node={node} size={28} />
          {opensLine && <ThreadLine testId={`thread-line-${node.id}`} onTap={() => onFold(node.id)} />}
        </div>
      )}
      <div className={styles.content}>
        <div className={styles.head}>
          {isRoot && <Face node={node} size={24} />}
          <Author node={node} />
          <Text verbatim maxLines={1} className={styles.time} data-testid={`thread-time-${node.id}`}>
            {useApp(({ clock }) => formatTime(node.at, clock.now(), lang))}
          </Text>
          {!isRoot && <ReplyMenu node={node} actions={deeds.actions} />}
        </div>
        <Content node={node} onOpenQuote={deeds.onOpenQuote} />
        <Strip {...props} />
      </div>
    </article>
  );
}

/** Shows what belongs to a reply. A tap folds it; the keyboard has the button for that. */
function ThreadLine({ onTap, testId }: { onTap: () => void; testId?: string }) {
  return (
    // biome-ignore lint/a11y: "Hide replies" does the same
    <span className={styles.line} data-testid={testId} onClick={onTap} />
  );
}

function Face({ node, size }: { node: ThreadNode; size: number }) {
  const { pav, photo, tag, voice } = node;
  if (voice) return <VoiceAvatar pav={voice.pav} id={voice.id} avatar={voice.avatar} tag={tag} size={size} />;
  return <WaveMark mark={tag} size={size} pav={pav} photo={photo} />;
}

function Author({ node }: { node: ThreadNode }) {
  const here = usePlace();
  const { badge, byConductor, mine, tag, voice } = node;
  // A voice makes the name a button that opens the profile, with the voice handed along as `seed`.
  // Without one, the name is the tag less its digit: "abcd7" becomes "abcd".
  return (
    <span className={styles.author}>
      {voice ? (
        <button
          type="button"
          className={styles.name}
          data-testid={`voice-author-${voice.id}`}
          onClick={() =>
            void here.app.zidure.ways.showProfile(here, voice.handle, { seed: voice, met: node.echoId })
          }
        >
          <Text verbatim maxLines={1}>
            {VoiceRef.nameOf(voice)}
          </Text>
        </button>
      ) : (
        <Text verbatim maxLines={1} className={styles.name}>
          {tag.slice(0, 4)}
        </Text>
      )}
      {voice ? (
        <Text verbatim maxLines={1} className={styles.quiet} data-testid={`thread-handle-${node.id}`}>
          {VoiceRef.display(voice)}
        </Text>
      ) : (
        <EchoBadge kind={badge} size={13} />
      )}
      {mine && <Text className={styles.quiet}>you</Text>}
      {byConductor && <Text className={styles.conductor}>Conductor</Text>}
    </span>
  );
}

function Content({
  node,
  onOpenQuote,
}: {
  node: ThreadNode;
  /**
   * Where this is undefined, the quote card is still drawn but gets no `onTap`.
   */
  onOpenQuote: ThreadDeeds<ThreadNode>["onOpenQuote"];
}) {
  const here = usePlace();
  const { at, audioId, body, clip, echoId, images, quote, removed, title } = node;
  // Chapters and plain replies get the same settings, and text is linkified only where the post
  // belongs to an echo.
  const links = { linkify: echoId !== undefined, postedAt: at };
  if (removed) return <Text className={styles.removed}>Removed</Text>;
  // A body of nothing but spaces counts as empty here, so such a post without title, quote or
  // media ends up with this note. A single picture or a title is enough to draw the parts below.
  if (hasEnded(node)) return <Text className={styles.removed}>This is no longer available.</Text>;
  // `trim` only decides whether there are words to draw; the body is passed on as it was written.
  // A voice note needs the echo's id as well as its own.
  return (
    <div className={styles.parts}>
      {title && (
        <Text verbatim selectable as="h2" className={styles.title}>
          {title}
        </Text>
      )}
      {body.trim() &&
        (node.chapterRoot ? (
          <EchoChapterBody text={body} {...links} testId="thread-chapter" />
        ) : (
          <EchoMarkdown text={body} size={15} {...links} />
        ))}
      {quote && <EchoQuoteCard quote={quote} onTap={onOpenQuote && (() => onOpenQuote(quote))} />}
      <EchoMediaCarousel
        images={images}
        clip={clip}
        height={240}
        onOpen={(initial) => openPicturesAt(here, images, initial)}
        onPlay={(chosen) => openClipAt(here, chosen)}
      />
      {audioId && echoId && <PublicVoiceNote echo={echoId} media={audioId} />}
    </div>
  );
}

function Strip<Node extends ThreadNode>({ row, closed, onFold, onReply, deeds }: ThreadPostProps<Node>) {
  const { folded, node, replies } = row;
  const here = usePlace();
  const lang = useLang();
  const { liked, likes } = useApp(() => deeds.likesOf(node));
  // The like button follows this too: on a closed thread or a removed post it stays, with its
  // number, but can't be pressed. The fold button doesn't depend on it, so the replies under a
  // removed post can still be opened.
  const canReply = !closed && !node.removed;
  // The number on the fold button counts direct answers only. A reply with two answers that have
  // three each says "Show 2 replies", though eight rows may come back.
  return (
    <div className={styles.strip} data-testid={`thread-strip-${node.id}`}>
      <button
        type="button"
        className={styles.deed}
        aria-label={lang.tx("Like")}
        aria-pressed={liked}
        disabled={!canReply}
        data-testid={`thread-like-${node.id}`}
        onClick={() => attempt(here, () => deeds.onLike(node))}
      >
        <Icon name={liked ? "favorite" : "favoriteBorder"} size={17} />
        <Text verbatim>{String(likes)}</Text>
      </button>
      {canReply && (
        <button
          type="button"
          className={styles.deed}
          data-testid={`thread-reply-${node.id}`}
          onClick={() => onReply(node)}
        >
          <Icon name="reply" size={17} />
          <Text>Reply</Text>
        </button>
      )}
      {replies > 0 && (
        <button
          type="button"
          className={styles.fold}
          aria-expanded={!folded}
          data-testid={`thread-fold-${node.id}`}
          onClick={() => onFold(node.id)}
        >
          {!folded ? (
            <Text>Hide replies</Text>
          ) : replies === 1 ? (
            <Text>Show 1 reply</Text>
          ) : (
            <Text slots={[replies]}>{"Show {0} replies"}</Text>
          )}
        </button>
      )}
    </div>
  );
}
