/*
 * Runs simulated phones against a test relay under a clock the tests control, and checks what a
 * posted Vazad leads to at its author's, at friends' and on the relay. A test links some phones,
 * posts through `flashes.posting`, lets the clock settle or skip so that envelopes can travel,
 * then reads `flashes.list` on both sides. Between these steps it puts in faults: a cut or
 * swallowing wire, a full disk, a held request, a kill, a lock or a clock that is off. The order
 * matters, as deliveries and retries go on in the background and show on another phone once the
 * clock has moved.
 */
import { readdir } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { makeGroup, sendBody } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { jpegHeader, png } from "#test/pictures.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { flashMany } from "./composer/post-all.ts";
import { notPosted } from "./posting.ts";
import type { StoryItem } from "./story-item.ts";

/** The first has a chat with each of the others, and they with the first. */
async function circleOf(number: number): Promise<[Phone, ...Phone[]]> {
  // The cast promises a first phone, so `number` has to be at least 1. The return type doesn't
  // carry the length, which is why callers that name more phones cast once more.
  const all = (await phones(number, { registered: true })) as [Phone, ...Phone[]];
  const [a, ...others] = all;
  // This makes a star and no mesh: with three phones, a knows b and c, but b and c don't know each
  // other. A test that needs that link adds it itself.
  for (const other of others) {
    await a.app.contacts.addContact("", "", idOf(other));
    await other.app.contacts.addContact("", "", idOf(a));
  }
  await a.clock.settle();
  return all;
}

/**
 * Gives back the story just posted, relying on `myStories` being in order of posting with the
 * newest last. `postTextStory` resolves to undefined or to a message for the user; a message makes
 * this throw, so a test for a post that should fail has to call `postTextStory` itself.
 */
async function post(from: Phone, text: string): Promise<StoryItem> {
  const problem = await from.app.flashes.posting.postTextStory(text);
  await from.clock.settle();
  const item = from.app.flashes.list.myStories.at(-1);
  if (problem || !item) throw new Error(problem ?? "not listed");
  return item;
}

/** What a phone shows of somebody. */
const seenAt = ({ app }: Phone, author: Phone) =>
  app.flashes.list.storiesOf(idOf(author)).map(({ body }) => body);

test("a text reaches a friend, whose view, reaction and reply come back and stay under names with commas", async () => {
  const { a, b, atA } = await friends();
  // The comma is the point of the name: it comes back from the disk as a space, so "Lee, Ann"
  // turns into ":Lee  Ann" with two spaces, and stays one viewer instead of two.
  await a.app.contacts.renameContact(atA, "Lee, Ann");
  const posted = await post(a, "  by the sea ");
  const [item] = b.app.flashes.list.storiesOf(idOf(a));
  if (!item) throw new Error("it didn't arrive");
  const { responses } = b.app.flashes;
  await responses.markStoryViewed(item.id);
  await responses.reactToStory(item, "👏");
  // Replaces the first reaction in the author's map, while the chat keeps both as messages of
  // their own. This emoji is several code points joined together, so it also shows that such a
  // sequence isn't cut apart.
  await responses.reactToStory(item, "👩‍❤️‍💋‍👩");
  await responses.replyToStory(item, " lovely ");
  await b.clock.settle();
  expect(b.app.flashes.list.hasUnviewedFrom(idOf(a))).toBe(false);
  // After a restart of both phones, the expectations below read what was stored and not what was
  // still in memory.
  for (const phone of [a, b]) await phone.restart();
  expect(a.app.flashes.list.myStories).toMatchObject([
    {
      body: "by the sea",
      viewers: [":Lee  Ann"],
      repliers: [":Lee  Ann"],
      reactions: new Map([[":Lee  Ann", "👩‍❤️‍💋‍👩"]]),
    },
  ]);
  expect(b.app.flashes.list.storiesOf(idOf(a))).toMatchObject([{ id: posted.id, viewed: true }]);
  const chat = chatOf(a, b);
  await a.app.chatHistory.loadWindow(chat);
  // Reactions and replies reach the author as chat messages that quote the Vazad by its text and
  // by `story:` plus its id. Both texts have lost their outer spaces on the way: " lovely "
  // arrives as "lovely".
  expect(chat.messages.map(({ replyToText, replyToWire, text }) => [text, replyToText, replyToWire])).toEqual(
    ["👏", "👩‍❤️‍💋‍👩", "lovely"].map((text) => [text, "Vazad · by the sea", `story:${posted.id}`]),
  );
});

test("a friend sees a photo for a day, and the relay doesn't keep it for long after that", async () => {
  const { a, b } = await friends();
  expect(await a.app.flashes.posting.postImageStory(png(4, 4))).toBeUndefined();
  await a.clock.settle();
  const [item] = b.app.flashes.list.storiesOf(idOf(a));
  const files = () => readdir(a.relay.blobs.files.folder);
  const before = await files();
  // Where no item has arrived, `item &&` gives undefined, so this also fails for a photo that
  // didn't come.
  expect(item && (await b.app.flashes.media.fetchStoryImage(item))).toBeDefined();
  await a.clock.jump(hours(24 * 7));
  // Exactly one file fewer means that the photo's blob went and the others stayed. The poll
  // retries in real time, as the file may vanish from the disk a little after the jump has
  // returned.
  await expect.poll(async () => (await files()).length).toBe(before.length - 1);
});

test("its author learns of a view and a reaction that were made right after a start without a connection", async () => {
  const { a, b } = await friends();
  await post(a, "by the sea");
  // Cut before the restart, so that b starts without a connection, finds the Vazad in its own
  // storage, and has to hold the view and the reaction until the wire is mended.
  b.wire.cut();
  await b.restart();
  const [item] = b.app.flashes.list.storiesOf(idOf(a));
  if (!item) throw new Error("it didn't arrive");
  await b.app.flashes.responses.markStoryViewed(item.id);
  await b.app.flashes.responses.reactToStory(item, "👏");
  b.wire.mend();
  await a.clock.skip(minutes(2));
  const [mine] = a.app.flashes.list.myStories;
  expect([mine?.viewers.length, mine?.reactions.size]).toEqual([1, 1]);
});

test("whoever has seen it is still named after a restart, when its author's disk was full just then", async () => {
  const { a, b } = await friends();
  const { id } = await post(a, "by the sea");
  const viewers = () => a.app.flashes.list.byId(id)?.viewers.length;
  // Fills the disk as soon as the list shows a viewer, so that storing this viewer meets a full
  // disk.
  const end = a.app.listen(() => viewers() && a.disk.fill());
  await b.app.flashes.responses.markStoryViewed(id);
  await a.clock.settle();
  // The listener has to end before the disk is freed, or the next change would fill it again. The
  // ten minutes after that leave time for another attempt at storing, and the restart shows
  // whether it was made.
  end();
  a.disk.free();
  await a.clock.skip(minutes(10));
  await a.restart();
  expect(viewers()).toBe(1);
});

test("somebody who answers again and again under new names stays one person", async () => {
  const { a, b } = await friends();
  const { id: target } = await post(a, "by the sea");
  // Nine bodies from one phone: three names, each with a view, a reaction and a reply. `h` is the
  // name a sender gives itself. The first one stays, so Bob and Cy add no viewer, no reaction and
  // no replier.
  for (const h of ["Ann", "Bob", "Cy"])
    for (const ctl of [{ op: "story_view" }, { op: "story_react", emoji: "👍" }, { op: "story_reply" }])
      await sendBody(b, a, { h, ctl: { ...ctl, target } });
  expect(a.app.flashes.list.myStories).toMatchObject([
    { viewers: [":Ann"], reactions: new Map([[":Ann", "👍"]]), repliers: [":Ann"] },
  ]);
});

test("two friends who call themselves the same are two viewers, and each keeps their reaction", async () => {
  const [a, b, c] = (await circleOf(3)) as [Phone, Phone, Phone];
  const { id: target } = await post(a, "by the sea");
  // The reverse of the test before: one name, two senders. Were people told apart by `h` alone,
  // c's 👎 would overwrite b's 👍 and one viewer would be left.
  for (const [friend, emoji] of [[b, "👍"] as const, [c, "👎"] as const])
    for (const ctl of [{ op: "story_view" }, { op: "story_react", emoji }])
      await sendBody(friend, a, { h: "Ann", ctl: { ...ctl, target } });
  const [mine] = a.app.flashes.list.myStories;
  expect([mine?.viewers.length, [...(mine?.reactions.values() ?? [])]]).toEqual([2, ["👍", "👎"]]);
});

test("what was taken down without a connection goes from every device after a kill, and stays in the history", async () => {
  const [a, b, c] = (await circleOf(3)) as [Phone, Phone, Phone];
  // A second device of b's, which adds a by itself. c is stopped before the posts, so it gets both
  // them and the removal when it starts again.
  const laptop = await b.another();
  await laptop.app.contacts.addContact("", "", idOf(a));
  await a.clock.skip(minutes(1));
  await c.stop();
  const item = await post(a, "oops");
  const old = await post(a, "keep");
  expect([seenAt(b, a), seenAt(laptop, a)]).toEqual([
    ["oops", "keep"],
    ["oops", "keep"],
  ]);
  // A link that is dead and doesn't know it takes everything, and answers nothing.
  a.wire.swallow();
  // The relay can't have heard of this removal, and the kill takes away whatever was in memory.
  // That the friends still lose "oops" shows that the removal was stored and sent again after the
  // start.
  await a.app.flashes.retracting.removeMyStory(item);
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(seconds(50));
  await c.start();
  await a.clock.skip(seconds(50));
  for (const phone of [b, laptop, c]) expect(seenAt(phone, a)).toEqual(["keep"]);
  // The history runs newest first, the reverse of `myStories`, and already holds "keep" while that
  // is still being shown.
  expect(a.app.flashes.list.myStoryHistory.map(({ body }) => body)).toEqual(["keep", "oops"]);
  expect(await a.app.messageStore.loadPendingStoryDel()).toEqual([]);

  // Unlike `removeMyStory`, this takes the item out of the history too, so of the two entries just
  // "oops" remains.
  await a.app.flashes.retracting.deleteMyStory(old);
  await a.clock.settle();
  expect([seenAt(b, a), seenAt(c, a)]).toEqual([[], []]);
  expect(a.app.flashes.list.myStoryHistory).toHaveLength(1);
});

test("what was taken down without a connection goes also where the next start has the clock hours ahead", async () => {
  const { a, b } = await friends();
  const item = await post(a, "oops");
  // With the lead of ten hours set below, the post looks 16 + 10 = 26 hours old to its author, yet
  // friends can see it for eight more hours. The removal mustn't be dropped as pointless.
  await a.clock.jump(hours(16));
  a.wire.cut();
  await a.app.flashes.retracting.removeMyStory(item);
  await a.stop();
  a.wire.mend();
  a.clockLead = hours(10);
  await a.start();
  await a.clock.skip(minutes(2));
  expect(seenAt(b, a)).toEqual([]);
});

test.each([
  ["is there at once", true],
  ["can't be reached yet", false],
])(
  "a clock that starts hours ahead takes no friend's Vazad away, where the relay %s",
  async (_, isOnline) => {
    const { a, b } = await friends();
    await post(a, "by the sea");
    await a.clock.jump(hours(19));
    await b.stop();
    // At 19 hours and a lead of 5.5 the post looks 24.5 hours old, which is past its day, though
    // it has almost five hours left. It has to outlast the start with the wrong clock, and the
    // later restart shows that it is still stored as well.
    b.clockLead = hours(5.5);
    if (!isOnline) b.wire.cut();
    await b.start();
    await a.clock.skip(seconds(20));
    b.clockLead = 0;
    await a.clock.skip(minutes(2));
    expect(seenAt(b, a)).toEqual(["by the sea"]);
    b.wire.mend();
    await b.restart();
    expect(seenAt(b, a)).toEqual(["by the sea"]);
    // 19 + 5 hours make a full day, so now it really is over and has to leave the store.
    await a.clock.jump(hours(5));
    await a.clock.skip(minutes(2));
    expect(await b.app.messageStore.loadStories()).toEqual([]);
  },
);

test("what was posted while the clock was hours behind is taken down for all who may still see it", async () => {
  const { a, b } = await friends();
  await a.stop();
  // By this clock the post is dated eight hours early. After the jump of 17 hours it would count
  // as 25 hours old, but is 17, so it must still be listed at both ends and its removal must still
  // be sent.
  a.clockLead = -hours(8);
  await a.start();
  await a.clock.skip(seconds(40));
  const item = await post(a, "oops");
  a.clockLead = 0;
  await a.clock.jump(hours(17));
  expect([a.app.flashes.list.myStories.length, seenAt(b, a)]).toEqual([1, ["oops"]]);
  await a.app.flashes.retracting.deleteMyStory(item);
  await a.clock.skip(minutes(1));
  expect(seenAt(b, a)).toEqual([]);
});

test("what was taken down while the clock was hours ahead doesn't come back once that is right", async () => {
  const { a, b } = await friends();
  await post(a, "oops");
  await a.stop();
  a.clockLead = hours(5);
  // The wire stays cut until the clock is right again, so the removal is made and stored under the
  // wrong time, and is sent under the right one.
  a.wire.cut();
  await a.start();
  const [item] = a.app.flashes.list.myStories;
  if (!item) throw new Error("gone");
  await a.app.flashes.retracting.removeMyStory(item);
  await a.clock.skip(seconds(20));
  a.clockLead = 0;
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect([a.app.flashes.list.myStories, seenAt(b, a)]).toEqual([[], []]);
});

test("a friend's Vazad that comes right after the computer has woken hours ahead isn't taken for over", async () => {
  const { a, b } = await friends();
  b.wire.cut();
  await a.clock.skip(seconds(10));
  await post(a, "by the sea");
  // This time the clock runs ahead without a restart. The post was made while b was cut off, and
  // reaches it when b's clock makes it 19 + 5.5 = 24.5 hours old.
  b.clockLead = hours(5.5);
  await a.clock.jump(hours(19));
  b.wire.mend();
  await a.clock.skip(seconds(60));
  b.clockLead = 0;
  await a.clock.skip(minutes(2));
  expect(seenAt(b, a)).toEqual(["by the sea"]);
});

test("it is taken down also for somebody whose chat was deleted meanwhile", async () => {
  const { a, b, atA } = await friends();
  const item = await post(a, "oops");
  // With the chat gone, and memory too after the restart, whom to tell has to come from elsewhere:
  // the stored `storyReaders`. Telling them must not bring the chat back, and these rows go once
  // the day is over.
  await a.app.conversations.deleteConversation(atA);
  await a.restart();
  await a.app.flashes.retracting.removeMyStory(item);
  await a.clock.skip(seconds(50));
  expect(seenAt(b, a)).toEqual([]);
  expect(a.app.conversations.byAccount(idOf(b))).toBeUndefined();
  await a.clock.jump(hours(24));
  await a.clock.skip(minutes(2));
  expect(a.app.rows.storyReaders.all.size).toBe(0);
});

test("it is taken down also for somebody who was blocked after they got it, or who is before they hear of it", async () => {
  const [a, b, c] = (await circleOf(3)) as [Phone, Phone, Phone];
  const item = await post(a, "oops");
  expect([seenAt(b, a), seenAt(c, a)]).toEqual([["oops"], ["oops"]]);
  // b is blocked before the removal. c is blocked after it, but while the wire is cut, so before c
  // can have heard of it. A block must hold back neither message.
  await a.app.blocks.setBlocked(idOf(b), true);
  a.wire.cut();
  await a.app.flashes.retracting.removeMyStory(item);
  await a.app.blocks.setBlocked(idOf(c), true);
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect([seenAt(b, a), seenAt(c, a)]).toEqual([[], []]);
});

test("a Vazad that is taken down while it is being posted stays with nobody", async () => {
  const [a, ...others] = await circleOf(4);
  const posting = a.app.flashes.posting.postTextStory("oops");
  // The item is listed before the posting has ended, so the removal comes while envelopes may
  // still be going out to three friends. Awaiting `posting` first would miss that moment.
  await a.app.until(() => a.app.flashes.list.myStories.length > 0);
  for (const item of a.app.flashes.list.myStories) await a.app.flashes.retracting.removeMyStory(item);
  await posting;
  await a.clock.skip(seconds(5));
  for (const other of others) expect(seenAt(other, a)).toEqual([]);
});

test("what the lock cuts off goes on after it with those who are left, and nobody is told a thing", async () => {
  const [a, b, c, d] = (await circleOf(4)) as [Phone, Phone, Phone, Phone];
  const { appLock, blocks, flashes, snacks } = a.app;
  await appLock.setAppPin("314159");
  await appLock.setAppLockEnabled(true);
  // Sessions begin with it, whose first envelope would come again by itself.
  await post(a, "first");
  a.wire.swallow();
  // Functions and not promises, so that `flashMany` decides when each post starts. That is why two
  // items are listed below: "first" and "cut off" are there, while "later" hasn't begun.
  const posts = ["cut off", "later"].map((text) => () => flashes.posting.postTextStory(text));
  const posting = flashMany(a.app, posts);
  await a.clock.settle();
  expect(flashes.list.myStories).toHaveLength(2);
  // Not awaited until the clock has moved, since locking may itself wait on a line that answers
  // nothing. Behind the lock the list reads as empty and no message is shown.
  const locking = appLock.lockNow();
  await a.clock.skip(hours(1));
  await locking;
  expect([flashes.list.myStories, snacks.shown]).toEqual([[], undefined]);
  // d got "first" and is blocked before the rest goes on, so the posting must leave d out then
  // instead of using the recipients it started with.
  await blocks.setBlocked(idOf(d), true);
  a.wire.mend();
  await appLock.unlock();
  await a.clock.skip(minutes(1));
  await posting;
  const all = ["first", "cut off", "later"];
  expect([b, c, d].map((phone) => seenAt(phone, a))).toEqual([all, all, ["first"]]);
  expect(snacks.shown).toBeUndefined();
  expect(a.app.rows.storyPostings.all.size).toBe(0);
});

test("whom a broken connection has left out has their turn with the next one", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  await a.app.contacts.addContact("", "", idOf(b));
  await a.clock.settle();
  // It takes their keys to write to them, for which the relay lets the device wait.
  const release = a.relay.test.holdRequests(`/api/keys/${idOf(c)}`);
  await a.app.contacts.addContact("", "", idOf(c));
  const posting = a.app.flashes.posting.postTextStory("hello");
  await a.clock.settle();
  expect([seenAt(b, a), seenAt(c, a)]).toEqual([["hello"], []]);
  // Closes a's connection while c's turn is still waiting for keys, then lets the keys through. b
  // already has the text, and c has to get it over the next connection without the user being told
  // of a problem.
  a.relay.test.close(idOf(a));
  await a.clock.settle();
  release();
  await a.clock.settle();
  await a.clock.skip(minutes(1));
  expect(await posting).toBeUndefined();
  expect(seenAt(c, a)).toEqual(["hello"]);
});

test("a photo whose upload ends behind the lock is posted after it", async () => {
  const [a, b] = (await circleOf(2)) as [Phone, Phone];
  const { appLock, flashes, snacks } = a.app;
  await appLock.setAppPin("314159");
  await appLock.setAppLockEnabled(true);
  const release = a.relay.test.holdRequests("/api/blobs");
  const posting = flashMany(a.app, [() => flashes.posting.postImageStory(png(2, 2))]);
  await a.clock.settle();
  await appLock.lockNow();
  release();
  await a.clock.skip(minutes(1));
  // The upload has ended, but behind the lock the post neither goes out nor fails: it stays busy
  // until the unlock.
  expect(flashes.posting.isBusy).toBe(true);
  await appLock.unlock();
  await a.clock.skip(minutes(1));
  await posting;
  expect([seenAt(b, a).length, snacks.shown]).toEqual([1, undefined]);
});

test("photos that are still being posted when the user logs out aren't lost", async () => {
  const [a, b] = (await circleOf(2)) as [Phone, Phone];
  const { accounts, flashes } = a.app;
  const { slot } = a.app;
  const release = a.relay.test.holdRequests("/api/blobs");
  void flashMany(a.app, [() => flashes.posting.postImageStory(png(2, 2))]);
  await a.clock.settle();
  const left = accounts.logOut();
  await a.clock.settle();
  release();
  // The logout and the clock run side by side, because the logout may need time to pass before it
  // ends. `a.app` is read anew below, while `slot` was noted beforehand to find the same account
  // again.
  await Promise.all([left, a.clock.skip(minutes(1))]);
  await a.app.accounts.switchToAccount(slot);
  await a.clock.skip(minutes(1));
  expect(seenAt(b, a)).toHaveLength(1);
});

test("a photo that can't be posted over a dead line doesn't keep the user from logging out", async () => {
  const [a] = await phones(1, { registered: true });
  a.wire.swallow();
  void flashMany(a.app, [() => a.app.flashes.posting.postImageStory(png(2, 2))]);
  const left = a.app.accounts.logOut();
  await a.clock.skip(seconds(40));
  // `Promise.race` takes the first entry that has settled, in order, so a finished logout wins
  // with undefined, and "still there" shows up if 40 seconds weren't enough.
  expect(await Promise.race([left, "still there"])).toBeUndefined();
  expect(a.app.snacks.shown?.message).toBe(notPosted);
});

test("what a kill cuts off goes on after the next start, and no further once it is taken down", async () => {
  const [a, b, c] = (await circleOf(3)) as [Phone, Phone, Phone];
  await post(a, "first");
  a.wire.swallow();
  for (const text of ["stays", "goes"]) {
    void a.app.flashes.posting.postTextStory(text);
    // Settling after each post fixes their order, so the third item listed after the kill is
    // "goes".
    await a.clock.settle();
  }
  await a.kill();
  await a.start();
  const [, , goes] = a.app.flashes.list.myStories;
  if (!goes) throw new Error("it isn't listed");
  // Taken down while the line is still dead, so the posting that goes on after `mend` has to skip
  // this one and finish "stays". Its stored row has to go as well.
  await a.app.flashes.retracting.removeMyStory(goes);
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect([b, c].map((phone) => seenAt(phone, a))).toEqual([
    ["first", "stays"],
    ["first", "stays"],
  ]);
  expect(a.app.rows.storyPostings.all.size).toBe(0);
});

test("a text is on the disk before the window may close without a question", async () => {
  const [a] = await phones(1, { registered: true });
  const { posting } = a.app.flashes;
  void flashMany(a.app, [() => posting.postTextStory("kept")]);
  // Polls in real time every millisecond and kills the app at the first moment it isn't busy. If
  // `isBusy` turned false before the text was written, the text would be missing after the start.
  await vi.waitUntil(() => !posting.isBusy, { interval: 1 });
  await a.kill();
  await a.start();
  expect(a.app.flashes.list.myStories).toMatchObject([{ body: "kept" }]);
});

test("those from whom the user hides get neither envelope nor picture, also after a start", async () => {
  const [a, b, c, d, e] = (await circleOf(5)) as [Phone, Phone, Phone, Phone, Phone];
  await a.app.blocks.setBlocked(idOf(e), true);
  await a.app.avatars.setMyAvatar(png(2, 2));
  const gid = await makeGroup(a, [b]);
  await a.clock.skip(seconds(5));
  const hasPicture = (phone: Phone) => phone.app.avatars.peerAvatarPathFor(idOf(a)) !== undefined;
  expect([b, c, d, e].map(hasPicture)).toEqual([true, true, true, false]);

  // A pick is either a group, as `g:` and its id, or the id of a contact. b is hidden from through
  // the group and c directly, e is blocked, so d alone is left.
  const picks = [`g:${gid}`, chatOf(a, c).contact.id];
  await a.app.flashes.audience.setFlashAudience({ on: true, mode: "hideOnly", picks });
  await a.clock.skip(seconds(5));
  expect([b, c, d, e].map(hasPicture)).toEqual([false, false, true, false]);
  await a.restart();
  await a.clock.skip(seconds(5));
  const before = a.relay.test.received.length;
  await post(a, "secret");
  // Looks at the addressees of what the relay received since `before`. The others must not even be
  // sent an envelope, which is stricter than not showing them the text.
  expect(new Set(a.relay.test.received.slice(before).flatMap(({ to }) => to))).toEqual(new Set([idOf(d)]));
  expect([b, c, d, e].map((phone) => seenAt(phone, a))).toEqual([[], [], ["secret"], []]);
});

test("somebody from whom the user hides stays hidden from when their chat is deleted and begins anew", async () => {
  const { a, b } = await friends();
  await a.app.avatars.setMyAvatar(png(2, 2));
  // The pick is the id of a contact whose chat is then deleted. It has to lead to the new chat
  // with the same person, which the last line checks through `audience.chatOf`.
  const picks = [chatOf(a, b).contact.id];
  await a.app.flashes.audience.setFlashAudience({ on: true, mode: "hideOnly", picks });
  await a.app.conversations.deleteConversation(chatOf(a, b));
  await a.app.contacts.addContact("", "", idOf(b));
  await say(a, b, "hello again");
  await post(a, "secret");
  await a.clock.skip(seconds(5));
  expect([b.app.avatars.peerAvatarPathFor(idOf(a)), seenAt(b, a)]).toEqual([undefined, []]);
  const { audience } = a.app.flashes;
  expect(audience.flashAudience.picks.map((pick) => audience.chatOf(pick))).toEqual([chatOf(a, b)]);
});

test("whoever is blocked, also behind the lock, takes their Flashes along, or none could be taken down any more", async () => {
  const [a, b, c] = (await circleOf(3)) as [Phone, Phone, Phone];
  await b.app.contacts.addContact("", "", idOf(c));
  await c.app.contacts.addContact("", "", idOf(b));
  const { appLock, blocks } = b.app;
  await appLock.setAppPin("314159");
  await appLock.setAppLockEnabled(true);
  const theirs = [await post(a, "oops"), await post(c, "oops")];
  expect([seenAt(b, a), seenAt(b, c)]).toEqual([["oops"], ["oops"]]);
  await blocks.setBlocked(idOf(a), true);
  await appLock.lockNow();
  await blocks.setBlocked(idOf(c), true);
  await appLock.unlock();
  await b.clock.skip(minutes(1));
  for (const [at, author] of [a, c].entries())
    await author.app.flashes.retracting.removeMyStory(theirs[at] as StoryItem);
  await b.clock.skip(minutes(1));
  // Unblocking shows whether the Flashes were dropped or merely hidden: a hidden one would come
  // back here, though its author took it down during the block.
  for (const author of [a, c]) await blocks.setBlocked(idOf(author), false);
  await b.restart();
  await b.app.appLock.unlock();
  await b.clock.settle();
  expect([seenAt(b, a), seenAt(b, c)]).toEqual([[], []]);
});

test("an unanswered stranger's Vazad is shown, but they learn nothing until the user replies", async () => {
  const [a, b] = await phones(2, { registered: true });
  // a adds b but not the other way round, so a is an unanswered request to b.
  await a.app.contacts.addContact("", "", idOf(b));
  await say(a, b, "hello");
  await post(a, "look");
  const [item] = b.app.flashes.list.storiesOf(idOf(a));
  if (!item) throw new Error("it didn't arrive");
  const before = b.relay.test.received.length;
  await b.app.flashes.responses.markStoryViewed(item.id);
  await post(b, "mine");
  // Neither the view nor b's own post has sent a thing. After the reply a learns of a replier, but
  // the earlier view isn't made up for: `viewers` stays empty.
  expect(b.relay.test.received.length).toBe(before);
  await b.app.flashes.responses.replyToStory(item, "who are you?");
  await b.clock.settle();
  expect(a.app.flashes.list.myStories).toMatchObject([{ viewers: [], repliers: [expect.any(String)] }]);
  expect(b.app.requests.isRequest(idOf(a))).toBe(false);
});

test("a Vazad arrives also where the clock is more than a day ahead", async () => {
  const { a, b } = await friends();
  // By this clock a fresh post is 25 hours old when it arrives, so a plain comparison with the
  // local time would drop it at once.
  b.clockLead = hours(25);
  await b.restart();
  await b.clock.skip(seconds(10));
  const { id } = await post(a, "hello");
  expect(b.app.flashes.list.liveById(id)?.body).toBe("hello");
});

test("after a day nothing of a friend's Vazad is left, while its author keeps it", async () => {
  const { a, b } = await friends();
  expect(await a.app.flashes.posting.postVideoStory(new Uint8Array(999))).toBeUndefined();
  await a.clock.settle();
  const [item] = b.app.flashes.list.storiesOf(idOf(a));
  if (!item) throw new Error("it didn't arrive");
  expect(await b.app.flashes.media.fetchStoryMedia(item)).toHaveLength(999);
  const scratch = () => b.platform.files.list(b.app.storage.dirFor("tmp"));
  // Fetching the media leaves one file in the scratch folder. It has to go with the stored item
  // when the day is over, while the author's copy moves to the history.
  expect(await scratch()).toHaveLength(1);
  await a.clock.jump(hours(24));
  await a.clock.skip(minutes(2));
  expect([seenAt(b, a), await b.app.messageStore.loadStories(), await scratch()]).toEqual([[], [], []]);
  expect([a.app.flashes.list.myStories, a.app.flashes.list.myStoryHistory]).toMatchObject([
    [],
    [{ id: item.id }],
  ]);
});

const day = hours(24);

test("whatever a hostile sender writes, nothing stays beyond a day, leads out of its folder or goes missing", async () => {
  const { a, b } = await friends();
  const now = a.clock.now();
  const media = { kind: "image", blobId: "b", key: "k" };
  // Three of these are refused: a time that is no number, an end in the past, and a missing id.
  // "far" is kept with its times pulled back to now and a day from now, where a precision of -4
  // allows less than 5000 ms of difference. The two with media are listed, but nothing can be
  // fetched for them.
  const bodies: object[] = [
    { id: "far", kind: "text", text: "far", exp: now + 10 * 365 * day, ts: now + day },
    { id: "words", kind: "text", ts: "x" },
    { id: "over", kind: "text", exp: now - 1 },
    { id: "../x", ...media, kind: "video" },
    { id: "page", ...media, ct: "text/html" },
    { kind: "text" },
  ];
  for (const story of bodies) await sendBody(a, b, { story });
  const items = b.app.flashes.list.storiesOf(idOf(a));
  expect(items.map(({ id }) => id)).toEqual(["far", "../x", "page"]);
  expect(items[0]).toMatchObject({ ts: expect.closeTo(now, -4), expires: expect.closeTo(now + day, -4) });
  for (const item of items) {
    expect(await b.app.flashes.media.fetchStoryImage(item)).toBeUndefined();
    expect(await b.app.flashes.media.fetchStoryMedia(item)).toBeUndefined();
  }
  const own = await post(b, "mine");
  // An author can take down their own items and nobody else's, so b's id changes nothing, and
  // neither does an unknown id or one that is no string.
  for (const target of [own.id, "nobody's", 7]) await sendBody(a, b, { ctl: { op: "story_del", target } });
  expect(b.app.flashes.list.myStories).toHaveLength(1);
  for (let more = 0; more < 120; more++) await sendBody(a, b, { story: { id: `${more}`, kind: "text" } });
  // Three were there and 120 more came, so 123 would be listed without the cap of 100 for one
  // author.
  expect(b.app.flashes.list.storiesOf(idOf(a))).toHaveLength(100);
  await say(a, b, "still here");
  expect(chatOf(b, a).messages.map(({ text }) => text)).toEqual(["still here"]);

  // They go with their chat. Without one, new ones still come, and their author can still take them down.
  await b.app.conversations.deleteConversation(chatOf(b, a));
  expect(seenAt(b, a)).toEqual([]);
  const last = await post(a, "last");
  // Without a chat the item can still be looked up by its author, but the author isn't in
  // `storyAuthors`.
  expect([seenAt(b, a), b.app.flashes.list.storyAuthors]).toEqual([["last"], []]);
  await a.app.flashes.retracting.removeMyStory(last);
  await a.clock.settle();
  expect([seenAt(b, a), b.app.conversations.byAccount(idOf(a))]).toEqual([[], undefined]);
});

test("a photo that is no picture, or would unfold to gigabytes, isn't shown", async () => {
  const { a, b } = await friends();
  // The header claims 60,000 by 60,000 pixels, which at four bytes each would take 14.4 GB. All
  // three photos arrive, and it is the fetch on the reader's side that refuses the last two.
  const photos = [png(3, 3), new TextEncoder().encode("<svg/>"), jpegHeader(60_000, 60_000)];
  for (const photo of photos) await a.app.flashes.posting.postImageStory(photo);
  await a.clock.settle();
  const items = b.app.flashes.list.storiesOf(idOf(a));
  const shown = await Promise.all(items.map((item) => b.app.flashes.media.fetchStoryImage(item)));
  expect(shown.map((picture) => picture && new Uint8Array(picture))).toEqual([
    png(3, 3),
    undefined,
    undefined,
  ]);
});

test("the user is told when a Vazad fails or reaches nobody, and has the words back that the disk had no room for", async () => {
  const { a } = await friends();
  const { posting } = a.app.flashes;
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  expect(await posting.postImageStory(png(2, 2))).toBe(notPosted);
  a.wire.cut();
  await a.clock.skip(seconds(5));
  expect(await posting.postImageStory(png(2, 2))).toBe(notPosted);
  // A text that reached nobody stays listed and can still go out, while the two failed photos left
  // no item: the list has one.
  expect(await posting.postTextStory("anybody?")).toMatch(/reached nobody/);
  expect(a.app.flashes.list.myStories).toHaveLength(1);
  a.disk.fill();
  expect(await posting.postTextStory("no room")).toBe(diskIsFull);
  // The words are handed back once, after which there is nothing to take.
  expect([posting.takeUnkept(), posting.takeUnkept()]).toEqual(["no room", ""]);
  const { audience } = a.app.flashes;
  const nobody = { on: false, mode: "everyone", picks: [] } as const;
  // A setting that can't be stored is rejected and must not stay changed in memory, or the phone
  // would act on a choice that is lost at the next start.
  await expect(audience.setFlashAudience(nobody)).rejects.toThrow();
  expect(audience.flashAudience.on).toBe(true);
  a.disk.free();
  expect(a.app.flashes.list.myStories).toHaveLength(1);
  expect(await posting.postAudioStory(new Uint8Array(60_000_000))).toMatch(/^This audio is 60.0MB/);
});
