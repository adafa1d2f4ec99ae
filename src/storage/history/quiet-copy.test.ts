/*
 * Exercises the second history, into which chosen chats are copied while the real one is in use.
 * Most tests begin it with a key, choose chats, change the real history, and then open the quiet
 * one in its place to see what arrived. Once it is open, the same store calls work on the quiet
 * history, so the order of the steps decides which file a line tests.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import { chat, heard, history, historyKey, person } from "#test/history.ts";

const quietKey = "f".repeat(64);

test("the quiet history shows the chosen chats, and nothing that was deleted from them", async () => {
  const { store, databases, reports } = await history();
  store.seedAll([
    { ...chat(person("c1"), "before"), unread: 7 },
    chat(person("c2"), "secret"),
    chat(person("g:1", ""), "before"),
    chat(person("g:4", ""), "before"),
  ]);
  for (const id of ["1", "4"]) store.upsertGroup(newGroup(id, "Two", ["ann"], [], 1, "ann"));
  expect(store.ensureStoreB("too short", 1)).toBe(false);
  // The second call finds a file that opens with the key, so it begins nothing and gives false.
  expect([store.ensureStoreB(quietKey, 1), store.ensureStoreB(quietKey, 1)]).toEqual([true, false]);
  store.enableMirror(quietKey, new Set(["c1", "g:1", "g:4"]));
  for (const text of ["stays", "deleted", "burnt", "withdrawn"]) store.insertMessage("c1", heard(text, 9000));
  store.insertMessage("c1", heard("expired", 9000, { expiresAt: 5 }));
  // It outlives the purge at 10 but not the opening at 20, so it tests that opening the quiet
  // history purges as well.
  store.insertMessage("c1", heard("expires meanwhile", 9000, { expiresAt: 20 }));
  store.insertMessage("c1", heard("alert", 9000), { toDecoy: false });
  store.insertMessage("c2", heard("secret too", 9000));
  store.insertMessage("g:1", heard("in the group", 8000));
  store.insertMessage("g:4", heard("no longer chosen", 9000));
  store.eraseDeleted();
  // `g:4` is no longer among the chosen, so its chat and group have to leave the quiet history.
  store.enableMirror(quietKey, new Set(["c1", "g:1"]));
  store.eraseDeleted();
  expect(databases.size("velmura_messages_b.db-wal")).toBe(0);
  store.deleteMessage("c1", "deleted", 1);
  store.burnMessage("c1", "burnt");
  store.markDeleted("c1", "withdrawn");
  store.purgeExpiredMessages(10);
  store.saveSession("ann|1", "real");
  // This chat isn't in the quiet history, so not even a tombstone with its id may be written
  // there. The empty `cleared` below checks that.
  store.deleteContact("g:never chosen", 1);

  expect(store.openStoreB(quietKey, 20)).toMatchObject({ open: true, existed: true });
  store.saveSession("ann|1", "quiet");
  expect(store.loadSession("ann|1")).toBeUndefined();
  // The 7 unread of `c1` aren't inherited, and `c2` was never chosen.
  expect(store.loadConversations(false)).toMatchObject([
    { contact: { id: "c1", accountId: "acc-c1" }, unread: 0 },
    { contact: { id: "g:1" }, group: { members: ["ann"] } },
  ]);
  expect(store.syncTombstones().cleared.size).toBe(0);
  expect([...store.loadGroups().keys()]).toEqual(["1"]);
  // `before` is missing because choosing a chat copies its contact and group rows, but no earlier
  // messages. The filter skips rows that are left without text.
  const texts = store.loadAllMessages("c1").map(({ text }) => text);
  expect(texts.filter(Boolean)).toEqual(["stays"]);
  // Mirroring goes one way: what is written in the quiet session must not turn up in the real
  // history, which is opened again below.
  store.enableMirror(quietKey, new Set(["c1"]));
  store.insertMessage("c1", heard("written in the quiet session", 9000));

  store.close();
  store.open(historyKey, 1);
  expect(store.loadSession("ann|1")).toBe("real");
  expect(store.loadAllMessages("c1").map(({ text }) => text)).not.toContain("written in the quiet session");
  expect(reports).toEqual([]);
});

test("the quiet history begins anew when its key was lost with an account", async () => {
  const { store, databases } = await history();
  store.ensureStoreB(quietKey, 1);
  // The file can't be read with this other key, so it is set aside under a name that ends in the
  // time of this call, 2, and a new one is begun.
  expect(store.ensureStoreB("e".repeat(64), 2)).toBe(true);
  expect(databases.size("velmura_messages_b.db.aside.2")).toBeGreaterThan(0);
  expect(store.openStoreB("e".repeat(64), 3)).toMatchObject({ open: true, reset: false });
});

test("a quiet history that fails doesn't hold up the real one", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  store.ensureStoreB(quietKey, 1);
  // Choosing chats never sets a file aside, unlike `ensureStoreB`. With a wrong key nothing is
  // copied, the file stays where it is, and the real history goes on.
  store.enableMirror("the wrong key", new Set(["c1"]));
  store.insertMessage("c1", heard("two", 9000));
  store.deleteMessage("c1", "one", 1);
  expect(store.loadAllMessages("c1")).toHaveLength(1);
  expect(databases.size("velmura_messages_b.db")).toBeGreaterThan(0);
});

test("an own message doesn't stay 'sending' in the quiet history, and nothing that is written there waits to leave", async () => {
  const { store } = await history();
  store.seedAll([chat(person("c1"))]);
  store.ensureStoreB(quietKey, 1);
  store.enableMirror(quietKey, new Set(["c1"]));
  const write = (id: string) => {
    const item = { id, kind: "message", chat: "c1", to: "acc-c1", content: {}, outlivesChat: false } as const;
    store.insertMessage("c1", heard(id, 9000, { mine: true, status: "sending" }), { outbox: [item] });
  };
  for (const id of ["1", "2"]) write(id);
  // Both leave the outbox as sent, and the copies have to follow by wire id, or they would show
  // `sending` for good. Only `2` is then read.
  store.changeOutbox({ added: [], removed: ["1", "2"], sent: ["w-1", "w-2"] }, 2);
  store.upgradeStatusByWire("w-2", "read", 3, "acc-c1");
  store.openStoreB(quietKey, 4);
  expect(store.loadAllMessages("c1").map(({ status }) => status)).toEqual(["sent", "read"]);
  // Written in the quiet session, this one comes with an outbox item too, but the item must not be
  // kept.
  write("3");
  expect(store.loadOutbox()).toEqual([]);
});
