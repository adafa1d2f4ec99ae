/*
 * Draws one post of a thread as a card: author line, body, carried media or quote, a row of
 * actions, and a short preview of replies. The props bring the counts and handlers, and from
 * `removed` and `pending` the card works out which handlers to pass on. Withholding a handler is
 * how it switches something off: the parts below receive undefined, and `Action` turns that into a
 * disabled button. `Carried` shows what hangs on the post besides its text, and `isBareRepost`
 * decides whether the head says that it was merely reposted.
 */
import type { ReactNode } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoAuthor } from "../avatars/echo-author.tsx";
import { EchoChapterPreview } from "../chapters/chapter-preview.tsx";
import { EchoMediaCarousel } from "../media/media-carousel.tsx";
import { PublicVoiceNote } from "../media/public-voice-note.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import { hasEnded, type ThreadNode } from "../thread/thread-node.ts";
import { openClipAt, openPicturesAt } from "../viewer/open-viewer.ts";
import { cardTap } from "./card-tap.ts";
import styles from "./echo-post-card.module.css";
import { EchoQuoteCard } from "./quote-card.tsx";
import { type CardReply, previewOf } from "./reply-preview.ts";

interface EchoPostCardProps {
  node: ThreadNode;
  likes: number;
  liked: boolean;
  reposts: number;
  reposted: boolean;
  /**
   * At 0 the number and its icon are left out.
   */
  views: number;
  /** The replies that are at hand. The best two are shown. */
  replies?: readonly CardReply[];
  /**
   * Counts all replies, so it may be larger than the length of `replies`. The difference decides
   * whether the button at the bottom appears.
   */
  replyCount: number;
  /** Liking and reposting are allowed. */
  enabled: boolean;
  /** Waits for a moderator. */
  pending: boolean;
  /**
   * Serves the tap on the card, the body, "Reply" and the button for all replies alike.
   */
  onOpen: () => void;
  onLike: () => void;
  /**
   * Stays usable while the post is pending or acting is not enabled; only removal withholds it.
   */
  onShare: () => void;
  /**
   * Without it the button is missing altogether. With it, but while acting isn't allowed, the
   * button is shown disabled.
   */
  onRepost?: (() => void) | undefined;
  /**
   * Called for a tap on the quoted post, except while this post is pending.
   */
  onQuote?: (() => void) | undefined;
  /** For moderators: it was held down. */
  onHold?: (() => void) | undefined;
}

/** A post among others of the same echo, with the beginning of its thread. */
export function EchoPostCard({
  node,
  likes,
  liked,
  reposts,
  reposted,
  views,
  replies = [],
  replyCount,
  enabled,
  pending,
  onOpen,
  onLike,
  onShare,
  onRepost,
  onQuote,
  onHold,
}: EchoPostCardProps) {
  const lang = useLang();
  const { body, byConductor, echoId, id, mine, removed, tag, title, voice } = node;
  // The label is measured against the app's own clock, inside the selector, and written in the
  // user's language.
  const time = useApp(({ clock }) => formatTime(node.at, clock.now(), lang));
  // Guards liking and reposting only. Opening and sharing follow rules of their own.
  const canAct = enabled && !removed && !pending;
  // A pending post can't be opened, but a removed one can, so the replies below it stay within
  // reach. Being undefined, it also makes a long chapter fall back to its whole text, since the
  // preview needs something to open.
  const open = pending ? undefined : onOpen;
  // There is nothing left to moderate by holding once a post is removed, and a pending one doesn't
  // react either.
  const press = useLongPress(removed || pending ? undefined : onHold);
  // Its length is compared with `replyCount` at the end of the card. With 5 replies and 2 in the
  // preview, the button says "View all 5 replies"; with 2 and 2 there is no button. If the only
  // reply isn't at hand, the preview is empty and it says "View 1 reply".
  const preview = previewOf(replies);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: its "Reply" does the same for the keyboard
    <article
      className={styles.card}
      data-pending={pending}
      data-testid={`echo-post-${id}`}
      {...press}
      onClick={cardTap(open)}
    >
      <header className={styles.head}>
        {voice || tag ? (
          <EchoAuthor
            tag={tag}
            voice={voice}
            size={26}
            pav={node.pav}
            badge={node.badge}
            photo={node.photo}
            met={echoId}
          />
        ) : (
          <Text>·</Text>
        )}
        {mine && <Text className={styles.quiet}>you</Text>}
        {byConductor && !voice && <Text className={styles.conductor}>Conductor</Text>}
        {isBareRepost(node) && (
          <span className={styles.quiet}>
            <Icon name="repeat" size={13} />
            <Text>Reposted</Text>
          </span>
        )}
        {pending && <Text className={styles.waits}>Awaiting review</Text>}
        <Text verbatim className={styles.time}>
          {time}
        </Text>
      </header>
      {!removed && title && (
        <Text verbatim selectable as="h3" className={styles.title}>
          {title}
        </Text>
      )}
      {removed ? (
        <Text className={styles.quiet}>Removed by a moderator</Text>
      ) : (
        body.trim() &&
        // Whole, it would fill the list for many screens, as an advertisement that of everybody.
        (node.chapterRoot && open ? (
          <EchoChapterPreview text={body} postedAt={node.at} onOpen={open} />
        ) : (
          <EchoMarkdown
            text={body}
            size={15.5}
            onTap={open}
            linkify={echoId !== undefined}
            postedAt={node.at}
          />
        ))
      )}
      {hasEnded(node) && <Text className={styles.quiet}>This is no longer available.</Text>}
      {!removed && <Carried node={node} onQuote={pending ? undefined : onQuote} />}
      <hr className={styles.rule} />
      <div className={styles.actions}>
        <Action
          icon={liked ? "favorite" : "favoriteBorder"}
          done={liked}
          count={likes}
          onTap={canAct ? onLike : undefined}
        >
          Like
        </Action>
        <Action icon="forum" count={replyCount} onTap={open}>
          Reply
        </Action>
        {onRepost && (
          <Action
            icon="repeat"
            done={reposted}
            count={reposts}
            onTap={canAct ? onRepost : undefined}
            testId={`resound-${id}`}
          >
            Repost
          </Action>
        )}
        <Action icon="share" onTap={removed ? undefined : onShare}>
          Share
        </Action>
        {views > 0 && (
          <span className={styles.views}>
            <Icon name="visibility" size={15} label={lang.tx("Views")} />
            <Text verbatim>{String(views)}</Text>
          </span>
        )}
      </div>
      {preview.map(({ likes, node }) => (
        <div key={node.id} className={styles.reply}>
          <EchoAuthor
            tag={node.tag}
            voice={node.voice}
            size={16}
            pav={node.pav}
            photo={node.photo}
            met={echoId}
          />
          <Text verbatim maxLines={2}>
            {node.body}
          </Text>
          {likes > 0 && (
            <span className={styles.quiet}>
              <Icon name="favorite" size={11} />
              <Text verbatim>{String(likes)}</Text>
            </span>
          )}
        </div>
      ))}
      {replyCount > preview.length && (
        <button type="button" className={styles.all} onClick={open} disabled={!open}>
          <Text>{lang.plural(replyCount, "View 1 reply", `View all ${replyCount} replies`)}</Text>
        </button>
      )}
    </article>
  );
}

/**
 * True only if the quote is all there is. Any text beyond white space, a title, a picture, a clip
 * or a recording makes it a post with something of its own. A new kind of content in a node must
 * be added here, or such a post would be labelled "Reposted".
 */
function isBareRepost({ audioId, body, clip, images, quote, title }: ThreadNode): boolean {
  return quote !== undefined && !body.trim() && !title && images.length === 0 && !clip && !audioId;
}

/**
 * Rendered only for posts that aren't removed, so it doesn't check that itself. A tapped picture
 * opens together with all the others of the node, beginning at the index that the carousel gives.
 * A recording needs the id of its echo as well, and is left out without one.
 */
function Carried({ node, onQuote }: { node: ThreadNode; onQuote: (() => void) | undefined }) {
  const here = usePlace();
  const { audioId, clip, echoId, images, quote } = node;
  return (
    <>
      {quote && <EchoQuoteCard quote={quote} onTap={onQuote} />}
      <EchoMediaCarousel
        images={images}
        clip={clip}
        height={260}
        onOpen={(initial) => openPicturesAt(here, images, initial)}
        onPlay={(chosen) => openClipAt(here, chosen)}
      />
      {audioId && echoId && <PublicVoiceNote echo={echoId} media={audioId} />}
    </>
  );
}

interface ActionProps {
  icon: IconName;
  /**
   * Left undefined for a button that isn't a switch: `aria-pressed` is then omitted, whereas false
   * would announce "Reply" as a toggle that is off.
   */
  done?: boolean;
  /** Stands in the place of its name, unless it is 0. */
  count?: number;
  /**
   * Must be passed even when undefined, which disables the button.
   */
  onTap: (() => void) | undefined;
  testId?: string;
  children: string & ReactNode;
}

/**
 * With a count of 12, "Like" shows 12 and is announced as "Like, 12". With 0 or no count it shows
 * its name, so the button is never empty.
 */
function Action({ icon, done, count = 0, onTap, testId, children }: ActionProps) {
  // Translated here because the name also goes into the `aria-label`, which takes a plain string.
  // The text below is therefore marked verbatim.
  const name = useLang().tx(children);
  return (
    <button
      type="button"
      className={styles.action}
      aria-label={count > 0 ? `${name}, ${count}` : name}
      {...(done !== undefined && { "aria-pressed": done })}
      disabled={!onTap}
      data-testid={testId}
      onClick={onTap}
    >
      <Icon name={icon} size={19} />
      <Text verbatim>{count > 0 ? String(count) : name}</Text>
    </button>
  );
}
