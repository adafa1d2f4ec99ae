/*
 * Tests circles below the user interface: how they are stored, how the chat list follows them,
 * which names are refused and how a record is read and written back. The first two tests work with
 * befriended phones, and the name test with a single registered one.
 */
import { expect, test } from "vitest";
import { ChatList } from "#features/home/chats/chat-list.ts";
import { allChats, oneCircle } from "#features/home/chats/quick-views.ts";
import { type CircleDef, circleFromJson, circleToJson } from "#records/circle.ts";
import { chatOf, friends } from "#test/friends.ts";
import { phones } from "#test/phone.ts";
import { circleNameRefusal } from "./circle-words.ts";

test("circles made in one moment stay apart, outlive a restart, and lose a deleted chat", async () => {
  const { a, b, atA } = await friends();
  const work = (await a.app.circles.createCircle(" Work ")) as CircleDef;
  // Ids come from the clock, so two circles made within a millisecond would start from the same
  // number; the second is counted up until it is free.
  const family = (await a.app.circles.createCircle("fam")) as CircleDef;
  await a.app.circles.assignCircle(atA, work.id);
  // This moves the chat out of Work, as a chat has one circle at most. "gone" belongs to no
  // conversation and must leave no entry.
  await a.app.circles.setCircleMembers(family.id, new Set([atA.contact.id, "gone"]));
  await a.kill();
  await a.start();

  const { circles, conversations } = a.app;
  const chat = chatOf(a, b);
  const counted = () => circles.circlesSorted.map(({ id, name }) => [name, circles.circleMembers(id).length]);
  // The order ignores case: by plain character codes "Work" would come before "fam". The spaces
  // around " Work " were trimmed.
  expect(counted()).toEqual([
    ["fam", 1],
    ["Work", 0],
  ]);
  await conversations.deleteConversation(chat);
  // As from a picker that was open meanwhile.
  await circles.assignCircle(chat, work.id);
  expect([circles.hasEntry(chat.contact.id), circles.hasEntry("gone")]).toEqual([false, false]);
});

test("the list follows the circle that it shows through a rename and a deletion", async () => {
  const { a, atA } = await friends();
  const { circles } = a.app;
  const work = (await circles.createCircle("Work")) as CircleDef;
  await circles.assignCircle(atA, work.id);
  const list = new ChatList(a.app);
  list.follow();
  list.choose(oneCircle(work));

  // The new name differs only in case, and the id stays, so the list still finds its circle and
  // shows the new title.
  await circles.renameCircle(work.id, "work");
  expect([list.listing.quick.title, list.listing.main]).toEqual([["{0} :Handles", "work"], [atA]]);
  await circles.deleteCircle(work.id);
  // With its circle gone, the list falls back to all chats: two instead of the one that was in
  // Work.
  expect([list.listing.quick, list.listing.main.length]).toEqual([allChats, 2]);
  expect(circles.hasEntry(atA.contact.id)).toBe(false);
});

test("a name is counted as a reader counts it, and is taken in any case but by its own circle", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const work = await app.circles.createCircle("Work");
  // Each family emoji is several code points joined together but counts as one character, so ten
  // of them just fit.
  expect(circleNameRefusal(app, "👩‍👩‍👧".repeat(10))).toBeUndefined();
  expect(circleNameRefusal(app, "elevenchars")).toBe("Up to 10 characters.");
  expect(circleNameRefusal(app, "WORK")).toEqual(["You already have a circle called {0}.", "Work"]);
  expect(circleNameRefusal(app, "WORK", work)).toBeUndefined();
  // Creation applies the rules for taken and reserved names itself, even when no form asked first.
  expect([await app.circles.createCircle("work"), await app.circles.createCircle("Velmura")]).toEqual([
    undefined,
    undefined,
  ]);
});

test.each([
  [
    { n: 5, ds: 7.9, pr: true, mu: 1 },
    { n: "5", ds: 7, pr: true },
  ],
  [{ ds: -1 }, { n: "" }],
])("a stored circle %j is written back as %j", (stored, written) => {
  // In the first case the number 5 becomes the text "5", 7.9 is cut to 7, and mu is dropped
  // because 1 is not true.
  const circle = circleFromJson(stored);
  expect(circle && circleToJson(circle)).toEqual(written);
});
