/*
 * Describes the actions of a post as plain objects, so that a row of buttons can draw and run them
 * all in the same way. `done` and `count` read the facts of a post, and `run` carries the action
 * out. Like and dislike exclude each other, so each takes the other back as part of its own run.
 */
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { amplifyPost } from "../amplify.ts";
import type { PostFacts } from "../post-facts.ts";
import { showResoundSheet } from "../sheets/repost-sheet.tsx";
import { sharePublicPost } from "../sheets/share-post.tsx";

export interface PostDeed {
  /**
   * Becomes part of the button's test id.
   */
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly doneIcon?: IconName;
  /** Whether the user has done it. */
  done?(facts: PostFacts): boolean;
  /** Its colour once it is done, as CSS writes it. */
  readonly colour?: string;
  /**
   * Left out where there is no number to show, as for a dislike.
   */
  count?(facts: PostFacts): number;
  /** `card` is what is listed, and `carried` the post that it stands for. */
  run(here: Place, card: WaveCard, carried: WaveCard): unknown;
}

export const like: PostDeed = {
  id: "like",
  label: "Like",
  icon: "favoriteBorder",
  doneIcon: "favorite",
  done: ({ liked }) => liked,
  colour: "var(--danger)",
  count: ({ likes }) => likes,
  async run(here, card, { echo, post }) {
    const { likes, v4 } = here.app.zidure;
    // The dislike is toggled only if there is one, as toggling would otherwise set it. Both
    // changes are started before either is awaited.
    const undone = v4.isDisliked(echo.id, post.id) && v4.toggleDislike(echo.id, post.id);
    // Only the first result, that of the like, is told to the user.
    const [refusal] = await Promise.all([likes.amplifyWave(card), undone]);
    tellOutcome(here, refusal);
  },
};

export const dislike: PostDeed = {
  id: "dislike",
  label: "Dislike",
  icon: "thumbDownOffAlt",
  doneIcon: "thumbDown",
  done: ({ disliked }) => disliked,
  async run(here, card, { echo, post }) {
    const { likes, v4 } = here.app.zidure;
    // Read before anything is toggled. If a dislike stands, this run takes it back, and the like
    // must then stay untouched.
    const isLiked = !v4.isDisliked(echo.id, post.id) && likes.showsLike(echo.id, post.id);
    const undone = isLiked ? likes.amplifyWave(card) : undefined;
    const [refusal] = await Promise.all([undone, v4.toggleDislike(echo.id, post.id)]);
    tellOutcome(here, refusal);
  },
};

export const amplify: PostDeed = {
  id: "amplify",
  label: "Amplify",
  icon: "rocketLaunchOutlined",
  doneIcon: "rocketLaunch",
  done: ({ amplified }) => amplified,
  colour: "var(--magenta)",
  count: ({ amplifies }) => amplifies,
  // Works on the carried post, and the callback writes the new `hype` into that same object.
  run: (here, _, { echo, post }) =>
    amplifyPost(here, echo.id, post, (hype) => {
      post.hype = hype;
    }),
};

export const repost: PostDeed = {
  id: "repost",
  label: "Repost",
  icon: "repeat",
  done: ({ reposted }) => reposted,
  colour: "#1fa84f",
  count: ({ reposts }) => reposts,
  // Takes the listed card, unlike sharing, which takes the carried one.
  run: (here, card) => showResoundSheet(here, card),
};

export const share: PostDeed = {
  id: "share",
  label: "Share",
  icon: "share",
  run: (here, _, carried) => sharePublicPost(here, carried),
};
