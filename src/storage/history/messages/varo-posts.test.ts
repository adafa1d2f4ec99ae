/*
 * Seeds one group chat with posts, replies and one forged row, then reads it back through the
 * store. The posts are listed page by page, each page going on after the last post of the one
 * before, and a single thread is read in two parts.
 */
import { expect, test } from "vitest";
import { chat, heard, history, person } from "#test/history.ts";

const like = "🔊";

test("members who write at length, or under the wire id of another's post, hide nobody's posts or replies", async () => {
  const { store } = await history();
  const long = "x".repeat(1_500_000);
  const likes = new Map([["ann", like]]);
  const under = (parent: string) => ({ parentWire: `w-${parent}` });
  const messages = [
    heard("first", 1000),
    heard("flood", 2000, { text: long }),
    heard("flood again", 3000, { text: long }),
    heard("last", 4000),
    heard("early", 5000, under("first")),
    heard("lengthy", 6000, { ...under("first"), text: long }),
    heard("liked", 7000, { ...under("first"), text: long, reactionsBy: likes }),
    heard("below", 8000, under("early")),
    // It would bring the first post with its thread below the last one.
    heard("forged", 9000, { ...under("last"), wireId: "w-first" }),
  ];
  store.seedAll([{ ...chat(person("g:1")), messages }]);

  const seen: unknown[] = [];
  for (let after: { id: string; sentAt: number } | undefined; ; ) {
    const { complete, posts } = store.loadVaroPosts("g:1", { after, like, most: 9 });
    for (const { post, replies, replyCount } of posts)
      seen.push([post.id, replyCount, ...replies.map(({ id, text }) => [id, text.length])]);
    const last = posts.at(-1)?.post;
    after = last && { id: last.id, sentAt: last.sentAt ?? 0 };
    if (complete) break;
  }
  // `liked` has the only like, so it leads although it is newer and is cut to 1000 characters.
  // `early` and `lengthy` tie at none, and the older one takes the second and last place.
  const shown = [
    ["liked", 1000],
    ["early", 5],
  ];
  expect(seen).toEqual([
    ["last", 0],
    ["flood again", 0],
    ["flood", 0],
    ["first", 4, ...shown],
  ]);

  // Only three of five messages come, far below the limit of 5000 rows, because long texts end a
  // page too.
  const beginning = store.loadVaroThread("g:1", "w-first");
  expect([beginning.complete, beginning.messages.map(({ id }) => id)]).toEqual([
    false,
    ["first", "early", "lengthy"],
  ]);
  const rest = store.loadVaroThread("g:1", "w-first", { id: "lengthy", sentAt: 6000 });
  expect([rest.complete, rest.messages.map(({ id }) => id)]).toEqual([true, ["liked", "below"]]);
});
