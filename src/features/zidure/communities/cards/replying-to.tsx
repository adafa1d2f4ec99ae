/*
 * Draws the line above a reply that names whom it answers and leads to its thread. There are two
 * forms, one for posts held by a membership and one for public posts from the app's store. Both
 * look for the parent among the posts at hand and climb from there to the start of the thread, but
 * they differ in what they do when the parent is absent.
 */
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./replying-to.module.css";

/** How far up a chain of replies is followed. */
const mostSteps = 32;

/**
 * The little that topOf needs to climb, so that one function serves both kinds of post.
 */
interface Reply {
  readonly id: string;
  readonly parent?: string | undefined;
}

/** Above a reply that stands outside its thread: whom it answers, and the way there. */
function V4ReplyingTo({ id, name, onTap }: { id: string; name: string; onTap: (() => void) | undefined }) {
  return (
    <button
      type="button"
      className={styles.line}
      disabled={!onTap}
      data-testid={`v4-replying-${id}`}
      onClick={onTap}
    >
      <Icon name="reply" size={14} />
      <Text maxLines={1} slots={[name]}>
        {"Replying to {0}"}
      </Text>
    </button>
  );
}

export function CommunityReplyingTo({ membership, reply }: { membership: Membership; reply: CommunityPost }) {
  const here = usePlace();
  const posts = membership.posts;
  const parent = posts.find(({ id }) => id === reply.parent);
  // Without the parent at hand there is no top, so the line names the community and its button is
  // disabled. A parent without a handle is also named by the community, but can still be opened.
  const top = parent && topOf(posts, parent);
  return (
    <V4ReplyingTo
      id={reply.id}
      name={parent?.asHandle ? `@${parent.asHandle}` : CommunityInfo.display(membership.info)}
      onTap={top && (() => void here.app.zidure.ways.openCommunityThread(here, membership.id, top.id))}
    />
  );
}

export function PublicReplyingTo({ card: { echo, post } }: { card: WaveCard }) {
  const here = usePlace();
  const { posts } = useAppState().zidure;
  const parent = post.parent === undefined ? undefined : posts.find(echo.id, post.parent);
  // The copy that the reply carries can supply the writer's name when the parent is not at hand.
  // It does not help to find the top of the thread.
  const answered = parent ?? post.answered;
  const writer = answered && (WaveCard.signedBy({ echo, post: answered }) ?? EchoPost.letters(answered));
  // With the parent missing, the tap opens the parent's id directly, even though that post may
  // itself be a reply.
  const top = parent ? topOf(posts.of(echo.id), parent).id : post.parent;
  return (
    <V4ReplyingTo
      id={post.id}
      name={writer ?? PublicEcho.display(echo)}
      onTap={top === undefined ? undefined : () => void here.app.zidure.ways.openPost(here, echo.id, top)}
    />
  );
}

/** The post at which a thread begins, as far as it is at hand. */
function topOf<Post extends Reply>(posts: readonly Post[], reply: Post): Post {
  let top = reply;
  // If c answers b and b answers a, climbing from c ends at a, or at b when a is not at hand. The
  // limit also ends a chain that loops back on itself, which would otherwise never stop.
  for (let step = 0; step < mostSteps && top.parent !== undefined; step++) {
    const above = posts.find(({ id }) => id === top.parent);
    if (!above) break;
    top = above;
  }
  return top;
}
