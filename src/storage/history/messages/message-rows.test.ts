/*
 * Seeds a history store with chats, changes them through its methods and reads them back, to pin
 * how a message becomes a row and a message again, and what a single change leaves alone. Each
 * test begins with a store of its own. Only the one about odd values writes SQL itself, because it
 * needs values that a typed message can't hold.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import { newMessage } from "#records/message.ts";
import { chat, heard, history, historyKey, person } from "#test/history.ts";

test("a message comes back with all that it holds", async () => {
  const { store } = await history();
  // Several of these values are easily lost on the way: `albumIdx` and `deliveredAt` are 0, which
  // must not pass for absent, `sentAt` differs from the 5000 of the message, and a member called
  // `__proto__` would vanish if reactions were assigned to a plain object.
  const full = newMessage("m1", true, "hi", 5000, {
    viewOnce: true,
    viewed: true,
    status: "delivered",
    wireId: "w1",
    senderId: "acc",
    readReceiptSent: true,
    replyToText: "before",
    replyToWire: "w0",
    forwardHops: 3,
    deleted: true,
    edited: true,
    reaction: "👍",
    mediaKind: "video",
    blobId: "b",
    contentType: "video/mp4",
    mediaName: "a.mp4",
    mediaSize: 9,
    mediaPath: "media/a.enc",
    mediaKey: "k",
    mediaGone: true,
    expiresAt: 9000,
    system: true,
    readBy: new Set(["a", "b"]),
    deliveredBy: new Set(["c"]),
    reactionsBy: new Map([["__proto__", "❤"]]),
    perms: 5,
    labels: ["work"],
    linkPreview: { url: "https://a.example/", host: "a.example", title: "A", description: "" },
    echoTag: "e",
    parentWire: "p",
    filedFromLabel: "fl",
    filedFromAccount: "fa",
    filedFromChat: "fc",
    refWire: "r",
    sentAt: 4000,
    albumId: "al",
    albumIdx: 0,
    albumN: 2,
    deliveredAt: 0,
    readAt: 6000,
    seenAt: 7000,
  });
  const plain = newMessage("m2", false, "", 6000);
  store.seedAll([{ ...chat(person("c1")), messages: [full, plain] }]);
  // The plain one was given no `sentAt`, so its column was filled with `ts`, and 6000 comes back.
  expect(store.loadAllMessages("c1")).toEqual([full, { ...plain, sentAt: 6000 }]);
});

test("odd values from elsewhere don't hide a message", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one", "two")]);
  store.close();
  const db = databases.open("velmura_messages.db", historyKey);
  // Numbers beyond the known kinds end at "read" and "callLog", a text that is no list gives an
  // empty set, and without `sent_ts` the time falls back to `ts`, here 1000.
  db.run(
    "UPDATE messages SET status = 7, media_kind = 40, read_by = 'no list', sent_ts = NULL WHERE id = 'one'",
  );
  // A negative status ends at "sending". `mine` holds only for the number 1, so 'x' counts as
  // false, and JSON of the wrong shape leaves the card or the reactions out.
  db.run("UPDATE messages SET status = -1, preview = '{', reactions_by = '[]', mine = 'x' WHERE id = 'two'");
  db.close();
  store.open(historyKey, 1);
  expect(store.loadAllMessages("c1")).toMatchObject([
    { text: "one", status: "read", mediaKind: "callLog", readBy: new Set(), sentAt: 1000 },
    { text: "two", status: "sending", mine: false, linkPreview: undefined, reactionsBy: new Map() },
  ]);
});

test("a message moves its chat up, never down, and replaces one of the same id", async () => {
  const { store } = await history();
  store.seedAll([chat(person("c1"), "one", "two"), chat(person("c2"), "other")]);
  store.insertMessage("c2", heard("late", 1500), { unread: 4 });
  // The same id with an earlier time: the text is replaced, but the chat keeps the 1500 it rose
  // to. No `unread` is given, so the 4 stays as well.
  store.insertMessage("c2", heard("late", 500, { text: "again" }));
  expect(store.loadConversations(true)).toMatchObject([
    { contact: { id: "c1" }, sortTs: 2000 },
    { contact: { id: "c2" }, sortTs: 1500, unread: 4 },
  ]);
  expect(store.loadAllMessages("c2").map(({ text }) => text)).toEqual(["again", "other"]);
});

test("receipts only raise a status, and only those of somebody in the chat", async () => {
  const { store } = await history();
  // They share one wire id, so only the account, the direction and the present status can decide
  // which of them a receipt changes.
  const mine = (id: string, status: "sent" | "read") =>
    newMessage(id, true, id, 1000, { wireId: "w", status });
  store.seedAll([
    { ...chat(person("c1", "ann")), messages: [mine("m1", "sent")] },
    { ...chat(person("g:1", undefined)), messages: [mine("m2", "sent")] },
    { ...chat(person("c3", "cat")), messages: [mine("m3", "read"), heard("theirs", 1000, { wireId: "w" })] },
  ]);
  // Puts ann and bob among the members of `g:1`, by which a receipt from either reaches that chat.
  store.upsertGroup(newGroup("1", "Two", ["ann", "bob"], [], 1, "ann"));
  const state = () =>
    ["c1", "g:1"].map((id) => {
      const [message] = store.loadAllMessages(id);
      return [message?.status, message?.deliveredAt, message?.readAt];
    });

  store.upgradeStatusByWire("w", "delivered", 5, "stranger");
  expect(state()).toEqual([...Array(2)].map(() => ["sent", undefined, undefined]));
  // Bob is only in the group, so `c1` stays at "sent". Ann's receipt then reaches both chats, and
  // the last one comes too late to change anything.
  store.upgradeStatusByWire("w", "delivered", 10, "bob");
  store.upgradeStatusByWire("w", "read", 20, "ann");
  store.upgradeStatusByWire("w", "delivered", 30);
  // In `c1` "read" came first and filled both times with 20. The group had its delivery noted at
  // 10, and a time once set is kept.
  expect(state()).toEqual([
    ["read", 20, 20],
    ["read", 10, 20],
  ]);
  // It was "read" from the start, so no receipt raised it and no time was noted.
  expect(store.loadAllMessages("c3")[0]).toMatchObject({ status: "read", readAt: undefined });
});

test("what is changed alone leaves the rest of a message", async () => {
  const { store } = await history();
  store.seedAll([chat(person("c1"), "one", "two", "three")]);
  store.setReceiptTimes("c1", ["one", "two"], { seen: 7 });
  // With no time given there is no column to set, and the 7 from before has to stay.
  store.setReceiptTimes("c1", "one", {});
  store.markReadReceiptSent("c1", ["two"]);
  store.updateMediaPath("c1", "one", { path: "p" });
  store.updateMediaPath("c1", "one", { blobId: "b" });
  store.setReaction("c1", "one", "👍");
  store.setReaction("c1", "two", "👍");
  store.setReaction("c1", "two", undefined);
  store.addMessagePerms("c1", "w-one", "acc-c1", 2);
  const many = Array.from({ length: 900 }, (_, index) => `w${index}`);
  // Of these 901 wire ids only `w-one` belongs to a message, so one is counted. Its 2 from above
  // is kept beside the new bit, which makes 3.
  expect(store.migrateNoSaveWires([...many, "w-one"])).toBe(1);
  expect(store.loadAllMessages("c1")).toMatchObject([
    { text: "one", seenAt: 7, mediaPath: "p", blobId: "b", reaction: "👍", perms: 3, readReceiptSent: false },
    { text: "two", seenAt: 7, reaction: undefined, readReceiptSent: true },
    { text: "three", seenAt: undefined },
  ]);
});
