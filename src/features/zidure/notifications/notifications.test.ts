/*
 * Checks the notification list without a window, on several app instances that act on each other's
 * posts and communities. A helper refreshes, opens the list and gives its titles back as sorted
 * text, with a star for what is new. The tests use it to follow the marks over visits, a restart
 * and the lock, and to see which deleted entries may return. Time moves by the phones' clocks,
 * which matters because some entries are dated, and some ids made, by the moment something was
 * first noticed. The last test checks headings and time labels alone.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { armLock } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { Lang } from "#ui/language/lang.ts";
import { notifTimeLabel, notifWhen } from "./notif-when.ts";

/** The list as the user finds it when they open it, with a star for what is new. */
async function listOf({ app, clock }: Phone): Promise<string[]> {
  // Refreshing comes first, as opened() works the list out from what is already there. It also
  // starts a fetch of its own, which the second settle lets finish.
  await app.zidure.refreshes.refreshHome();
  await clock.settle();
  app.zidure.notifications.opened();
  await clock.settle();
  return shownBy(app);
}

/**
 * Sorted by text, so the tests don't depend on which of several entries is the newest. Before the
 * list is first worked out, and after a lock, entries is undefined and this gives an empty array.
 */
function shownBy({ program, zidure }: Phone["app"]): string[] {
  const titles = zidure.notifications.entries?.map(
    ({ isNew, title }) => `${isNew ? "* " : ""}${program.lang.say(title)}`,
  );
  return (titles ?? []).sort();
}

test("what others did is new for one visit, and what was deleted comes back only with something new", async () => {
  const [a, b, c] = await publicPhones("ana", "ben", "cleo");
  const { id } = profileOf(a);
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const cleo = c.app.zidure;
  granted(await ana.posting.postPublic(id, "Look", { form: "clip" }));
  expect(await listOf(a)).toEqual([]);
  const [card] = (await ben.feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  granted(await ben.reposts.resoundPublic(card));
  granted(await ben.posting.postPublic(id, "Nice, @ana", { parent: card.post.id, asVoice: true }));
  // The count is written straight into the relay's store, which spares the test ten users. Ten is
  // a number that gets an entry.
  a.relay.zidure.store.run("UPDATE posts SET amp = 10 WHERE id = ?", card.post.id);
  // Puts two minutes between the post and the moment its likes are noticed, which the check of the
  // time below relies on.
  await a.clock.skip(minutes(2));

  const titles = ["10 likes on your post", "Your post was reposted once", "ben mentioned you"];
  const all = [...titles, "ben replied to your post"];
  const marked = all.map((title) => `* ${title}`).sort();
  expect(await listOf(a)).toEqual(marked);
  const likes = ana.notifications.entries?.find(({ kind }) => kind === "likes");
  // Likes carry no time of their own. Dated by the post, the entry would be at least two minutes
  // old, so less than one minute proves that the moment of noticing was used.
  expect(a.clock.now() - (likes?.at ?? 0)).toBeLessThan(minutes(1));
  // Seeing the list again within the same visit must not take the marks away. The next listOf
  // begins a new visit, and there they are gone.
  ana.notifications.seen();
  expect(shownBy(a.app)).toEqual(marked);
  expect([await listOf(a), ana.activity.bellDot]).toEqual([all.sort(), false]);

  const counted = ana.notifications.entries?.filter(({ kind }) => kind === "likes" || kind === "reposts");
  await ana.notifications.deleteNotes(new Set(counted?.map((entry) => entry.id)));
  // The restart shows that the deletion was written to disk and not just kept in memory.
  await a.kill();
  await a.start();
  await a.clock.settle();
  expect(await listOf(a)).toEqual(["ben mentioned you", "ben replied to your post"]);
  // The count is in the id: the deleted entry ended in -1, this one ends in -2, so the deletion
  // doesn't cover it.
  granted(await cleo.reposts.resoundPublic(card));
  expect(await listOf(a)).toContain("* Your post was reposted 2 times");

  // More than can be remembered, and still none of it has happened "just now" each time.
  const many = new Map(Array.from({ length: 500 }, (_, at) => [`m:${at}`, at]));
  const first = a.app.zidure.activity.noticedAt(many);
  await a.clock.skip(minutes(1));
  // If a name that no longer fits were given the time of the call, the two maps would differ by
  // the minute skipped.
  expect(a.app.zidure.activity.noticedAt(many)).toEqual(first);
});

test("a list that is looked at again after the lock doesn't call what was seen before new", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const { activity, notifications } = a.app.zidure;
  granted(await b.app.zidure.posting.postPublic(profileOf(b).id, "Hello, @ana", { form: "clip" }));
  expect(await listOf(a)).toEqual(["* ben mentioned you"]);
  const id = await communityOf(b, [a]);
  granted(await b.app.zidure.communities.posting.postToCommunity(id, "Hello"));
  const refresh = () => a.app.zidure.communities.reading.refreshCommunity(id, { anew: true });
  granted(await refresh());
  expect(activity.bellDot).toBe(true);
  // Marks everything as seen before the lock, so whatever is called new afterwards was wrongly
  // forgotten.
  notifications.seen();
  await armLock(a);
  await a.app.appLock.lockNow();
  // Locking closes the store, which drops both the list and the visit.
  expect(notifications.entries).toBeUndefined();
  await a.app.appLock.tryUnlockWithPin("739184");
  await a.clock.settle();
  // opened() is called directly instead of listOf, which would refresh first. What was seen has to
  // be known from what the device kept.
  notifications.opened();
  expect(shownBy(a.app)).toEqual(["ben mentioned you"]);
  granted(await refresh());
  expect(activity.bellDot).toBe(false);
  // A view that is given another list each time never comes to rest.
  expect(activity.ownReplies).toBe(activity.ownReplies);
});

// Both rounds expect the same title, so only the id can tell the second entry from the deleted
// first one.
test("the next one who waits for a community is told of, though the first was deleted from the list", async () => {
  const [a, b, c] = await publicPhones("ana", "", "");
  const id = await communityOf(a);
  const { invites, reading, staff } = a.app.zidure.communities;
  const { link = "" } = await invites.newInvite(id);
  const ids: string[] = [];
  for (const { app } of [b, c]) {
    const { info } = await app.zidure.communities.joining.byInvite(link);
    granted(info && (await app.zidure.communities.joining.join(info, { invite: link, note: "" })));
    granted(await reading.refreshCommunity(id, { anew: true }));
    expect(await listOf(a)).toEqual(["1 waiting to join :::sea_people"]);
    const [waiting] = a.app.zidure.notifications.entries ?? [];
    ids.push(waiting?.id ?? "");
    await a.app.zidure.notifications.deleteNotes(new Set(ids));
    expect(await listOf(a)).toEqual([]);
    // With the request approved nobody waits any more. The refresh after it sees that and forgets
    // when the waiting was noticed, so the next request is noticed afresh.
    for (const { box, member } of staff.requestsOf(id))
      granted(await staff.decide(id, member, "approve", box));
    granted(await reading.refreshCommunity(id, { anew: true }));
    // The id has the time of noticing in it. Without this minute the second entry could get the id
    // of the first, and would be taken for deleted.
    await a.clock.skip(minutes(1));
  }
  expect(new Set(ids).size).toBe(2);
});

/**
 * Months count from 0, so this is Thursday 12 March at 15:00, local time. The cases go by calendar
 * days, not by hours: 23:59 on the 11th is yesterday, and 23:59 on the 5th is already "earlier"
 * though not quite seven full days have passed. A time after now, as from a clock that runs ahead,
 * counts as today.
 */
const now = new Date(2026, 2, 12, 15, 0).getTime();
test.each([
  [new Date(2026, 2, 13, 0, 5), "today", "12:05 AM"],
  [new Date(2026, 2, 12, 0, 1), "today", "12:01 AM"],
  [new Date(2026, 2, 11, 23, 59), "yesterday", "11:59 PM"],
  [new Date(2026, 2, 6, 13, 40), "week", "Fri"],
  [new Date(2026, 2, 5, 23, 59), "earlier", "5/3"],
])("%s is under %s", (at, when, label) => {
  expect([notifWhen(at.getTime(), now), notifTimeLabel(at.getTime(), now, new Lang())]).toEqual([
    when,
    label,
  ]);
});
