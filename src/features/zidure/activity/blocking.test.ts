/*
 * Checks what blocking somebody does to public posts, mentions, communities and search, with one
 * phone for the user and, in most tests, one for the person blocked. A block is meant to hide
 * things from the user's side alone: the other's calls are still granted, and what was hidden
 * comes back when the block is lifted. `clock.skip` gives the devices time to pass changes on
 * before the results are read.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { linkedTo } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";
import { communityOf, granted, readingOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { publicThreadNodes } from "../thread/public-nodes.ts";
import { threadOf } from "../thread/thread-rows.ts";

test("somebody who is blocked on one computer is silent on all of them, until another one lets them in again", async () => {
  const [a, d] = await publicPhones("ana", "dan");
  const home = profileOf(a).id;
  const dan = d.app.zidure;
  granted(await a.app.zidure.posting.postPublic(home, "Hello", { form: "clip" }));
  const laptop = await a.another();
  await a.clock.skip(minutes(1));
  await laptop.app.zidure.access.acceptEchoConsent();
  // Blocks before Dan has written anything, so his replies arrive at computers that already know
  // of the block.
  await a.app.zidure.inbox.blockEchoKey(profileOf(d).conductor, "@dan");
  await a.clock.skip(minutes(1));

  granted(await dan.follows.attunePublic(profileOf(a)));
  const [hello = expect.fail("no post")] = dan.posts.of(home);
  granted(await dan.posting.postPublic(home, "Rubbish, @ana", { parent: hello.id, asVoice: true }));
  const insult = dan.posts.of(home).find(({ parent }) => parent) ?? expect.fail("no reply");
  granted(await dan.posting.postPublic(home, "And that below it", { parent: insult.id }));

  // Reloads everything first, so that the result shows what the block filters out, not what hasn't
  // arrived yet.
  const seen = async ({ app, clock }: Phone) => {
    const { inbox, profile, refreshes } = app.zidure;
    await profile.loadMyVoice({ force: true });
    await refreshes.refreshHome();
    await clock.settle();
    const threadAt = (post: string) => threadOf(publicThreadNodes(app, home, post), post);
    return {
      blocked: inbox.echoBlockedList.map(({ name }) => name),
      thread: threadAt(hello.id).rows.map(({ node }) => node.body),
      // Whoever opens it by itself reads it.
      opened: threadAt(insult.id).root?.node.body,
      mentions: inbox.voiceMentions.length,
    };
  };
  // Linked after the block was made, so it has to learn of it from the user's other computers.
  const tablet = await linkedTo(a);
  await tablet.app.zidure.access.acceptEchoConsent();
  await a.clock.skip(minutes(1));
  const everywhere = async () => [await seen(a), await seen(laptop), await seen(tablet)];
  const opened = "Rubbish, @ana";
  const silent = { blocked: ["@dan"], thread: [], opened, mentions: 0 };
  expect(await everywhere()).toEqual([silent, silent, silent]);

  const { inbox } = laptop.app.zidure;
  // Lifts the block on a different computer from the one that set it, so the change has to travel
  // the other way.
  await inbox.unblockEchoSender(inbox.echoBlockedList[0]?.pub ?? "");
  await a.clock.skip(minutes(1));
  const heard = { blocked: [], thread: [opened, "And that below it"], opened, mentions: 1 };
  expect(await everywhere()).toEqual([heard, heard, heard]);
});

test("somebody who is blocked asks in vain to join the user's community, and comes in with a code", async () => {
  const [a, d] = await publicPhones("ana", "dan");
  const { communities, inbox } = a.app.zidure;
  const { joining, memberships } = d.app.zidure.communities;
  const id = await communityOf(a);
  const { link = "" } = await communities.invites.newInvite(id);
  const { info = expect.fail("no community") } = await joining.byInvite(link);
  const key = profileOf(d).conductor;
  await inbox.blockEchoKey(key, "@dan");
  // Granted in spite of the block, so the answer doesn't tell Dan that his request goes unseen.
  granted(await joining.join(info, { invite: link }));
  const waiting = async () => {
    granted(await communities.reading.refreshStanding(id, { anew: true }));
    return [communities.staff.requestsOf(id).length, communities.memberships.privateUnread];
  };
  expect(await waiting()).toEqual([0, 0]);
  await inbox.unblockEchoSender(key);
  // The request made during the block turns up now, so it was held back rather than thrown away.
  expect(await waiting()).toEqual([1, 1]);

  await inbox.blockEchoKey(key, "@dan");
  // Takes back the open request, so that the code is what lets him in.
  granted(await joining.withdrawRequest(id));
  const { codes } = await communities.invites.makeCodes(id, 30, 1);
  const [invite = ""] = codes;
  granted(await joining.join(info, { invite, codeDays: 30 }));
  expect(await waiting()).toEqual([0, 0]);
  expect(await readingOf(d, id)).toEqual([]);
  expect(memberships.mine.get(id)?.state).toBe("active");
});

test("a block that the lock cuts off, or that the disk has no room for, holds after it", async () => {
  const [a] = await publicPhones("ana");
  // Unlocks first, because it is called once after a lock and once after a restart.
  const blocked = async () => {
    await a.app.appLock.unlock();
    await a.clock.settle();
    return [...a.app.zidure.inbox.blockedEchoKeys.values()];
  };
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  // Not awaited, so that the block is made while the app is still locking.
  const locking = a.app.appLock.lockNow();
  await a.app.zidure.inbox.blockEchoKey("one key", "@dan");
  await locking;
  expect(await blocked()).toEqual(["@dan"]);

  a.disk.fill();
  await a.app.zidure.inbox.blockEchoKey("another key", "@eve");
  a.disk.free();
  // Leaves time for the block to be written once there is room. The restart then proves that it is
  // on disk and not just in memory.
  await a.clock.skip(minutes(1));
  await a.kill();
  await a.start();
  expect(await blocked()).toEqual(["@dan", "@eve"]);
});

test("nothing that somebody blocked has posted in an open community is found, or among what is new", async () => {
  const [a, d] = await publicPhones("ana", "dan");
  const id = await communityOf(d, [a], { hidden: false, handle: "gardeners" });
  granted(await d.app.zidure.communities.posting.postToCommunity(id, "Ripe tomatoes", { asVoice: true }));
  const { communities, inbox, search } = a.app.zidure;
  granted(await communities.reading.refreshCommunity(id, { anew: true }));
  search.write("tomatoes");
  await a.clock.skip(minutes(1));
  // A function, so that both lists are read afresh before and after the block.
  const shown = () =>
    [communities.memberships.newestWith(), search.communityPosts].map(({ length }) => length);
  expect(shown()).toEqual([1, 1]);
  await inbox.blockVoice(profileOf(d));
  // Nothing is refreshed or searched again in between, so the block has to take effect on posts
  // that are already loaded.
  expect(shown()).toEqual([0, 0]);
});
