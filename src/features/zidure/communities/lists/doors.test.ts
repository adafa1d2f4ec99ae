/*
 * Checks which community posts reach the feed and the shelf of one reader, who belongs to an
 * exclusive community and not to an open one. It then has the reader see, mute and leave, and
 * looks at the feed after each step.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { publicPhones } from "#test/zidure/public-phones.ts";
import { isOfCommunity } from "../../feeds/feed-item.ts";

test("feeds and shelves have posts of the user's communities and of open ones, until they are muted or left", async () => {
  const [a, b, c] = await publicPhones("", "", "");
  const [ana, ben, cem] = [a, b, c].map(({ app }) => app.zidure.communities);
  if (!ana || !ben || !cem) return;
  const exclusive = await communityOf(a, [c]);
  const open = await communityOf(b, [], { hidden: false, handle: "gardeners" });
  granted(await ana.posting.postToCommunity(exclusive, "Among us"));
  granted(await ben.posting.postToCommunity(open, "For all"));
  granted(await ben.posting.postToCommunity(open, "A tale for all", { form: "chapter" }));
  const { home, shelf, v4 } = c.app.zidure;
  const texts = () => home.feed("clip").rows.map((item) => (isOfCommunity(item) ? item.text : "public"));
  const reload = async () => {
    // The reload is started first and awaited after the skip, so that whatever in it waits for the
    // phone's clock can end.
    const reloading = home.feed("clip").reload();
    await c.clock.skip(seconds(11));
    expect(await reloading).toBe(true);
  };
  await reload();
  // Sorted, as the order isn't tested here. The tale is missing because it is a chapter, not a
  // clip.
  expect(texts().sort()).toEqual(["Among us", "For all"]);
  const reloading = shelf.reload();
  await c.clock.skip(seconds(11));
  await reloading;
  expect(shelf.shelves.read.map(({ card }) => isOfCommunity(card) && card.text)).toEqual(["A tale for all"]);

  // What was seen stays until the next refresh, and what is muted goes at once.
  const [seen] = home.feed("clip").rows.filter((item) => isOfCommunity(item) && item.community === open);
  if (!seen || !isOfCommunity(seen)) return expect.fail("it isn't there");
  v4.markSeen(seen.community, seen.id);
  expect(texts()).toHaveLength(2);
  await reload();
  expect(texts()).toEqual(["Among us"]);
  // The same call is made again below to lift the mute, so that the last empty feed comes from
  // leaving.
  cem.memberships.toggleMuteMark(exclusive, ana.marks.in(exclusive) ?? "");
  expect(texts()).toEqual([]);
  cem.memberships.toggleMuteMark(exclusive, ana.marks.in(exclusive) ?? "");
  granted(await cem.joining.leave(exclusive));
  expect(texts()).toEqual([]);
});
