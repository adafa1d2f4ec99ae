/*
 * Tests the chat list as a user meets it: sections, order, quick views, search and the texts and
 * swipes of a row. Most tests start with `listed`, which gives a registered phone with a
 * `ChatList` that follows its app, and then change the app and read `list.listing` again. Time is
 * the clock of the test phone, so held rows, the pause before a search and expiring messages all
 * depend on how far a test skips it. The last test uses the same phones for the notice about the
 * rules.
 */
import { expect, test, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import type { Conversation } from "#records/conversation.ts";
import { callOnly, newGroup } from "#records/group.ts";
import { type Message, newMessage } from "#records/message.ts";
import { hours } from "#test/clock.ts";
import { type PhoneOptions, phones } from "#test/phone.ts";
import { ChatList, type Listing } from "./chat-list.ts";
import { allChats, type QuickView, quickViews } from "./quick-views.ts";
import { line2, swipesOf } from "./row/row-facts.ts";

const unreadOnes = quickViews[1] as QuickView;

async function listed(options: PhoneOptions = {}) {
  const [phone] = await phones(1, { registered: true, ...options });
  const { app, clock } = phone;
  const list = new ChatList(app);
  list.follow();
  const chat = (id: string, more: Partial<Conversation> = {}) => {
    const accountId = more.group ? undefined : id;
    // The id serves as the nickname too, so `ids` can name the chats in an expected order. A group
    // gets no account id.
    return app.conversations.create({ id, nickname: id, handle: "", online: false, accountId }, more);
  };
  const write = async (into: Conversation, text: string, mine = false) => {
    // The clock moves on before each message, so no two written this way share a time and the
    // order never rests on a tie.
    await clock.skip(1);
    await app.conversations.add(into, newMessage(text, mine, text, app.clock.now()));
  };
  return { phone, app, clock, list, chat, write, official: app.conversations.all[0] as Conversation };
}

const ids = (chats: readonly Conversation[]) => chats.map(({ contact }) => contact.nickname).join(" ");
/**
 * Makes each row an array of the chat's id followed by the texts found in it, in the order in
 * which they are listed.
 */
const matchesOf = ({ matches }: Listing) =>
  matches.map(({ chat, found }) => [chat.contact.id, ...found.map(({ text }) => text)]);

test("each chat stands in one section, and the main one goes by the last activity", async () => {
  const { app, list, chat, write, official } = await listed();
  expect(list.listing.vacancy).toBe("noChats");
  // The official chat is removed so that the expected sections hold only what this test creates.
  await app.conversations.deleteConversation(official);
  const [ann, , cy] = [
    chat("ann", { unread: 2 }),
    chat("bea"),
    chat("cy"),
    chat("dan", { unread: 1 }),
    chat("eve"),
  ];
  const call = chat("g:call", { unread: 1, group: newGroup("call", "", [], [], 1, "", { flags: callOnly }) });
  for (const stranger of ["cy", "eve"]) app.requests.quarantine(stranger);
  // Several marks on one chat show which goes first: cy is a request and archived, and stays a
  // request; eve is a request, archived and blocked, and counts as blocked.
  for (const away of ["cy", "dan", "eve"]) await app.chatSettings.setArchived(away, true);
  await app.blocks.setBlocked("eve", true);

  const { requests, main, archived, blocked, unread, vacancy } = list.listing;
  // The call-only group stands in none of the four sections, although it has something unread.
  expect([requests, main, archived, blocked].map(ids)).toEqual(["cy", "bea ann", "dan", "eve"]);
  expect([unread, vacancy, list.countOf(allChats), list.countOf(unreadOnes)]).toEqual([2, undefined, 5, 2]);

  await write(ann, "hello");
  expect(ids(list.listing.main)).toBe("ann bea");
  // Without its message ann falls back below bea, the order from before it was written.
  await app.conversations.clearChat(ann);
  expect(ids(list.listing.main)).toBe("bea ann");

  ann.unread = 1;
  // One chat is marked, which is ann. The call-only group keeps its unread 1, as does dan in the
  // archive, and neither of them makes `anyUnread` true.
  expect([app.readMarks.markAllRead(), call.unread, list.listing.anyUnread]).toEqual([1, 1, false]);
  list.choose(unreadOnes);
  // The main section is empty here, but dan in the archive still fits the view, so the list
  // doesn't count as vacant.
  expect(list.listing).toMatchObject({ main: [], archived: [{ unread: 1 }], vacancy: undefined });
  list.choose(quickViews[3] as QuickView);
  expect(list.listing.vacancy).toBe("noneInView");

  // A request that was archived asks no more, and is listed where it will be seen.
  list.choose(allChats);
  app.requests.acceptRequest(cy);
  expect(ids(list.listing.main)).toContain("cy");
});

test("nothing that comes or is sent while somebody may aim at a chat puts another one below the pointer", async () => {
  const { app, clock, list, chat, write } = await listed();
  const ann = chat("ann");
  await write(ann, "a");
  await write(chat("bea"), "b");
  // Only the first two names are compared, which keeps the test apart from whatever stands further
  // down.
  const top = () => ids(list.listing.main).split(" ").slice(0, 2).join(" ");
  expect(top()).toBe("bea ann");
  list.holdRows(800);
  await clock.skip(700);
  // A second hold starts the time anew. It is called at 700 and lasts until 1500; the message
  // moves the clock to 701 and the next skip to 1401, so the rows still stand. The last 100 leads
  // to 1501, and both changes show at once.
  list.holdRows(800);
  await write(ann, "just now");
  app.requests.quarantine(chat("stranger").contact.id);
  await clock.skip(700);
  expect([top(), ids(list.listing.requests)]).toEqual(["bea ann", ""]);
  await clock.skip(100);
  expect([top(), ids(list.listing.requests)]).toEqual(["ann bea", "stranger"]);

  // Another view has its rows at once.
  list.choose(unreadOnes);
  list.holdRows(800);
  expect(list.listing.main).toHaveLength(1);
  list.choose(allChats);
  list.holdRows(800);
  expect(top()).toBe("ann bea");
  // So has whom the user lets in, below the others.
  const before = ids(list.listing.main);
  app.requests.letIn(app.conversations.byId("stranger") as Conversation);
  await write(app.conversations.byId("bea") as Conversation, "just now");
  // The chat that was let in is added at the end, while the new message to bea waits for the hold
  // to pass.
  expect(ids(list.listing.main)).toBe(`${before} stranger`);
  await clock.skip(800);
  expect(top()).toBe("bea stranger");

  // Whoever writes to one and is on their way to the next finds that where it was.
  list.holdRows(800);
  await write(ann, "from me", true);
  expect(top()).toBe("bea stranger");
  // Releasing the rows shows the new order without any time having to pass.
  list.releaseRows();
  expect(top()).toBe("ann bea");
});

test("a chat that was written in while the clock was ahead doesn't stay above what comes once it is right", async () => {
  const { phone, list, chat, write } = await listed({ clockLead: hours(5) });
  const ann = chat("ann");
  const bea = chat("bea");
  // This message is written with the clock five hours ahead. Going by that time alone, ann could
  // stay on top until the right clock had caught up.
  await write(ann, "a");
  expect(ids(list.listing.main).startsWith("ann")).toBe(true);
  phone.clockLead = 0;
  await write(bea, "b");
  expect(ids(list.listing.main).startsWith("bea ann")).toBe(true);
});

test("a change that moves nothing gives the same lists, and no other chat's messages are read for it", async () => {
  const { app, list, chat, write } = await listed();
  const ann = chat("ann");
  const bea = chat("bea");
  await write(bea, "hello");
  await app.chatSettings.setArchived(chat("cy").contact.id, true);
  // Read once before the spy is set, so that the times of all chats are already known and a later
  // read of bea's message would be a needless one.
  const before = list.listing;
  const read = vi.spyOn(bea.messages[0] as Message, "ts", "get");
  app.changed(ann);
  // Compared with `toBe`, as it must be the same array and not an equal one.
  expect(list.listing.main).toBe(before.main);
  expect(list.listing.archived).toBe(before.archived);
  expect(read).not.toHaveBeenCalled();
});

test("Enter opens the chat that is called what was typed, also from the archive, and a stranger's only where nothing else was found", async () => {
  const { app, clock, list, chat, write } = await listed();
  const anna = chat("Anna");
  const joanna = chat("Joanna");
  await app.requests.quarantine(chat("anna").contact.id);
  await write(joanna, "Anna is late");
  const opened = async (typed: string) => {
    list.search(typed);
    // The promise is taken before the clock moves, as Enter may come while the search still waits.
    // The 250 then let the search run, and only after that is the answer awaited.
    const first = list.findFirst();
    await clock.skip(250);
    return (await first)?.chat;
  };
  // The stranger's name matches to the letter, yet Anna is opened, whose name differs in its
  // capital.
  expect(await opened("anna")).toBe(anna);
  // Joanna has the later message, so by activity she would come first; the name that was typed
  // goes before that.
  expect(ids(list.listing.main)).toBe("Anna Joanna");
  await app.chatSettings.setArchived("Anna", true);
  // Joanna in the main section also contains "anna", but the archived chat that is called exactly
  // that is preferred.
  expect(await opened("anna")).toBe(anna);
  expect(list.listing.isArchiveFirst).toBe(true);
  expect([await opened("ann"), list.listing.isArchiveFirst]).toEqual([anna, true]);
  expect([await opened("jo"), list.listing.isArchiveFirst]).toEqual([joanna, false]);
  await app.conversations.deleteConversation(anna);
  // Under her new name Joanna is found only through her message, "Anna is late", and that still
  // goes before the stranger's name.
  await app.contacts.renameContact(joanna, "Jo");
  expect(await opened("anna")).toBe(joanna);
  await app.conversations.deleteConversation(joanna);
  expect((await opened("anna"))?.contact.id).toBe("anna");
});

test("what is found in messages gives one row for each chat that isn't listed by its name", async () => {
  const { clock, list, chat, write } = await listed();
  const ann = chat("ann");
  const bea = chat("bea");
  const tea = chat("teacher");
  for (const text of ["tea at four", "more tea", "no tea left"]) await write(ann, text);
  await write(bea, "Tea?");
  await write(tea, "tea it is");

  // Spaces around the word and its capitals make no difference to what is found.
  list.search(" TEA ");
  await clock.skip(250);
  expect(ids(list.listing.main)).toBe("teacher");
  // teacher has a matching message too, but is already listed by its name. The chat with the
  // latest match comes first, and within ann the latest message does.
  expect(matchesOf(list.listing)).toEqual([
    ["bea", "Tea?"],
    ["ann", "no tea left", "more tea", "tea at four"],
  ]);

  list.choose(unreadOnes);
  expect(list.listing).toMatchObject({ matches: [], vacancy: "noMatches" });
  list.search("tea");
  await clock.skip(250);
  // This time teacher is among the matches as well, and comes first because its message was
  // written last.
  expect(matchesOf(list.listing).map(([id]) => id)).toEqual(["teacher", "bea", "ann"]);
  // A search of nothing but spaces counts as none, and clears the matches.
  list.search("  ");
  expect(list.listing.matches).toEqual([]);
});

test("what is deleted or expires doesn't stay among the matches", async () => {
  const { app, clock, list, chat, write } = await listed();
  const ann = chat("ann");
  const bea = chat("bea");
  for (const text of ["tea at four", "more tea"]) await write(ann, text);
  const now = app.clock.now();
  await app.conversations.add(bea, newMessage("brief", false, "tea, quick", now, { expiresAt: now + 5000 }));
  // As it is for what lies far back in a long chat.
  Object.assign(bea, { messages: [], historyComplete: false });
  list.search("tea");
  await clock.skip(250);
  expect(list.listing.matches).toHaveLength(2);

  // With the 250 from before, the clock is now past the 5000 after which bea's message expires. No
  // new search is made from here on: the matches that were found have to shrink by themselves.
  await clock.skip(5000);
  // The first message is "tea at four", so ann keeps her row with the other one.
  await app.messages.deleteForMe(ann, ann.messages[0] as Message);
  expect(matchesOf(list.listing)).toEqual([["ann", "more tea"]]);
  await app.conversations.clearChat(ann);
  expect(list.listing.matches).toEqual([]);
});

test("another letter ends a slow search, whose answer never shows", async () => {
  const { app, clock, list, chat, write } = await listed();
  await write(chat("ann"), "tea");
  // A true result is taken before the search is replaced, so the late answer holds a match that
  // would show if it were let through.
  const found = await app.chatHistory.searchAllChats("tea");
  let answer = () => {};
  const slow = new Promise<typeof found>((resolve) => {
    answer = () => resolve(found);
  });
  // Replaced for one call only; the search for "team" goes to the real history again.
  const search = vi.spyOn(app.chatHistory, "searchAllChats").mockReturnValueOnce(slow);
  list.search("tea");
  await clock.skip(250);
  // The second argument of the search is its abort signal, kept here to see it change when another
  // letter is typed.
  const ended = search.mock.calls[0]?.[1];
  expect(ended?.aborted).toBe(false);
  list.search("team");
  expect(ended?.aborted).toBe(true);
  answer();
  await clock.settle();
  // The old answer has come and is ignored, and the new search hasn't run yet. Until it has, the
  // list doesn't claim that there are no matches.
  expect(list.listing).toMatchObject({ matches: [], vacancy: undefined });
  await clock.skip(250);
  expect(list.listing.vacancy).toBe("noMatches");
});

test("the row of a chat says what it ends with, and nothing that is covered there", async () => {
  const { app, chat } = await listed();
  const ann = chat("ann");
  // Each message made here has the id "m", which is why one call of `revealFlagged` further down
  // counts for the next message too.
  const lineOf = (last: Partial<Message>) => line2(app, ann, newMessage("m", false, "secret", 0, last));
  expect(line2(app, ann, undefined)).toBe("Say hello 👋");
  expect(lineOf({ text: "one\ntwo" })).toBe("one two");
  // Braces and `$&` have a meaning in templates and in `String.replace`, and have to come out as
  // they were typed.
  expect(lineOf({ mine: true, text: "{0} $&" })).toBe("You: {0} $&");
  expect(lineOf({ viewOnce: true })).toBe("View once");
  // For a message that is both, having been deleted goes before being viewable once.
  expect(lineOf({ viewOnce: true, deleted: true })).toBe("This message was deleted");
  expect(lineOf({ text: "You moron" })).toBe("May contain abusive content");
  app.safety.texts.revealFlagged("m");
  expect(lineOf({ text: "You moron" })).toBe("You moron");
});

test("the official chat can't be swiped away, but finds back from the archive", async () => {
  const { app, chat, official } = await listed();
  const ann = chat("ann");
  // Lists the values of `swipesOf` in their order: first the move to or from the archive, if there
  // is one, then whether the chat can be deleted.
  const swipes = (...row: [Conversation, "main" | "archived"]) => Object.values(swipesOf(app, ...row));
  expect(swipes(ann, "main")).toEqual(["archive", true]);
  expect(swipes(official, "main")).toEqual([undefined, false]);
  // From here only deleting is allowed by swipe, which takes the move out of the archive away from
  // ann.
  await app.settings.set("chatSwipe", new Set(["delete"]));
  expect(swipes(ann, "archived")).toEqual([undefined, true]);
  // The official chat keeps its way back although the setting leaves it out, as it can't be
  // deleted either and would have no swipe at all.
  expect(swipes(official, "archived")).toEqual(["unarchive", false]);
});

test("the rules are told again after ninety days", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  const due = ({ onboarding }: AppState) => onboarding.rulesNoticeDue;
  expect(due(app)).toBe(false);
  app.connection.disconnect();
  // Ninety days in milliseconds, 7,776,000,000, after which the notice is due without anything
  // else having happened.
  await clock.jump(90 * 24 * 3_600_000);
  expect(due(app)).toBe(true);
  // Closing the notice settles it for now, so it isn't due again at the same moment.
  await app.onboarding.closeRulesNotice();
  expect(due(app)).toBe(false);
});
