/*
 * Runs whole phones of the test kit through what can happen to a chat: paging, reordering,
 * searching, clearing, deleting, reading and sharing. A test fills a history with phoneWith or
 * connects two phones with friends, acts through the features of the app, and then compares the
 * conversation in memory with what the store or the disk holds. Calls are left without await where
 * they are meant to overlap, so adding an await there would take away what is tested. Before
 * results of background work are checked, the clock is settled or skipped ahead, and a restart
 * shows what was really kept.
 */
import { expect, test } from "vitest";
import { encodeContactCard } from "#records/cards/contact-card.ts";
import { encodePoll } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, newGroup } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { heard, person } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { filesAt } from "#test/media.ts";
import { phoneWith } from "#test/one-chat.ts";
import { phones } from "#test/phone.ts";
import { sendAlbum, sendFile } from "#test/send-media.ts";

/**
 * Counts from 1, so the text at index 0 is "in1", and of 200 texts the latest 80 begin with
 * "in121".
 */
const texts = (count: number) => Array.from({ length: count }, (_, index) => `in${index + 1}`);
const textsOf = ({ messages }: Conversation) => messages.map(({ text }) => text);

test("a late message from long ago leaves no gap when one pages back", async () => {
  const all = texts(200);
  const [{ app }, chat] = await phoneWith(all.map((text, index) => heard(text, 1000 * (index + 1))));
  expect([chat.messages.length, chat.historyComplete]).toEqual([80, false]);

  // At 1500 it belongs between "in1" at 1000 and "in2" at 2000, neither of which is loaded yet.
  await app.conversations.add(chat, heard("late", 1500));
  // It stands right above "in121" for now. Paging has to go on from "in121" all the same: if the
  // place to read from moved to the oldest message in memory, "in2" to "in120" would be skipped.
  expect(textsOf(chat).slice(0, 2)).toEqual(["late", "in121"]);
  const pages = [chat, chat].map((one) => app.chatHistory.loadOlderMessages(one));
  // Pages of one chat are read one after another, so the second call goes on where the first
  // ended. The first brings "in41" to "in120", which are 80. The second reaches "in1" to "in40"
  // and meets "late" again, which is left out by its id and not counted: 40, not 41.
  expect(await Promise.all(pages)).toEqual([80, 40]);
  expect(await app.chatHistory.loadOlderMessages(chat)).toBe(0);
  expect(chat.historyComplete).toBe(true);
  expect(textsOf(chat)).toEqual([...all.slice(0, 1), "late", ...all.slice(1)]);
});

test("when all that is loaded of a chat is deleted, its row shows what came before", async () => {
  const [{ app, clock }, chat] = await phoneWith(texts(100).map((text, index) => heard(text, index + 1)));
  // The list is copied, so that what is handed over stays the same whatever the deletion does to
  // the chat's own list.
  await app.conversations.deleteMessages(chat, [...chat.messages]);
  await clock.settle();
  // Only "in21" to "in100" were loaded and deleted. The twenty before them have to come from the
  // history without anybody asking for a page.
  expect(textsOf(chat)).toEqual(texts(20));
});

test("in another order the latest messages are others", async () => {
  // Those that were sent first arrived last.
  const all = texts(100).map((text, index) =>
    heard(text, 1000 * (100 - index), { sentAt: 1000 * (index + 1) }),
  );
  const [phone, chat] = await phoneWith(all);
  const { chatHistory } = phone.app;
  // By the time of sending, "in100" is last with 100000, though its other time is only 1000. For
  // "in1" it is the other way round.
  expect(textsOf(chat).at(-1)).toBe("in100");
  await chatHistory.setMessageOrder("received");
  expect(textsOf(chat).at(-1)).toBe("in1");
  // The window held "in21" to "in100". The latest 80 in the new order are "in1" to "in80", and of
  // these only "in1" to "in20" were not in memory yet, hence 20.
  expect(phone.log.join("\n")).toContain('order_topup  {"n":20}');
  // What is left to read, "in81" to "in100", has been in memory since the first window. The page
  // must neither double these messages nor lose them.
  await chatHistory.loadOlderMessages(chat);
  expect(textsOf(chat)).toEqual(texts(100).reverse());
  // The last choice counts.
  await Promise.all([chatHistory.setMessageOrder("sent"), chatHistory.setMessageOrder("received")]);
  expect(textsOf(chat)).toEqual(texts(100).reverse());
  // The order is read from the secure store on loading, so this also shows that of two choices
  // saved at nearly the same time, the later one was kept.
  await phone.restart();
  expect(phone.app.chatHistory.messageOrder).toBe("received");
});

test("a search of a chat finds a card by what it says, and not by how it is stored", async () => {
  const ada = { account: "00000000-0000-4000-8000-000000000001", label: "Ada" };
  const tea = { question: "What to drink?", name: "", options: ["Tea"], anonymous: false, votes: new Map() };
  const [{ app }, chat] = await phoneWith([
    heard(encodeContactCard(ada), 1, { mediaKind: "contact" }),
    heard(encodePoll(tea), 2, { mediaKind: "poll" }),
  ]);
  const found = async (query: string) =>
    (await app.chatHistory.searchChat(chat, query)).map(({ mediaKind }) => mediaKind);
  expect([await found("ada"), await found("TEA")]).toEqual([["contact"], ["poll"]]);
  // None of these occurs in "Ada", "What to drink?" or "Tea", so a hit could only come from the
  // stored form around them.
  expect([await found("label"), await found("acc"), await found("q")]).toEqual([[], [], []]);
});

test("the cards of many calls keep no older text from being found", async () => {
  const calls = Array.from({ length: 401 }, (_, n) =>
    heard(`{"v":1,"call":"${n}"}`, n + 2, { mediaKind: "callLog" }),
  );
  // Every card holds the word "call" in its stored text and is newer than "Call me". A search that
  // took cards for hits, or gave up after a number of them, would fail here.
  const [{ app }, chat] = await phoneWith([heard("Call me", 1), ...calls]);
  const found = [await app.chatHistory.searchChat(chat, "call")];
  found.push((await app.chatHistory.searchAllChats("call")).map(([, message]) => message));
  expect(found.map((messages) => messages.map(({ text }) => text))).toEqual([["Call me"], ["Call me"]]);
});

test("search finds what people wrote, and no cards", async () => {
  const [{ app }, chat] = await phoneWith([
    heard("Lunch at one", 1, { labels: ["food"] }),
    heard("cake", 2, { labels: ["food"] }),
    heard("Lunch or dinner?", 3, { mediaKind: "poll" }),
  ]);
  const { chatHistory } = app;
  const found = (await chatHistory.searchAllChats("lunch")).map(([id, { text }]) => [id, text]);
  expect(found).toEqual([["c1", "Lunch at one"]]);
  // With a label, the query only narrows down what carries it. An empty one is contained in every
  // text and leaves both, while " LUNCH" is trimmed and put in lower case before it is compared,
  // and leaves one.
  const searches = [chatHistory.searchChat(chat, "", "food"), chatHistory.searchChat(chat, " LUNCH", "food")];
  expect((await Promise.all(searches)).map((messages) => messages.length)).toEqual([2, 1]);
  // Without a label, a blank query finds nothing instead of everything.
  expect(await chatHistory.searchChat(chat, " ")).toEqual([]);
});

test("a search of a long history finds all, lets a text be kept meanwhile, and ends once nobody wants it", async () => {
  // Several came at once, and no part of the history may end between them.
  const all = texts(9000).map((text, index) =>
    heard(index % 50 === 0 ? `${text} rare` : text, Math.floor(index / 7)),
  );
  // Seven messages share each time, as the index is divided by 7 and rounded down. A part that
  // went on from a time alone would lose or repeat some of them wherever it ended within such a
  // seven.
  const [{ app }, chat] = await phoneWith(all);
  const searches = {
    chat: (ended?: AbortSignal) => app.chatHistory.searchChat(chat, "rare", undefined, ended),
    all: async (ended?: AbortSignal) =>
      (await app.chatHistory.searchAllChats("rare", ended)).map(([, message]) => message),
  };
  for (const [name, search] of Object.entries(searches)) {
    const done: string[] = [];
    const searching = search().finally(() => done.push("search"));
    // It is newer than all others, whose times end at 1285, and doesn't contain "rare", so the
    // expected results stay as they are.
    await app.messageStore.insertMessage("c1", heard(`kept during ${name}`, 2000));
    // The insertion is done while the search is not: it got its turn between two parts, and didn't
    // have to wait for the end.
    expect(done, name).toEqual([]);
    // Results come with the newest first, the reverse of how the history was filled.
    const expected = all.filter(({ text }) => text.endsWith("rare")).reverse();
    expect((await searching).map(({ text }) => text)).toEqual(expected.map(({ text }) => text));

    const left = new AbortController();
    const unwanted = search(left.signal);
    left.abort();
    // The signal is only looked at after a part has been read, so the part under way still counts.
    // Hence fewer than 90 of the 180 hits are asked for, and not none.
    expect((await unwanted).length, name).toBeLessThan(expected.length / 2);
  }
});

test("a chat can be cleared while messages arrive, and pages that come too late add nothing", async () => {
  const [{ app }, chat] = await phoneWith(texts(100).map((text, index) => heard(text, index + 1)));
  const file = await app.storage.sealAndWrite("media", "picture", new Uint8Array(9));
  await app.conversations.add(chat, heard("picture", 200, { mediaPath: file.path }));
  // Neither the page nor the clearing is awaited before "new" is added, so all three overlap. A
  // page that arrives after the clearing would otherwise bring old texts back beside "new".
  const page = app.chatHistory.loadOlderMessages(chat);
  const cleared = app.conversations.clearChat(chat);
  await app.conversations.add(chat, heard("new", 300));
  await Promise.all([page, cleared]);
  expect(textsOf(chat)).toEqual(["new"]);
  expect(await app.messageStore.loadAllMessages("c1")).toMatchObject([{ text: "new" }]);
  // The file has to go along with the message that pointed to it.
  expect(await app.storage.hasSealed(file.path)).toBe(false);

  await app.conversations.deleteConversation(chat);
  expect([app.conversations.all, await app.messageStore.loadConversations(false)]).toEqual([[], []]);
});

test("what a full disk keeps from being deleted is shown again at once, with its pins", async () => {
  const { a, b, atA } = await friends();
  for (const text of ["one", "two", "three"]) await say(b, a, text);
  const { conversations, messagePins } = a.app;
  const [one, two] = atA.messages as [Message, Message];
  await messagePins.togglePin(atA, one);
  a.disk.fill();
  await expect(conversations.clearChat(atA)).rejects.toThrow("full");
  // Unread counts are compared as well as texts, since a failed deletion must leave neither of
  // them changed.
  expect([textsOf(atA), atA.unread]).toEqual([["one", "two", "three"], 3]);
  await expect(conversations.deleteMessages(atA, [one, two])).rejects.toThrow("full");
  expect([textsOf(atA), atA.unread]).toEqual([["one", "two", "three"], 3]);
  expect(messagePins.pinnedIn(atA).map(({ text }) => text)).toEqual(["one"]);

  a.disk.free();
  await conversations.deleteMessages(atA, [one, two]);
  // After the restart the chat is read from the disk, so the deletion and the lower count must
  // both have been stored.
  await a.restart();
  const chat = chatOf(a, b);
  expect([textsOf(chat), chat.unread]).toEqual([["three"], 1]);
});

test("on a full disk, each way of deleting works and makes room", async () => {
  const { a, b, atA } = await friends();
  const { conversations, media, messages } = a.app;
  // The last two ways ignore the message and empty the whole chat. Deleting the conversation stays
  // at the end, because each round sends into the same chat.
  const ways: ((last: Message) => Promise<void>)[] = [
    (last) => conversations.deleteMessages(atA, [last]),
    (last) => messages.deleteForMe(atA, last).then(() => messages.commitPendingDelete()),
    (last) => messages.unsend(atA, last),
    () => conversations.clearChat(atA),
    () => conversations.deleteConversation(atA),
  ];
  await a.clock.skip(minutes(1));
  for (const way of ways) {
    const last = await sendFile(a, atA);
    await a.clock.settle();
    // What the one before has freed is taken by others at once.
    a.disk.fill();
    await way(last);
    await a.clock.settle();
    // Row and file are both checked, and since the chat has to be empty after each round, nothing
    // carries over into the next.
    expect([await storedAt(a, b), await media.files.hasFile(last)]).toEqual([[], false]);
  }
});

test("whoever is added after a chat was deleted inherits neither its choices nor its texts for later", async () => {
  const { a, b: ann, atA: withAnn } = await friends();
  const bob = await a.beside();
  await bob.register();
  const { chatSettings, contacts, conversations, disappearing, scheduled } = a.app;
  await Promise.all([chatSettings.toggleMute(withAnn), chatSettings.toggleStar(withAnn)]);
  await contacts.renameContact(withAnn, "Ann");
  await disappearing.setDisappearing(withAnn, 3600);
  await chatSettings.setSaveToGalleryFor(idOf(ann), true);
  await chatSettings.muteSafetyChat(idOf(ann));
  contacts.setContactRingtone(idOf(ann), "chime");
  a.app.zidure.met.markFromEchoes(idOf(ann), "@ann");
  await scheduled.scheduleSend(withAnn, "for Ann only", a.clock.now() + minutes(5));
  await conversations.deleteConversation(withAnn);
  await a.clock.settle();
  // Some choices are kept by the id of the chat and others by the account. Searching all secrets
  // as one text for both ids finds a leftover whichever feature kept it.
  const keys = JSON.stringify(await a.platform.secrets.readAll());
  expect(keys).not.toContain(withAnn.contact.id);
  expect(keys).not.toContain(idOf(ann));
  expect(a.app.zidure.met.echoesNameOf(idOf(ann))).toBeUndefined();

  await a.restart();
  await a.app.contacts.addContact("", "", bob.app.relayAccountId);
  expect(a.app.conversations.byId(withAnn.contact.id)).toBeUndefined();
  // Ten minutes go well past the five after which the text was due, so it would have been sent by
  // now.
  await a.clock.skip(minutes(10));
  expect(bob.app.conversations.all.flatMap(textsOf)).not.toContain("for Ann only");
});

test("what somebody writes while their chat is being deleted lies in a new one", async () => {
  const { a, b, atA: chat } = await friends();
  const { conversations, incoming, requests } = a.app;
  const { accountId = "" } = chat.contact;
  await conversations.add(chat, heard("old", 1000));
  await requests.quarantine(accountId);
  // Not awaited, so that the next message arrives in the middle of the deletion and has to be
  // given a chat that doesn't vanish with the old one.
  const deleted = conversations.deleteConversation(chat);
  const next = await incoming.conversationForSender(accountId, undefined);
  await conversations.add(next, heard("new", 2000));
  await deleted;
  await a.clock.settle();
  // The mark was set before the deletion and belongs to the account. Were it lost, the new chat
  // would no longer count as a request.
  expect(requests.isRequest(accountId)).toBe(true);
  expect(await storedAt(a, b)).toMatchObject([{ text: "new" }]);
});

test("who wrote learns that it was read, once, and of archived chats only when they are opened", async () => {
  const { a, b, atA, atB } = await friends();
  a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.skip(minutes(1));
  expect([atA.messages[0]?.status, atB.unread]).toEqual(["delivered", 1]);

  const { chatSettings, readMarks } = b.app;
  await chatSettings.setArchived(atB.contact.accountId ?? "", true);
  // Velmura's own welcome.
  expect(readMarks.markAllRead()).toBe(1);
  // The archived chat was passed over by markAllRead, so the first call still finds something
  // unseen and the second doesn't.
  expect([readMarks.markSeen(atB), readMarks.markSeen(atB)]).toEqual([true, false]);
  readMarks.markRead(atB);
  readMarks.markRead(atB);
  await a.clock.skip(minutes(1));
  expect([atA.messages[0]?.status, atB.unread]).toEqual(["read", 0]);
  // However often the chat was marked, only one receipt may go out.
  expect(b.log.filter((line) => line.includes('"kind":"read"'))).toHaveLength(1);
});

test("a new chat goes on where the history has one with the same person", async () => {
  const [{ app, clock }, known] = await phoneWith([heard("before", 1000)]);
  // Empties the list in memory only. The store still has "c1", which the new chat with the same
  // account has to find.
  app.conversations.replaceAll([]);
  const chat = app.conversations.create(person("c2", known.contact.accountId));
  await app.conversations.add(chat, heard("after", 2000));
  await clock.settle();
  // The chat was created as "c2" and takes on the id of the stored one, so that old and new
  // messages lie together.
  expect([chat.contact.id, textsOf(chat)]).toEqual(["c1", ["before", "after"]]);
  expect(await app.messageStore.loadAllMessages("c1")).toHaveLength(2);
});

test("something from elsewhere goes to people and groups that take it", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const { blocks, conversations, relayAccountId = "" } = app;
  const group = (id: string, more: Partial<Group>) => {
    const contact = { ...person(id), accountId: undefined };
    conversations.create(contact, { group: newGroup(id, id, [relayAccountId], [], 1, "", more) });
  };
  for (const id of ["bea", "blocked", "f:notebook"]) conversations.create(person(id));
  conversations.create({ ...person("label only"), accountId: undefined });
  conversations.create(person("official", app.program.build.official.accountId));
  // The first group is the plain case. Each of the others differs from it in one point that must
  // keep it out: it has ended, the user is not among its members, or it has an echo.
  group("g:family", {});
  group("g:ended", { ended: true });
  group("g:left", { members: [] });
  group("g:varo", { echo: { hd: "varo", k: "", tp: [] } });
  await blocks.setBlocked("acc-blocked", true);
  expect(conversations.shareInTargets.map(({ contact }) => contact.id)).toEqual(["g:family", "bea"]);
});

test.each(["cleared", "deleted"])(
  "a kill right after a chat was %s leaves none of its files, and no reminder",
  async (how) => {
    const { a, b } = await friends();
    await sendAlbum(b, a, 9);
    const chat = chatOf(a, b);
    const [first] = chat.messages as [Message];
    await a.app.pings.addPing(chat, first, { name: "Look", at: a.clock.now() + hours(1), action: "none" });
    expect(await filesAt(a)).toHaveLength(9);
    const { conversations, messageStore } = a.app;
    void (how === "deleted" ? conversations.deleteConversation(chat) : conversations.clearChat(chat));
    // Waiting for one answer of the store lets the deletion get under way, while its end is not
    // awaited before the kill.
    await messageStore.firstTs(chat.contact.id);
    await a.kill();
    await a.start();
    await a.clock.settle();
    // Files are gone either way. The reminder goes only with a deleted chat: after a clearing, one
    // is still expected.
    expect([await filesAt(a), a.app.pings.pings.length]).toEqual([[], how === "deleted" ? 0 : 1]);
    // What the store had noted as gone must be worked off after the start, and the notes
    // themselves removed.
    expect([await a.app.messageStore.loadGoneFiles(), await a.app.messageStore.loadGoneChats()]).toEqual([
      [],
      [],
    ]);
  },
);
