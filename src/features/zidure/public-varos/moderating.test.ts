/*
 * Checks the plain functions behind the moderation sheet and the thread list with records built
 * from JSON, so no screen or app state is needed.
 */
import { expect, test } from "vitest";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { measuresFor } from "./mod-sheet.tsx";
import { topPostsOf } from "./top-posts.ts";

const echo = PublicEcho.fromJson({ id: "e", handle: "e", conductor: "owner", mods: ["helper"] });

// The lists are compared in order, so moving a measure on the sheet fails here too.
test.each([
  ["owner", false, ["remove"]],
  ["owner", true, ["remove", "unmute"]],
  ["helper", true, ["remove", "mute", "dismiss", "unmute"]],
  ["anybody", true, ["remove", "mute", "appoint", "unmute"]],
  ["anybody", false, ["remove", "mute"]],
])("what %s has posted can be moderated (by the owner: %s)", (pn, conducts, ops) =>
  expect(measuresFor(echo, { pn }, conducts).map(({ op }) => op)).toEqual(ops),
);

const day = 86_400_000;
const post = (id: string, parent: string | undefined, created: number, amp = 0) =>
  EchoPost.fromJson({ id, parent, created, amp, pn: "x" });

test("threads stand by what their likes are worth now, or by age, and count all that is below them", () => {
  const posts = [
    post("old", undefined, 0, 10),
    post("liked", undefined, 14 * day, 3),
    post("new", undefined, 15 * day),
    post("one", "old", 1),
    post("two", "one", 2),
    post("lost", "gone", 3),
    // They answer each other, and nothing that is there.
    post("a", "b", 4),
    post("b", "a", 5),
    EchoPost.fromJson({ id: "ended", created: 14 * day, expires: 15 * day, kind: "flash" }),
  ];
  // Joins id and count into one string: "old2" is the thread "old" with two posts below it.
  const order = (newestFirst: boolean) =>
    topPostsOf(echo, posts, { newestFirst, now: 15 * day }).map(({ count, post }) => `${post.id}${count}`);
  // "old" counts "one" and, through it, "two". "lost", "a" and "b" each name a parent, so they
  // head no thread. "ended" expires exactly at now and has no replies, so it is left out.
  expect([order(false), order(true)]).toEqual([
    ["liked0", "old2", "new0"],
    ["new0", "liked0", "old2"],
  ]);
});
