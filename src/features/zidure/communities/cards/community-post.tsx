/*
 * Draws a post or reply of a community inside the common post frame, with a header, a body and a
 * row of actions. The header leads either with the community, putting the author on a second line,
 * or with the author alone. The body depends on whether the text could be opened: sealed posts get
 * a notice, others their words and media. Membership and post are handed down to these parts,
 * which read live state through the app hooks.
 */
import { memo } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4MarkTone, v4TagOf } from "../../avatars/marks.ts";
import { V4WaveLetters } from "../../avatars/wave-letters.tsx";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import { EchoChapterBody } from "../../chapters/chapter-body.tsx";
import { EchoChapterPreview } from "../../chapters/chapter-preview.tsx";
import { V4PostHeader } from "../../elements/posts/post-header.tsx";
import { v4Ago } from "../../post-cards/ages.ts";
import { PostFrame, type PostShown } from "../../post-cards/post-frame.tsx";
import { EchoMarkdown } from "../../text/echo-markdown.tsx";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { V4JoinPill } from "../elements/join-pill.tsx";
import { SealedMedia } from "../media/sealed-media.tsx";
import styles from "./community-post.module.css";
import { CommunityPostActions } from "./community-post-actions.tsx";
import { v4CommunityPostAct, v4CommunityPostItems } from "./post-menu.ts";
import { authorOf, voiceOf } from "./post-view.ts";

export interface V4CommunityPostProps extends PostShown {
  /** The user's own, or what a visitor sees. */
  membership: Membership;
  post: CommunityPost;
  /** Names the community above the author. By default, for posts that are no replies. */
  communityLine?: boolean;
  /** Offers to join. */
  showJoin?: boolean;
  pinned?: boolean;
  /** Which colours the author's letters have, where neighbours are to be told apart. */
  tone?: number | undefined;
  /** Answers it, usually in its thread. */
  onComment?: (() => void) | undefined;
  /** What a tap on it does. */
  onOpenFull?: (() => void) | undefined;
}

/** One post or reply of a community, wherever they are listed. */
export const V4CommunityPost = memo(function V4CommunityPost(props: V4CommunityPostProps) {
  // memo skips a render while the props are the same, and a post stays the same object when its
  // fields change. Reading post.rev below is what brings a new render then. A caller that passes a
  // fresh onComment or onOpenFull each time loses the benefit of memo.
  const { full = false, membership, onOpenFull, post, tabIndex, watchSeen } = props;
  // An explicit value wins, so a reply can be given the line too. The result is passed to Header
  // after the spread, where it replaces the optional prop with a definite boolean.
  const { communityLine = !post.parent } = props;
  // The record is changed in place.
  useApp(() => post.rev);
  // With full set, the words get no tap handler of their own, though the frame is still handed
  // onOpenFull.
  return (
    <PostFrame
      watchSeen={watchSeen}
      full={full}
      tabIndex={tabIndex}
      scope={membership.id}
      id={post.id}
      testId={`v4-cpost-${full ? "full" : "body"}-${post.id}`}
      header={<Header {...props} communityLine={communityLine} />}
      title={post.title}
      actions={<CommunityPostActions {...props} />}
      removed={post.removed}
      onOpen={onOpenFull}
    >
      <Content {...props} onTap={full ? undefined : onOpenFull} />
    </PostFrame>
  );
});

type HeaderProps = V4CommunityPostProps & { communityLine: boolean };

function Header({ membership, post, communityLine, pinned = false, showJoin = true, tone }: HeaderProps) {
  const here = usePlace();
  const lang = useLang();
  const { info } = membership;
  const age = useApp(({ clock }) => v4Ago(post.created, clock.now(), lang));
  const isExclusive = CommunityInfo.isHidden(info);
  // The join pill needs the community line and is held back for replies and hidden communities,
  // whatever showJoin says.
  const marks = (
    <>
      {pinned && <Mark icon="pushPin" tip="Pinned" accent />}
      {post.ns && <Mark icon="noPhotography" tip="No screenshots" />}
      {post.nsv && <Mark icon="block" tip="No saving" />}
      {communityLine && showJoin && !post.parent && !isExclusive && <V4JoinPill info={info} />}
      <PostMenu membership={membership} post={post} />
    </>
  );
  const author = voiceOf(post);
  // Stays undefined unless the post carries both a handle and a profile id. The author's name then
  // leads nowhere, and the button on the second line is disabled.
  const openAuthor =
    author && (() => void here.app.zidure.ways.openProfile(here, author.handle, { seed: author }));
  const common = { age, metaSize: post.parent ? 13 : 15, children: marks };
  // Without the community line the author takes the main place: the avatar is drawn from the
  // post's mark, and the name is the handle or, failing that, four letters of that mark.
  if (!communityLine)
    return (
      <V4PostHeader
        {...common}
        avatar={<WaveMark mark={v4TagOf(post.pn)} size={40} />}
        name={authorOf(post)}
        onName={openAuthor}
        nameTestId={`v4-cauthor-${post.id}`}
      />
    );
  const open = () => void here.app.zidure.ways.openCommunity(here, info.id);
  // The face opens the same community as the name beside it, so it is kept out of the tab order
  // and hidden from assistive technology; otherwise keyboard and screen reader users would meet
  // the same target twice. In the second line, tone falls back with ??, so a tone of 0 counts as
  // given. The fallback goes by the post's id, not by its author.
  return (
    <V4PostHeader
      {...common}
      avatar={
        <button type="button" className={styles.face} tabIndex={-1} aria-hidden="true" onClick={open}>
          <CommunityAvatar info={info} size={40} />
        </button>
      }
      name={CommunityInfo.display(info)}
      nameColour="var(--green)"
      onName={open}
      nameTestId={`v4-cline-${post.id}`}
      second={
        <button
          type="button"
          className={styles.author}
          disabled={!openAuthor}
          data-testid={`v4-cauthor-${post.id}`}
          onClick={openAuthor}
        >
          {post.asHandle ? (
            <Text verbatim maxLines={1}>
              {authorOf(post)}
            </Text>
          ) : (
            <V4WaveLetters
              letters={authorOf(post)}
              tone={tone ?? v4MarkTone(post.id)}
              size={13}
              testId={`v4-calias-${post.id}`}
            />
          )}
        </button>
      }
    />
  );
}

function Mark({ icon, tip, accent = false }: { icon: IconName; tip: string; accent?: boolean }) {
  // The translated tip serves as both tooltip and icon label, so the two cannot drift apart.
  const said = useLang().tx(tip);
  return (
    <span className={styles.mark} data-accent={accent} data-tip={said}>
      <Icon name={icon} size={16} label={said} />
    </span>
  );
}

/** Further things to do with a post. */
function PostMenu({ membership, post }: { membership: Membership; post: CommunityPost }) {
  const here = usePlace();
  // The entries are passed as a function, so pins, mutes and ownership are read when the button
  // asks for them and not fixed at the time of this render.
  return (
    <MenuButton
      icon="moreHoriz"
      size={22}
      entries={() => v4CommunityPostItems(here.app, membership, post)}
      onChosen={(chosen) => v4CommunityPostAct(here, membership, post, chosen)}
      testId={`v4-cmore-${post.id}`}
    />
  );
}

interface ContentProps extends Pick<V4CommunityPostProps, "membership" | "post" | "onComment"> {
  onTap: (() => void) | undefined;
}

function Content({ membership, post, onComment, onTap }: ContentProps) {
  const { device } = useAppState().program.platform;
  // Undefined text means the post was not opened, which is not the same as an empty text. The keys
  // tell the two causes apart: with keys for epochs 1 and 2, a post of epoch 2 "could not be
  // opened", while one of epoch 3 waits for a key.
  if (post.text === undefined)
    return membership.keys.has(post.epoch) ? (
      <Text as="p" className={styles.sealed}>
        Could not open this item.
      </Text>
    ) : (
      <Text as="p" className={styles.sealed} slots={[[device.word]]}>
        {"Sealed under a key this {0} does not have yet."}
      </Text>
    );
  // A text of nothing but spaces trims to an empty string, so a post with only pictures gets no
  // blank paragraph above them.
  return (
    <>
      {post.text.trim() && <Words post={post} onComment={onComment} onTap={onTap} />}
      <SealedMedia membership={membership} post={post} onComment={onComment} />
    </>
  );
}

function Words({ post, onComment, onTap }: Omit<ContentProps, "membership">) {
  const { created, form, id, parent, text = "" } = post;
  // The chapter layout is only for posts at the top of a thread; a reply marked as a chapter is
  // drawn as ordinary text, in the smaller size.
  if (form !== "chapter" || parent)
    return <EchoMarkdown text={text} size={parent ? 15 : 15.5} onTap={onTap} postedAt={created} />;
  // Here onComment decides between the whole chapter and a preview. Without it there is no thread
  // to lead to, so the chapter is laid out in full; with it, opening the preview calls onComment,
  // and onTap is not used.
  if (!onComment) return <EchoChapterBody text={text} postedAt={created} testId={`v4-chapter-body-${id}`} />;
  return (
    <div data-testid={`v4-chapter-${id}`}>
      <EchoChapterPreview text={text} postedAt={created} onOpen={onComment} />
    </div>
  );
}
