/*
 * Gives public posts and community posts one common row shape and draws a list of such rows. A
 * caller sorts public cards into tabs, turns each post into a row with the maker for its kind, and
 * passes the rows on in the order they should appear. The list doesn't sort or filter them; it
 * picks the card to draw by which half of the row is filled.
 */
import type { ReactNode } from "react";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4MarkTones } from "../../avatars/marks.ts";
import { V4CommunityPost } from "../../communities/cards/community-post.tsx";
import { CommunityReplyingTo, PublicReplyingTo } from "../../communities/cards/replying-to.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4PublicPost } from "../../post-cards/public-post.tsx";
import styles from "./profile.module.css";

/** The tabs of every profile. */
export const postTabs = ["Posts", "Replies", "Reposts"] as const;

/** The tab under which a post stands. What was removed stands under none, nor does a Vazad. */
export function tabOf({ post }: WaveCard): number | undefined {
  // The order of these checks matters. A removed repost stands under no tab, and a repost that
  // also has a parent counts as a repost and not as a reply.
  if (post.removed || post.kind === "flash") return undefined;
  if (EchoPost.isResound(post)) return 2;
  return post.parent === undefined ? 0 : 1;
}

/** A public post, or one of a community. */
export interface ProfileRow {
  /**
   * The makers below fill either `card` or `sealed`, never both. The key joins the id of the echo
   * or community with that of the post, and `at` is the time of creation, by which rows of both
   * kinds can be sorted together.
   */
  readonly key: string;
  readonly at: number;
  readonly card?: WaveCard;
  readonly sealed?: { readonly membership: Membership; readonly post: CommunityPost };
}

export function publicRow(card: WaveCard): ProfileRow {
  return { key: `${card.echo.id}/${card.post.id}`, at: card.post.created, card };
}

export function communityRow(membership: Membership, post: CommunityPost): ProfileRow {
  return { key: `${membership.id}/${post.id}`, at: post.created, sealed: { membership, post } };
}

/** What somebody has posted, a reply below whom it answers. */
export function ProfileRows({ rows }: { rows: readonly ProfileRow[] }) {
  const here = usePlace();
  // Public rows pass undefined here and keep their place in the array, so that each tone can be
  // matched to its row by index. Filtering them out first would shift the tones onto other rows.
  const tones = v4MarkTones(rows.map(({ sealed }) => sealed?.post.id));
  const items = rows.map((row, at) => ({ ...row, tone: tones[at] }));

  function draw({ card, sealed, tone }: (typeof items)[number], tabIndex: number): ReactNode {
    if (card)
      return (
        <>
          {card.post.parent !== undefined && <PublicReplyingTo card={card} />}
          <V4PublicPost card={card} tabIndex={tabIndex} />
        </>
      );
    if (!sealed) return null;
    const { membership, post } = sealed;
    return (
      <>
        <Text as="p" className={styles.own}>
          Only you see this here
        </Text>
        {post.parent !== undefined && <CommunityReplyingTo membership={membership} reply={post} />}
        <V4CommunityPost
          membership={membership}
          post={post}
          tabIndex={tabIndex}
          tone={tone}
          communityLine
          showJoin={false}
          onComment={() => void here.app.zidure.ways.openCommunityThread(here, membership.id, post.id)}
        />
      </>
    );
  }

  return (
    <RowsInSight name="Posts" items={items} keyOf={({ key }) => key}>
      {(row, tabIndex) => (
        <>
          {draw(row, tabIndex)}
          <V4Band />
        </>
      )}
    </RowsInSight>
  );
}
