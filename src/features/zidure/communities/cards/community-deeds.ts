/*
 * Describes the actions below a community post as plain records, so that a row can draw them and
 * run them without knowing which is which. Each record says how it looks, whether it is done, what
 * it counts and what it does. Running goes through doDeed, which checks membership first for those
 * that need it. Like and dislike are exported singly and are for members; the rest form the public
 * list.
 */
import type { AppState } from "#core/hall.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { amplifyPost } from "../../post-cards/amplify.ts";
import type { PostView } from "./post-view.ts";
import { showCommunityResoundSheet } from "./repost-sheet.tsx";
import { shareCommunityPost } from "./share-post.ts";

/** What can be done with a post of a community, in a row below it. */
export interface CommunityDeed {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly doneIcon?: IconName;
  /** Its colour once it is done, as CSS writes it. */
  readonly colour: string;
  /** Visitors see it too. They are told to join first where `forMembers` is set. */
  readonly forMembers: boolean;
  /**
   * Left out where nothing can be done or undone, as with sharing, which has no count either.
   */
  done?(app: AppState, post: CommunityPost): boolean;
  count?(post: CommunityPost): number;
  /**
   * Whatever it returns is passed on by doDeed, so a promise reaches the caller.
   */
  run(here: Place, membership: Membership, post: CommunityPost): unknown;
}

export const like: CommunityDeed = {
  id: "like",
  label: "Like",
  icon: "favoriteBorder",
  doneIcon: "favorite",
  colour: "var(--danger)",
  forMembers: true,
  // Read from the post itself, whereas a dislike is looked up in the app's own state by community
  // and post.
  done: (_, { liked }) => liked,
  count: ({ amp }) => amp,
  run: ({ app }, _, post) => app.zidure.communities.likes.likeCommunityPost(post),
};

export const dislike: CommunityDeed = {
  id: "dislike",
  label: "Dislike",
  icon: "thumbDownOffAlt",
  doneIcon: "thumbDown",
  colour: "var(--ink)",
  forMembers: true,
  done: ({ zidure }, { community, id }) => zidure.v4.isDisliked(community, id),
  // The same call sets and takes back the dislike. The id here is the membership's, which has to
  // match the post's community for the lookup in done to find it.
  run: ({ app }, { id }, post) => app.zidure.v4.toggleDislike(id, post.id),
};

const amplify: CommunityDeed = {
  id: "amplify",
  label: "Amplify",
  icon: "rocketLaunchOutlined",
  doneIcon: "rocketLaunch",
  colour: "var(--magenta)",
  forMembers: false,
  done: ({ zidure }, { community, id }) => zidure.hype.isAmplified(community, id),
  count: ({ hype }) => hype,
  // The callback turns a new count into a changed copy of the post's record, which lets the shared
  // amplify code serve community posts without knowing their type.
  run: (here, { id }, post) => amplifyPost(here, id, post, (hype) => change(post, { hype })),
};

const repost: CommunityDeed = {
  id: "repost",
  label: "Repost",
  icon: "repeat",
  colour: "#1fa84f",
  forMembers: false,
  // Done as long as a repost by the user is found for this post. The lookup needs the post's id
  // alone.
  done: ({ zidure }, { id }) => zidure.reposts.myResoundOf(id) !== undefined,
  count: ({ resounds }) => resounds,
  run: showCommunityResoundSheet,
};

const share: CommunityDeed = {
  id: "share",
  label: "Share",
  icon: "share",
  colour: "var(--ink)",
  forMembers: false,
  run: shareCommunityPost,
};

/** What more can be done with posts that anybody may read. */
export const publicDeeds: readonly CommunityDeed[] = [amplify, repost, share];

/** Does it, or tells a visitor why they can't. */
export function doDeed(
  deed: CommunityDeed,
  here: Place,
  { isMember }: PostView,
  membership: Membership,
  post: CommunityPost,
): unknown {
  // A visitor who presses Like is told to join, and nothing is run. The same visitor can share,
  // because that deed isn't limited to members.
  return deed.forMembers && !isMember ? joinFirst(here, membership) : deed.run(here, membership, post);
}

/**
 * Takes the whole membership but needs just its info, for the community's name in the message.
 */
function joinFirst(here: Place, { info }: Membership): void {
  showVelmuraSnack(here, ["Join {0} to like, dislike or reply there.", CommunityInfo.display(info)]);
}
