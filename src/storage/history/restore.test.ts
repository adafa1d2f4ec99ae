/*
 * Puts chats and backups into a store and reads them back, to hold three rules: an account has one
 * chat, a message whose id is taken gets another one, and a repeated import or migration adds
 * nothing. Several tests give different messages the same id on purpose, so that the renaming with
 * the old chat's id and a "~" shows in the result.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { chat, heard, history, person } from "#test/history.ts";

const textsOf = (messages: { id: string; text: string }[]) =>
  messages.map(({ id, text }) => `${id}: ${text}`);

test("a chat with an account stays one chat, and keeps what it isn't told", async () => {
  const { store } = await history();
  const ann = person("c1", "ann");
  expect(store.upsertContactId(ann, { unread: 3, sortTs: 50 })).toBe("c1");
  // The account decides, not the id: c2 comes with the account of c1, so c1 is returned and no
  // second row begins. The unread count of 0 doesn't replace the 3 either.
  expect(store.upsertContactId({ ...person("c2", "ann"), handle: "new" }, { unread: 0 })).toBe("c1");
  expect(store.upsertContact({ ...ann, nickname: "Ann", handle: "newer" })).toBe(true);
  expect(store.loadConversations(false)).toMatchObject([
    { contact: { id: "c1", nickname: "Ann", handle: "newer" }, unread: 3, sortTs: 50 },
  ]);
  expect([store.accountIdOfContact("c1"), store.accountIdOfContact("c2")]).toEqual(["ann", undefined]);
});

test("one chat folds into another without losing or doubling a message", async () => {
  const { store, reports } = await history();
  const note = (text: string, ts: number) => newMessage("m1", true, text, ts);
  store.seedAll([
    { ...chat(person("c1"), "both"), messages: [heard("both", 1000), note("first", 2000)] },
    { ...chat(person("c2"), "both"), messages: [heard("both", 1000), note("second", 3000)] },
  ]);
  store.keepFrank("c2", "ann", "w-only", {}, 1);
  store.insertMessage("c2", heard("only", 4000));
  // Of the three messages in c2, "both" is dropped because c1 already has its wire id, so two are
  // moved. The note m1 finds its id taken in c1 and becomes c2~m1.
  expect(store.mergeContactRows("c2", "c1")).toBe(2);
  expect(textsOf(store.loadAllMessages("c1"))).toEqual([
    "both: both",
    "m1: first",
    "c2~m1: second",
    "only: only",
  ]);
  expect(store.franksByWire("c1", "ann").size).toBe(1);
  expect(store.loadConversations(false)).toMatchObject([{ contact: { id: "c1" }, sortTs: 4000 }]);
  expect([store.mergeContactRows("c1", "c1"), reports]).toEqual([0, []]);
});

test("notes to oneself become a notebook, again and again", async () => {
  const { store, reports } = await history();
  const saved = (text: string) => [newMessage("m1", true, text, 1000)];
  // The third round moves the same note again. As m1 is still taken, it becomes saved-self~m1 once
  // more and replaces the row of the second round instead of adding one.
  for (const text of ["first", "second", "second"]) {
    store.seedAll([{ ...chat(person("saved-self", "")), messages: saved(text) }]);
    store.migrateLegacySavedToFocus();
  }
  expect(store.loadConversations(false).map(({ contact }) => contact.nickname)).toEqual(["Saved"]);
  expect(textsOf(store.loadAllMessages("f:legacy-saved"))).toEqual(["m1: first", "saved-self~m1: second"]);
  expect(reports).toEqual([]);
});

test("a backup adds what is missing, once, under whatever id is free", async () => {
  const { store } = await history();
  const mine = (text: string, ts: number) => newMessage("m1000", true, text, ts, { wireId: `w-${text}` });
  store.seedAll([{ ...chat(person("c1", "ann")), messages: [mine("new", 9000)] }]);
  const backup = new Map([
    ["old", [heard("one", 500), mine("before", 1000)]],
    ["c9", [heard("two", 700)]],
  ]);
  // In the second pass the wire id w-before finds the row old~m1000, so the message isn't added
  // again under a longer id.
  for (let times = 0; times < 2; times++) {
    store.restoreBackup([person("old", "ann"), person("c9")], backup);
    store.setUnread("c9", 2);
  }
  expect(textsOf(store.loadAllMessages("c1"))).toEqual(["one: one", "old~m1000: before", "m1000: new"]);
  expect(store.loadConversations(false)).toMatchObject([
    { contact: { id: "c1" }, sortTs: 9000 },
    { contact: { id: "c9" }, sortTs: 700, unread: 2 },
  ]);
});

test("notes to oneself from earlier backups come into their notebook once, and take the place of none", async () => {
  const { store } = await history();
  const notes = (text: string, ts: number) => new Map([["saved-self", [newMessage("m1", true, text, ts)]]]);
  const old = notes("milk", 3000);
  const older = notes("keys", 2000);
  const oldest = notes("bread", 1000);
  // No wire id is given to these notes, so findMissing compares times along the chain of ids. Milk
  // has m1, keys get saved-self~m1 and bread saved-self~saved-self~m1; each later pass stops at
  // the row with its own time.
  for (const backup of [old, old, older, oldest, older, oldest]) {
    store.restoreBackup([{ ...person("saved-self", ""), nickname: "Ann" }], backup);
    // As each start does.
    store.migrateLegacySavedToFocus();
  }
  expect(store.loadConversations(false).map(({ contact }) => contact.nickname)).toEqual(["Saved"]);
  expect(store.loadAllMessages("f:legacy-saved").map(({ text }) => text)).toEqual(["bread", "keys", "milk"]);
});
