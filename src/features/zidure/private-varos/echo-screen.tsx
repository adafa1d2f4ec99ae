/*
 * Draws the page of one private Varo and loads its posts page by page. EchoScreen finds the
 * conversation by its chat id, marks it read while the user can see it, and takes from
 * closedNoteOf whether the foot holds a composer or a note; that note also removes the key button
 * and reaches the cards as a false canPost. Posts reads the history up to a limit and gives each
 * result to Post, which turns the post and its replies into nodes for the card. When the last
 * loaded row appears, it calls back into Posts, which raises the limit and so reads again.
 */
import { useCallback, useEffect, useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Remote } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isAdmin } from "#records/group.ts";
import type { VaroPost } from "#storage/history/messages/varo-posts.ts";
import type { MessageStore } from "#storage/message-store.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState, useSelected } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { copyText } from "#ui/copy-text.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { VaroAvatar } from "../avatars/varo-avatar.tsx";
import { useTabInFront } from "../front/use-tab-in-front.ts";
import { EchoPostCard } from "../post-cards/echo-post-card.tsx";
import { openPrivateThread } from "./open-private-thread.ts";
import { type PrivateNode, privateThreadNodes } from "./private-nodes.ts";
import styles from "./private-varos.module.css";
import { amplified, amplitudeOf } from "./private-varos.ts";
import { shareEchoKey } from "./share-key.ts";
import { closedNoteOf, readPosts, useVaro, useVaroHistory } from "./use-varo.ts";
import { VaroComposer } from "./varo-composer.tsx";
import { VaroMenu } from "./varo-menu.tsx";

/**
 * Both the first limit and the step by which it grows.
 */
const pageSize = 40;

/** A private Varo: its posts, the newest first, and a field for whoever may write there. */
export function EchoScreen({ chat, close }: { chat: string } & PageProps) {
  const app = useAppState();
  const here = usePlace();
  const varo = useVaro(chat);
  const unread = varo?.unread ?? 0;
  const { front } = app.program.platform;
  const isInFront = useSelected(front.follow, () => front.inFront);
  // The hook stands to the left of && so that it runs at every render. The other way round it
  // would be skipped while the app isn't in front, and React needs the same hooks in the same
  // order each time.
  const isSeen = useTabInFront() && isInFront;
  // Since unread is a dependency, a post that arrives while the page is in view is marked read
  // too. The conversation is looked up when the effect runs, which keeps the varo object out of
  // the dependencies.
  useEffect(() => {
    const conversation = app.conversations.byId(chat);
    if (isSeen && unread > 0 && conversation) app.readMarks.markRead(conversation);
  }, [app, chat, isSeen, unread]);

  // This return has to stay below the hooks above it. It is also reached while the page is open,
  // once the conversation has been deleted.
  if (!varo)
    return (
      <PageScaffold appBar={<VelmuraAppBar />}>
        <Text as="p" className={styles.gone}>
          This Varo is no longer on this device.
        </Text>
      </PageScaffold>
    );
  const { group } = varo;
  const closedNote = closedNoteOf(group, app.relayAccountId);
  const title = (
    <button
      type="button"
      className={styles.title}
      data-testid="varo-title"
      onClick={() => void app.zidure.ways.showEcho(here, { chat })}
    >
      <VaroAvatar group={group} size={34} />
      <span className={styles.names}>
        <Text verbatim maxLines={1} className={styles.handle}>{`:::${group.echo?.hd}`}</Text>
        <Text verbatim maxLines={1} className={styles.name}>
          {group.name}
        </Text>
      </span>
    </button>
  );
  // The menu stays in a closed Varo, where only posting and sharing the key end, so the user can
  // still leave it. Leaving closes this page.
  const actions = (
    <>
      {!closedNote && (
        <IconButton
          icon="key"
          size={24}
          label="Share invite key"
          onClick={() => attempt(here, () => shareEchoKey(here, varo))}
        />
      )}
      <VaroMenu varo={varo} canPost={!closedNote} onFaded={() => close()} />
    </>
  );
  const foot = closedNote ? (
    <Text as="p" className={styles.closed} data-testid="varo-closed">
      {closedNote}
    </Text>
  ) : (
    <VaroComposer varo={varo} />
  );
  return (
    <PageScaffold appBar={<VelmuraAppBar tall title={title} actions={actions} />} bottomBar={foot}>
      <Posts chat={chat} varo={varo} canPost={!closedNote} />
    </PageScaffold>
  );
}

interface PostsProps {
  chat: string;
  varo: Conversation & { group: Group };
  canPost: boolean;
}

function Posts({ chat, varo, canPost }: PostsProps) {
  const app = useAppState();
  const [most, setMost] = useState(pageSize);
  // Keeps its identity until the chat or the limit changes, so a plain re-render doesn't hand
  // useVaroHistory a new reader.
  const read = useCallback((history: Remote<MessageStore>) => readPosts(history, chat, most), [chat, most]);
  const found = useVaroHistory(chat, read);
  const { group } = varo;
  // Nothing has been read yet, which is not the same as a Varo without posts: that one has a
  // result with an empty list and is handled below.
  if (!found)
    return (
      <div className={styles.gone}>
        <ProgressRing size={28} label="Loading…" />
      </div>
    );
  const { complete, posts } = found;
  if (posts.length === 0)
    return (
      <div className={styles.empty}>
        <IconOrb name="waves" size={56} />
        {group.description ? (
          <Text verbatim as="p">
            {group.description}
          </Text>
        ) : (
          <Text as="p">Quiet so far.</Text>
        )}
        <Text as="p" className={styles.hint}>
          {isAdmin(group, app.relayAccountId)
            ? "Share the invite key so people can follow, then send the first post."
            : "The first post will appear here."}
        </Text>
      </div>
    );
  // Undefined once the history is complete, so that no row gets an onSeen and the limit stops
  // growing. Otherwise, with 40 posts loaded, the row of posts[39] raises the limit to 80.
  const last = complete ? undefined : posts.at(-1);
  return (
    <div className={styles.posts}>
      <RowsInSight name="Posts" items={posts} keyOf={({ post }) => post.id}>
        {(one) => (
          <Post
            varo={varo}
            found={one}
            canPost={canPost}
            onSeen={one === last ? () => setMost(posts.length + pageSize) : undefined}
          />
        )}
      </RowsInSight>
    </div>
  );
}

interface PostProps extends Omit<PostsProps, "chat"> {
  found: VaroPost;
  /** For the last one that is loaded. */
  onSeen: (() => void) | undefined;
}

function Post({ varo, found, canPost, onSeen }: PostProps) {
  const app = useAppState();
  const here = usePlace();
  const me = useApp(({ relayAccountId }) => relayAccountId);
  const { post, replies, replyCount } = found;
  // The nodes come out in the order of the messages, so the post has to go in first for its node
  // to be split off from those of its replies.
  const [node, ...answers] = useMemo(
    () => privateThreadNodes(app, varo.group, [post, ...replies]),
    [app, post, replies, varo.group],
  );
  // Posts makes a new onSeen at each render, so the effect below depends on this flag instead.
  // While the next page loads, the row stays the last one and doesn't ask twice; when it stops
  // being the last, the effect runs with an undefined onSeen and does nothing.
  const isLast = onSeen !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each row that comes to be the last one
  useEffect(() => onSeen?.(), [isLast]);
  if (!node) return null;

  const copy = ({ body }: PrivateNode) => copyText(here, body);
  // Likes are counted from the reactions: two accounts with the amplified emoji and one with
  // another make 2. The user's own entry in reactionsBy decides whether the card shows as liked.
  return (
    <EchoPostCard
      node={node}
      likes={amplitudeOf(post)}
      liked={me !== undefined && post.reactionsBy.get(me) === amplified}
      replies={answers.map((answer) => ({ node: answer, likes: amplitudeOf(answer.source) }))}
      replyCount={replyCount}
      reposts={0}
      reposted={false}
      views={0}
      pending={false}
      enabled={canPost}
      onOpen={() => openPrivateThread(here, varo.contact.id, node.id)}
      onLike={() => attempt(here, () => app.zidure.privateVaros.amplify(varo, post))}
      onShare={() => attempt(here, () => copy(node))}
    />
  );
}
