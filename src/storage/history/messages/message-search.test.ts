/*
 * Fills a history store with chats and checks what its reading methods find: pages and whole
 * chats, searches by text, lists by label, media and link, and the numbers in ids. The expected
 * lists mostly fix the order too, not just the members. The times given to messages therefore
 * matter as much as their texts, and changing one can move a message in several expectations.
 */
import { expect, test } from "vitest";
import { newConversation, type Place } from "#records/conversation.ts";
import { newMessage } from "#records/message.ts";
import { chat, heard, history, person } from "#test/history.ts";
import { wholeChat } from "../whole-chat.ts";

test("paging back from a place shows every message once, whatever came late", async () => {
  const { store } = await history();
  // Up to three messages share a time, `n0` to `n2` the time 1000, so a time alone doesn't say
  // where a page ended and the id has to decide.
  const times = Array.from({ length: 200 }, (_, index) => 1000 + Math.floor(index / 3));
  const messages = times.map((sentAt, index) => heard(`n${index}`, 5000 + index, { sentAt }));
  // The late one was sent before the others but came after them, so it stands first by `sentAt`
  // and last by `ts`.
  store.seedAll([{ ...chat(person("c1")), messages: [...messages, heard("late", 9000, { sentAt: 3 })] }]);

  for (const received of [false, true]) {
    const window = store.loadWindow("c1", received);
    expect(window).toMatchObject({ complete: false, messages: { length: 80 } });
    const seen = window.messages;
    for (;;) {
      const [first] = seen;
      // The place has to be given in the time that the paging goes by, or the next page would
      // begin somewhere else.
      const at = received ? first?.ts : first?.sentAt;
      const { messages: page } = store.loadOlderMessages(
        "c1",
        { at: at ?? 0, id: first?.id ?? "" },
        received,
      );
      // An empty page is the end. If the place didn't move back with each page, this loop wouldn't
      // finish.
      if (page.length === 0) break;
      seen.unshift(...page);
    }
    // The set shows that none of the 201 is missing, the length that none came twice.
    expect(new Set(seen.map(({ id }) => id)).size).toBe(201);
    expect(seen).toHaveLength(201);
    expect(seen.at(received ? -1 : 0)?.id).toBe("late");
  }
});

test("a chat says whether there is more than what it begins with", async () => {
  const { store } = await history();
  // The texts run from "100" to "180" and serve as ids too. Chat `a` gets 80 of them, just what a
  // window holds, and `b` gets one more.
  const texts = Array.from({ length: 81 }, (_, index) => `${100 + index}`);
  store.seedAll([chat(person("a"), ...texts.slice(1)), chat(person("b"), ...texts), chat(person("empty"))]);
  const windows = ["a", "b", "empty"].map((id) => store.loadWindow(id, false));
  expect(windows.map(({ complete, messages }) => [complete, messages.length])).toEqual([
    [true, 80],
    [false, 80],
    [true, 0],
  ]);
  // "100" is the one left out, since a window holds the newest.
  expect(windows[1]?.messages[0]?.id).toBe("101");
  const [first, ...others] = store.loadConversations(false);
  // Here each chat comes with its last message alone, and `b` leads because its last one is the
  // latest. A chat without messages is complete, as there is nothing left to load.
  expect(first).toMatchObject({ contact: { id: "b" }, messages: [{ id: "180" }], historyComplete: false });
  expect(others.at(-1)).toMatchObject({ contact: { id: "empty" }, messages: [], historyComplete: true });
});

test("a long chat is read to its end", async () => {
  const { store } = await history();
  const texts = Array.from({ length: 5001 }, (_, index) => `${index}`);
  store.seedAll([chat(person("c1"), ...texts)]);
  // `wholeChat` awaits its answers, so the store's direct methods are wrapped as asynchronous
  // ones.
  const remote = {
    loadAllMessages: async (id: string, after?: Place) => store.loadAllMessages(id, after),
    loadReadable: async (rows: readonly number[]) => store.loadReadable(rows),
    rowsOfChat: async (id: string, from: number) => store.rowsOfChat(id, from),
  };
  // The conversation starts without messages, so each of the 5001 has to come through `remote`, in
  // order and once.
  const messages = await wholeChat(remote, newConversation(person("c1"), 0, []), 0);
  expect(messages.map(({ text }) => text)).toEqual(texts);
});

test("a search finds what was typed, and nothing that is gone", async () => {
  const { store } = await history();
  store.seedAll([
    {
      ...chat(person("c1"), "50% off", "500 off", "a_b", "axb", "C:\\dir", "Élan vital"),
      messages: [
        ...chat(person("c1"), "50% off", "500 off", "a_b", "axb", "C:\\dir").messages,
        heard("deleted off", 1, { deleted: true }),
        heard("once off", 1, { viewOnce: true }),
        heard("file", 1, { mediaName: "Off.pdf" }),
      ],
    },
    chat(person("c2"), "elsewhere off"),
  ]);
  // `%`, `_` and the backslash stand for themselves: "0%" doesn't find "500 off", nor "a_b" the
  // text "axb". Spaces around a query are dropped, and one of spaces alone finds nothing. " OFF "
  // also finds "file" by its media name, but neither the deleted nor the view-once message.
  const cases = {
    "0%": ["50% off"],
    a_b: ["a_b"],
    "\\D": ["C:\\dir"],
    " OFF ": ["500 off", "50% off", "file"],
    "  ": [],
  };
  for (const [query, texts] of Object.entries(cases)) {
    expect(store.searchMessages("c1", query).found.map(([, { text }]) => text)).toEqual(texts);
  }
  // Results of several chats are mixed by time, newest first: 2000, twice 1000, then 1.
  expect(store.searchAllMessages("off").found.map(([id, { text }]) => [id, text])).toEqual([
    ["c1", "500 off"],
    ["c2", "elsewhere off"],
    ["c1", "50% off"],
    ["c1", "file"],
  ]);
});

test("a search ignores case in every script, and takes no sign of a pattern for one", async () => {
  const { store } = await history();
  // Some of these are near misses that must stay out: "Erger" for "ärger", and "Яa" for "я[a]",
  // which would match it if the brackets were read as a set of characters.
  const texts = [
    "Привет!",
    "Ärger",
    "Erger",
    "ΟΔΟΣ",
    "İstanbul",
    "Straße",
    "𐐀𐐁",
    "Я[a]*?",
    "Яa",
    "東京",
    "Übersicht",
  ];
  const file = heard("file", 1, { mediaName: "Отчёт.pdf" });
  store.seedAll([{ ...chat(person("c1")), messages: [file, ...chat(person("c1"), ...texts).messages] }]);
  // Some letters don't simply pair up: a sigma ends a word in another form, "İ" becomes two code
  // points in lower case, and "𐐀" takes two units of a string. "京" is found inside a word, without
  // a space before it.
  const cases = {
    привет: "Привет!",
    РИВЕТ: "Привет!",
    ärger: "Ärger",
    οδος: "ΟΔΟΣ",
    istanbul: "İstanbul",
    STRAẞE: "Straße",
    𐐨𐐩: "𐐀𐐁",
    "я[a]": "Я[a]*?",
    "*": "Я[a]*?",
    "]*?": "Я[a]*?",
    京: "東京",
    "ОТЧЁТ.PDF": "file",
    // As some systems write it in names.
    ["Übersicht".normalize("NFD")]: "Übersicht",
  };
  for (const [query, text] of Object.entries(cases)) {
    // The query is passed as the message of the check, to tell which case failed.
    expect(
      store.searchMessages("c1", query).found.map(([, message]) => message.text),
      query,
    ).toEqual([text]);
    // The search over all chats has to agree with that in one chat.
    expect(store.searchAllMessages(query).found, query).toHaveLength(1);
  }
});

test("labels, media, links and references are found by what they are", async () => {
  const { store } = await history();
  // Shared by three messages, of which the view-once one must not turn up in any list of media.
  const file = { mediaPath: "p", mediaKind: "image" } as const;
  store.seedAll([
    {
      ...chat(person("c1")),
      messages: [
        heard("one", 1, { labels: ['"work"', "home"] }),
        heard("two", 2, { labels: ["homework"] }),
        heard("https://a.example", 3),
        heard("see www.a.example", 4, { system: true }),
        heard("picture", 5, file),
        heard("borrowed", 6, { ...file, refWire: "w-picture" }),
        heard("voice", 7, { mediaPath: "v", mediaKind: "voice" }),
        heard("seen once", 8, { ...file, viewOnce: true }),
      ],
    },
  ]);
  const ids = (found: [string, { id: string }][]) => found.map(([, { id }]) => id);
  // A label counts only as a whole, so "homework" isn't found by "home". The quotes in the other
  // label would have to be escaped in JSON, and still match.
  expect(ids(store.messagesWithLabel("home", "c1"))).toEqual(["one"]);
  expect(ids(store.messagesWithLabel('"work"', "c1"))).toEqual(["one"]);
  expect(store.labelVocabulary()).toEqual(new Set(['"work"', "home", "homework"]));
  expect(store.loadAllLinkMessages().items.map(({ id }) => id)).toEqual(["https://a.example"]);
  // Newest first, over all chats. The borrowed one is a reference because it has a `refWire`.
  expect(store.loadAllMediaMessages().items).toMatchObject([
    { id: "voice" },
    { id: "borrowed", isReference: true },
    { id: "picture", isReference: false },
  ]);
  // For one chat the order is reversed, oldest first, and the voice message is left out.
  expect(store.loadMediaFor("c1").map(({ id }) => id)).toEqual(["picture", "borrowed"]);
  expect(store.messageRef("c1", "w-one")).toMatchObject({ id: "one" });
  // A message is named by its wire id, or by its own id after "local:". The bare id finds nothing.
  expect(store.messageRef("c1", "local:one")?.id).toBe("one");
  expect(store.messageRef("c1", "one")).toBeUndefined();
  expect([store.firstTs("c1"), store.firstTs("c2")]).toEqual([1, undefined]);
});

test("new ids begin above every stored one", async () => {
  const { store } = await history();
  // Compared as text, "m999" would beat "m1005". The one with a prefix before the `m` and the one
  // with twenty digits must not count.
  const ids = ["m999", "m1005", "sys1010", "in5000", "c7~m2000", "m99999999999999999999"];
  const messages = ids.map((id, index) => newMessage(id, true, id, index));
  store.seedAll([{ ...chat(person("c1011")), messages }, chat(person("cab12"))]);
  expect(store.largestNumber(["m"])).toBe(1005);
  // The 1011 comes from the id of a chat, which counts as well, while "cab12" has letters before
  // its digits and doesn't.
  expect(store.largestNumber(["m", "sys", "call", "c"])).toBe(1011);
  // Where no id has the prefix, the answer is 0.
  expect([store.largestNumber(["in"]), store.largestNumber(["call"])]).toEqual([5000, 0]);
});
