/*
 * Connects the posts of one public echo to the general ThreadPage. Posts already at hand are drawn
 * at once while a fetch runs; its answer then decides whether the page stays, tells of a problem
 * or closes with one. Replies and likes go through the follows first where the echo itself is
 * concerned. The nodes are a snapshot, so actions look up the current post by its id before they
 * use it.
 */
import { useEffect, useMemo } from "react";
import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PublicReplyingTo } from "../communities/cards/replying-to.tsx";
import { tellAfterPost } from "../composer/after-post.ts";
import { useFresh } from "../elements/pages/use-fresh.ts";
import { useEchoInFront } from "../front/use-echo-in-front.ts";
import { PostMenuButton } from "../post-cards/menu/post-menu-button.tsx";
import { likesOf } from "../post-cards/post-facts.ts";
import { showV4ReportSheet } from "../post-cards/sheets/report-sheet.tsx";
import { carriedBy } from "../posts/carried.ts";
import { showPublicModSheet } from "../public-varos/mod-sheet.tsx";
import { notAvailable } from "../service/refusal-texts.ts";
import { choosePostAs } from "./post-as-sheet.tsx";
import { type PublicNode, publicThreadNodes } from "./public-nodes.ts";
import { ThreadPage } from "./thread-page.tsx";

/**
 * What the opener passes in. Both echo and post are ids, looked up in the stores on each drawing,
 * so the page also works before either has been fetched.
 */
export interface PublicThreadProps {
  echo: string;
  /** The post that it begins with. */
  post: string;
  /** It was opened for an answer. */
  writes: boolean;
}

/**
 * A public post with all its replies. Whoever answers or likes there follows the echo from then on. It closes with what went
 * wrong when the echo can't be read.
 */
export function PublicThread({
  echo: echoId,
  post: rootId,
  writes,
  close,
}: PublicThreadProps & PageProps<string>) {
  const app = useAppState();
  const here = usePlace();
  const { follows, keys, likes, moderation, posting, posts, profile, ways } = app.zidure;
  const { blocked, echo, myVoice, stored } = useApp(({ zidure }) => ({
    blocked: zidure.inbox.blockedEchoKeys,
    echo: zidure.posts.publicEchoOf(echoId),
    myVoice: zidure.profile.myVoice,
    stored: zidure.posts.publicPosts.get(echoId),
  }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the echo's posts, and of who is blocked, comes with a new list
  const nodes = useMemo(
    () => publicThreadNodes(app, echoId, rootId),
    [app, blocked, echo, echoId, rootId, stored],
  );
  // Undefined until the opened post is at hand; the menu and the line about what it replies to are
  // left out until then.
  const root = nodes.findLast(({ id }) => id === rootId);
  // Needs all three: a known echo, one that is followed, and the moderator's role in it.
  const isModerator = useApp(
    ({ zidure }) => echo !== undefined && follows.attuned.has(echoId) && zidure.activity.isModOf(echo),
  );
  useEchoInFront(echoId);
  const answer = useFresh(() => posts.fetchPublicPosts(echoId));
  // Means that the fetch has ended, not that it succeeded: an answer with a problem counts as read
  // too.
  const isRead = answer !== undefined;
  const refusal = answer?.problem;
  useEffect(() => {
    // Before the fetch ends, a missing post proves nothing, and closing then would shut pages
    // whose posts are still on their way. Afterwards there are three ends: no post closes the
    // page, a post with a refusal stays with a notice, and only a post without one counts as a
    // view.
    if (!isRead) return;
    // What is at hand can be read, though its latest replies may be missing.
    if (!posts.find(echoId, rootId)) close(refusal ?? notAvailable);
    else if (refusal) tellOutcome(here, refusal);
    else void posts.countPublicView(echoId, rootId);
  }, [close, echoId, here, isRead, posts, refusal, rootId]);
  // Falls back to the post that the node was built from when the store no longer has it, so the
  // callers always get a post.
  const freshOf = ({ id, source }: PublicNode) => posts.find(echoId, id) ?? source.post;

  /** A repost shows the likes of the post that it reposts, so that one is liked. */
  function likedWith(node: PublicNode): WaveCard {
    const card = { echo: node.source.echo, post: freshOf(node) };
    const carried = carriedBy(card);
    // When what is carried belongs to a community, the like stays with the repost itself.
    return carried.echo.kind === "community" ? card : carried;
  }

  // Follows before it posts, and a refusal to follow skips the posting. The result is that of the
  // first step that failed, or undefined when both went through; only then does the notice after a
  // post appear.
  async function send(parent: string, text: string, asVoice: boolean): Promise<string | undefined> {
    const unfollowed = await follows.attuneToRead(echoId, { named: asVoice });
    const refusal = unfollowed ?? (await posting.postPublic(echoId, text, { parent, asVoice }));
    if (!refusal) tellAfterPost(here);
    return refusal;
  }

  return (
    <ThreadPage<PublicNode>
      title={echo ? PublicEcho.display(echo) : "Post"}
      rootId={rootId}
      writes={writes}
      nodes={nodes}
      waiting={!isRead && !root}
      closedNote={(isRead && !echo) || echo?.closed ? "This is closed — read-only now." : undefined}
      myTag={keys.myTagIn(echoId)}
      home={echo && profile.isMyVoice(echo) ? echo : undefined}
      likesOf={(node) => {
        // Uses the same likedWith as onLike, so the likes shown belong to the post that a tap
        // would like.
        const liked = likedWith(node);
        return likesOf(app, liked.echo.id, liked.post);
      }}
      onLike={async (node) => {
        const follow = () => follows.attuneToRead(echoId, { named: false });
        const liked = likedWith(node);
        // A post of this echo is liked together with the step that follows it. A repost from
        // another echo is liked over there, and this echo isn't followed for it.
        const refusal =
          liked.echo.id === echoId
            ? await likes.amplifyFollowing(echoId, liked.post, follow)
            : await likes.amplifyWave(liked);
        tellOutcome(here, refusal);
      }}
      onModerate={
        echo && isModerator
          ? (node) => attempt(here, () => showPublicModSheet(here, echo, freshOf(node)))
          : undefined
      }
      onSend={(parent, text) => send(parent, text, false)}
      postAs={
        echo && profile.isMyVoice(echo)
          ? undefined
          : {
              voice: myVoice,
              choose: (now) => choosePostAs(here, echoId, now),
              send: (parent, text) => send(parent, text, true),
            }
      }
      onOpenQuote={(quote) => ways.openPost(here, quote.echoId, quote.postId)}
      actions={{
        canRemove: ({ mine }) => mine || isModerator || (echo !== undefined && profile.isMyVoice(echo)),
        remove: (node) =>
          node.mine
            ? moderation.removeOwnPublic(echoId, freshOf(node))
            : moderation.moderatePublic(echoId, "remove", { target: node.id }),
        report: ({ id }) => showV4ReportSheet(here, echoId, id),
      }}
      above={root?.parentId !== undefined && <PublicReplyingTo card={root.source} />}
      menu={root && <PostMenuButton card={root.source} onDeleted={() => close()} testId="thread-page-more" />}
    />
  );
}
