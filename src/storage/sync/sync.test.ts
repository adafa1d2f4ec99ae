/*
 * Checks which messages travel between two devices of one user, first through `syncWanted` alone,
 * then through whole syncs between two database files. In a whole sync the target's manifest comes
 * first, the delta is written from the source against it, and the restore adds the result to the
 * target. The tests judge by how many messages were added and by what the stores then load.
 */
import { randomBytes } from "node:crypto";
import { open } from "node:fs/promises";
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { databasesIn } from "#platform/node/database.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { archiveMachineIn } from "#platform/node/threads/archive-machine.ts";
import type { Message } from "#records/message.ts";
import { emptyFolder } from "#test/folder.ts";
import { chat, heard, history, historyKey, person } from "#test/history.ts";
import { ArchiveRestore } from "../archive/restore-archive.ts";
import { writeDelta } from "./delta.ts";
import { manifestOf, syncWanted } from "./manifest.ts";

const lacks = { holds: false, hasDeleted: false, clearedAt: undefined };
/**
 * Unchanged, this message travels to the receiver above, so a row that expects false owes it to
 * the one field it changes.
 */
const sent = { wireId: "w", viewOnce: false, expiresAt: 0, sentAt: 5 };

test.each([
  ["a new message", {}, {}, true],
  ["one without a name", { wireId: "" }, {}, false],
  ["one that may be seen once", { viewOnce: true }, {}, false],
  ["one that is there", {}, { holds: true }, false],
  ["one that was deleted there", {}, { hasDeleted: true }, false],
  ["one whose time is over", { expiresAt: 10 }, {}, false],
  ["one whose time isn't over yet", { expiresAt: 11 }, {}, true],
  ["one from when the chat was cleared", {}, { clearedAt: 5 }, false],
  ["one from after that", {}, { clearedAt: 4 }, true],
  ["one of an unknown time", { sentAt: undefined }, { clearedAt: 9 }, true],
])("%s travels: %o, %o", (_, message, receiver, wanted) => {
  // Now is 10. An `expiresAt` of 10 is already over while 11 still goes, and a message sent at 5
  // stays behind when the chat was cleared at 5, but not when it was cleared at 4.
  expect(syncWanted({ ...sent, ...message }, { ...lacks, ...receiver }, 10)).toBe(wanted);
});

const official = "acc-official";
const key = toBase64(new Uint8Array(32));

/** Two histories, and what a sync takes from the first to the second. */
async function twoHistories() {
  const folder = await emptyFolder();
  const machine = archiveMachineIn(new NodeFiles(folder));
  const databases = databasesIn(folder);
  const from = await history({ databases, slot: "a" });
  const to = await history({ databases, slot: "b" });
  const fileOf = (slot: string) => databases.open(`velmura_messages-${slot}.db`, historyKey);
  const path = `${folder}/delta`;
  const root = folder;
  async function sync(requests: string[] = [], [source, target]: [string, string] = ["a", "b"]) {
    const a = fileOf(source);
    const b = fileOf(target);
    const place = { slot: "", key: historyKey };
    const manifest = manifestOf(machine, b, { device: "B", official, recordings: [], root });
    const written = await writeDelta(machine, a, {
      history: place,
      manifest: async (piece) => [manifest][piece],
      official,
      path,
      requests,
      root,
      now: 10_000,
      recordings: {},
      withdrawn: {},
      keys: { shared: key, words: undefined },
    });
    const taking = { history: place, paths: [path], keys: [key], root, now: 10_000, delta: { official } };
    const { added } = written.nothing ? { added: 0 } : await new ArchiveRestore(machine, b, taking).restore();
    a.close();
    b.close();
    return added;
  }
  return { folder, from: from.store, to: to.store, sync };
}

test("what a stranger had deleted hides nobody else's message, and ids that are taken keep nothing out", async () => {
  const { from, sync, to } = await twoHistories();
  const ann = person("cann");
  const eve = person("ceve");
  const put = (store: typeof from, chat: string, message: Message) => store.insertMessage(chat, message);
  for (const store of [from, to]) for (const one of [ann, eve]) store.upsertContact(one);
  // Eve has used the name of Ann's message, and hers was deleted.
  put(to, eve.id, heard("bait", 1000, { wireId: "w-one" }));
  // The mark this leaves has to count for Eve alone: her w-one stays out, while Ann's message with
  // the same wire id still comes.
  to.deleteMessage(eve.id, "bait", 2000);
  put(from, eve.id, heard("bait", 1000, { wireId: "w-one" }));
  put(from, ann.id, heard("one", 1000, { wireId: "w-one" }));
  // Both devices number their messages in the same way.
  put(from, ann.id, heard("m5", 2000, { wireId: "w-five", text: "theirs" }));
  // The local id m5 stands for a different message on each device. Their wire ids tell them apart,
  // so the arriving one must neither be dropped nor replace this one.
  put(to, ann.id, heard("m5", 3000, { wireId: "w-5", text: "ours" }));
  expect(await sync([eve.accountId ?? ""])).toBe(2);
  const texts = (chat: string) => to.loadAllMessages(chat).map(({ text }) => text);
  expect([texts(ann.id), texts(eve.id)]).toEqual([["one", "theirs", "ours"], []]);
  expect(await sync()).toBe(0);
});

test("chats begin with their first message, and groups only where the user is in them", async () => {
  const { from, sync, to } = await twoHistories();
  const chats = [
    person("cann"),
    person("cben"),
    person("g:1", ""),
    person("f:1", ""),
    person("coff", official),
  ];
  for (const one of chats) {
    from.upsertContact(one);
    if (one.id !== "cben") from.insertMessage(one.id, heard("hello", 1000));
  }
  // Four of the five chats hold a message, yet one arrives. The official account's chat, for one,
  // gets no key from `sharedKeyOf`, and cben has nothing to bring it over.
  expect(await sync()).toBe(1);
  expect(to.loadConversations(false).map(({ contact }) => contact.id)).toEqual(["cann"]);
});

test("what a device can't read any more comes back from the other one, and keeps nothing else from travelling", async () => {
  const { folder, from, sync, to } = await twoHistories();
  const text = "x".repeat(3000);
  const messages = Array.from({ length: 300 }, (_, n) => heard(`m${n}`, n + 1, { text }));
  const whole = [{ ...chat(person("cann")), messages }];
  to.seedAll(whole);
  to.close();
  const file = await open(`${folder}/velmura_messages-b.db`, "r+");
  // Spoils one block near the middle, starting at a multiple of 4096: in a file of 1,000,000
  // bytes, 122 * 4096 = 499,712. The long texts keep the number of messages it hits small.
  await file.write(randomBytes(4096), 0, 4096, 4096 * Math.floor((await file.stat()).size / 8192));
  await file.close();
  // Goes backwards into the still empty history to count what b can read, so it has to run before
  // that one is seeded.
  const readable = await sync([], ["b", "a"]);
  expect(readable).toBeGreaterThan(290);
  from.seedAll(whole);
  // The manifest of b leaves out what it can't read, so exactly that is sent: with 297 readable
  // messages, 3 come back.
  expect(await sync()).toBe(300 - readable);
  expect(await sync()).toBe(0);
});
