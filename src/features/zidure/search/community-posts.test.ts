/*
 * Checks the matching, the order and the left-out posts of the community search on one small set
 * of posts.
 */
import { expect, test } from "vitest";
import { v4RankMatches } from "./community-posts.ts";

const hour = 3_600_000;

test("posts of communities are found by all of the words, the best fit first, then what is liked and new", () => {
  const post = (id: string, text: string | undefined, fields: object = {}) =>
    ({ community: "c", id, text, created: 0, amp: 0, reverbs: 0, ...fields }) as never;
  const posts = [
    post("apart", "The market is quiet, and so are its trends"),
    post("together", "All market trends of today"),
    post("named", "What it says", { title: "Market trends" }),
    post("liked", "Old market trends", { amp: 5 }),
    post("newer", "More market trends", { created: hour }),
    post("half", "The market"),
    post("reply", "market trends", { parent: "x" }),
    post("removed", "market trends", { removed: true }),
    post("sealed", undefined),
    post("together", "market trends again"),
  ];
  const found = (query: string) => v4RankMatches(posts, query, 100 * hour).map(({ id }) => id);
  // "named" leads with a fit of 7: two words in the title at 2 each, and 3 for the phrase. The
  // next three have a fit of 5 and are ordered by freshness, about 1.946, 0.3265 and 0.3243.
  // "apart" has only 2.
  expect(found(" Market  TRENDS ")).toEqual(["named", "liked", "newer", "together", "apart"]);
  expect(found(":::")).toEqual([]);
});
