/*
 * Opens history files in the states in which a start may find them: older, newer, damaged, locked,
 * under another key, or being begun by somebody else at the same moment. Many tests close the
 * store, open the same file directly, take it back to an earlier shape and delete a step's name
 * from schema_steps, so that the next store.open has that step to do again. What opening repairs
 * is read from the reports, and what it keeps from the store. The last tests turn to the closed
 * store and to emptying the write-ahead log beside the file.
 */
import { copyFile, open, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Databases } from "#platform/database.ts";
import { databasesIn } from "#platform/node/database.ts";
import { isOver } from "#platform/over.ts";
import { newMessage } from "#records/message.ts";
import { emptyFolder } from "#test/folder.ts";
import { chat, heard, history, historyKey, person } from "#test/history.ts";
import { MessageStore } from "../../message-store.ts";
import { bringUp } from "./schema.ts";

/**
 * The name under which a store without a slot keeps its first history. The tests open, copy and
 * damage the file by it, so it has to match what the store uses.
 */
const file = "velmura_messages.db";

test("a history that another program wrote years ago opens with all that is in it", async () => {
  const databases = databasesIn(await emptyFolder());
  // The copy has to be in the folder before history() opens the store, or a new, empty history
  // would begin there.
  await copyFile("test/other-device/history-v12.db", join(databases.folder, file));
  const { store, reports } = await history({ databases, key: "it's old" });
  // The moved message is the one that appears below as c2~m1: its chat had the same account as c1,
  // and m1 was taken there.
  expect(reports).toEqual(["heal_schema: folded a duplicate contact row (1 messages moved)"]);
  expect(store.loadSession("acc|dev")).toBe("{}");
  // What happened before its time was kept happened at an unknown one.
  expect(store.loadAllMessages("c1")).toMatchObject([
    { id: "m1", status: "delivered", sentAt: 1000, deliveredAt: 0, readAt: undefined },
    { id: "in1", sentAt: 2000, seenAt: 0 },
    { id: "c2~m1", text: "three", deliveredAt: 0, readAt: 0 },
  ]);
  // Every table and column is there, or these would fail.
  store.insertMessage("c1", heard("new", 9000, { deliveredBy: new Set(["a"]) }));
  store.keepOrigin("c1", "w1", "acc", { og: "og", h: "h" }, 5);
  // The account acc already belongs to c1, so asking for c3 gives c1. The fold has left one row
  // for the account.
  expect(store.upsertContactId(person("c3", "acc"))).toBe("c1");
  expect(reports).toHaveLength(1);
});

test("proofs and marks that were kept by a wire id alone find their authors", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1", "ann"), "one", "shared"), chat(person("c2", "eve"), "shared")]);
  store.keepFrank("c1", "ann", "w-one", { p: "one" }, 1);
  store.close();
  const db = databases.open(file, historyKey);
  // Both tables come back below in the shape that has the wire id alone as its key. The franks
  // stay as they are and only have to survive the rebuilding.
  for (const table of ["origins", "sync_tombs"]) db.run(`DROP TABLE ${table}`);
  db.run(
    "CREATE TABLE origins (wire TEXT PRIMARY KEY, og TEXT NOT NULL, h TEXT NOT NULL, ts INTEGER NOT NULL)",
  );
  // One message has w-one, but w-shared is in both chats. The join therefore finds two rows for
  // w-shared, and HAVING COUNT(*) = 1 leaves that tag out, while w-one gets the chat and the
  // author of its message.
  db.run("INSERT INTO origins VALUES ('w-one', 'Ann', 'h', 1), ('w-shared', 'Eve', 'h', 1)");
  db.run("CREATE TABLE sync_tombs (wire TEXT PRIMARY KEY, at INTEGER NOT NULL, author TEXT)");
  db.run("INSERT INTO sync_tombs VALUES ('w-old', 1, NULL), ('w-shared', 1, 'bob')");
  db.run("DELETE FROM schema_steps WHERE name = 'key-by-author'");
  db.close();
  store.open(historyKey, 1);
  // This deletes a message with the same wire id as bob's mark, but in the chat with eve. With the
  // author in the key, bob's mark must still be found afterwards.
  store.deleteMessage("c2", "shared", 2);
  expect(["w-one", "w-shared"].map((wire) => store.originOf("c1", wire, "ann")?.og)).toEqual([
    "Ann",
    undefined,
  ]);
  // The mark of w-old has no author, and it counts for bob too. The chat c3 holds neither message,
  // so the answers come from the marks.
  expect(["w-old", "w-shared"].map((wire) => store.knownWire("c3", wire, "bob"))).toEqual([
    "deleted",
    "deleted",
  ]);
  expect(store.franksByWire("c1", "ann").size).toBe(1);
});

test("albums that lost an item long ago no longer wait for it, and those that are still coming do", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"))]);
  const place = { mediaKind: "image", albumIdx: 0, albumN: 3 } as const;
  store.insertMessage("c1", heard("old", 1, { ...place, albumId: "a" }));
  // The two albums are 31 days apart, and each has only the first of its three items. Only the
  // older one is given up.
  store.insertMessage("c1", heard("new", 31 * 86_400_000, { ...place, albumId: "b" }));
  store.close();
  const db = databases.open(file, historyKey);
  db.run("ALTER TABLE messages DROP COLUMN album_gone");
  // The step's name has to go along with its column. A step that is still listed as done wouldn't
  // run again, and the albums would stay unmarked.
  db.run("DELETE FROM schema_steps WHERE name = 'albums-gone'");
  db.close();
  store.open(historyKey, 1);
  // The mask has one bit for each of the three places of the album, so 0b111 marks them all, also
  // that of the item that did arrive.
  expect(store.loadAllMessages("c1").map(({ albumGone }) => albumGone)).toEqual([0b111, undefined]);
});

test("the latest texts of an earlier version go by a timer of which this device hears after the update", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"))]);
  const day = 86_400_000;
  store.insertMessage("c1", heard("old", day));
  store.insertMessage("c1", heard("before", 60 * day));
  store.insertMessage("c1", heard("after", 61 * day));
  // This one has an end of its own, day 80, so the chat's timer must leave it alone although it is
  // as recent as "after".
  store.insertMessage("c1", heard("own timer", 61 * day, { expiresAt: 80 * day }));
  store.close();
  const db = databases.open(file, historyKey);
  db.run("ALTER TABLE messages DROP COLUMN timer_set_at");
  db.run("DELETE FROM schema_steps WHERE name = 'timer-set-at'");
  db.close();
  store.open(historyKey, 1);
  const setting = { lasts: day, setAt: 60 * day, since: 60 * day, until: 90 * day };
  // The timer was set on day 60. The text "before" stands exactly at that time and isn't included,
  // while "after", from day 61, is.
  expect(store.followTimer("c1", setting, 62 * day)).toEqual(["after"]);
  // A setting made one millisecond later, now with a duration of 0, has to reach the same text
  // again.
  expect(store.followTimer("c1", { ...setting, lasts: 0, setAt: 60 * day + 1 }, 62 * day)).toEqual(["after"]);
});

test("what an old history had yet to send is queued, once", async () => {
  const { store, databases } = await history();
  store.upsertContact(person("c1", "ann"));
  // Only the message that is still "sending" has to get into the outbox. The one that is "sent"
  // would otherwise go out a second time.
  for (const status of ["sending", "sent"] as const)
    store.insertMessage("c1", newMessage(status, true, status, 1, { status, wireId: `w-${status}` }));
  store.close();
  const db = databases.open(file, historyKey);
  db.run("DELETE FROM schema_steps WHERE name = 'queue-tables'");
  db.close();
  for (const _ of ["first start", "next start"]) {
    store.open(historyKey, 1);
    // For arrays, toMatchObject compares the length too, so a second entry for the same message
    // would fail here at the next start.
    expect(store.loadOutbox()).toMatchObject([{ kind: "message", chat: "c1", to: "ann", wire: "w-sending" }]);
    store.close();
  }
});

test("what a damaged upgrade left out is put back", async () => {
  const { store, databases, reports } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  store.close();
  const db = databases.open(file, historyKey);
  // A time that differs from the message's own shows that the repair adds only what is missing and
  // doesn't work out sent_ts anew.
  db.run("UPDATE messages SET sent_ts = 500");
  db.run("ALTER TABLE messages DROP COLUMN seen_ts");
  // Here schema_steps stays untouched, so the store takes this file for an up-to-date one. The
  // loss has to be noticed from the tables themselves.
  db.run("DROP TABLE sync_tombs");
  db.close();
  store.open(historyKey, 1);
  expect(reports).toEqual(["heal_schema: added missing messages.seen_ts INTEGER"]);
  expect(store.loadAllMessages("c1")).toMatchObject([{ sentAt: 500, seenAt: 0 }]);
  expect(store.syncTombstones().tombs.size).toBe(0);
});

test("the columns that come with a step aren't reported as damage", async () => {
  const { store, databases, reports } = await history();
  store.close();
  const db = databases.open(file, historyKey);
  db.run("DROP TABLE origins");
  db.run(
    "CREATE TABLE origins (wire TEXT PRIMARY KEY, og TEXT NOT NULL, h TEXT NOT NULL, ts INTEGER NOT NULL)",
  );
  // Without this table no step counts as done. The older origins table lacks contact_id and
  // author, and these come with the rebuilding, so the repair must not report them first.
  db.run("DROP TABLE schema_steps");
  db.close();
  expect([store.open(historyKey, 1).open, reports]).toEqual([true, []]);
});

test("a step reaches a file once, rebuilds the index that it drops, and leaves nothing when it fails", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  store.close();
  const db = databases.open(file, historyKey);
  onTestFinished(() => db.close());
  const shout = () => {
    db.run("UPDATE messages SET body = body || '!'");
    db.run("DROP INDEX idx_messages_wire");
  };
  // The text is no SQL, so the second step throws. The change that shout made before must be
  // undone with it, as the loop below runs shout again.
  expect(() => bringUp(db, () => {}, { shout, broken: () => db.run("no statement") })).toThrow();
  // The first start turns "one" into "one!", and the second finds the step done. Had the failed
  // attempt kept its change without the mark, the text would end in two exclamation marks.
  for (let start = 0; start < 2; start++) bringUp(db, () => {}, { shout });
  expect(db.all("SELECT body FROM messages")).toEqual([{ body: "one!" }]);
  // The step dropped this index and didn't create it again, so bringUp has to put back what is
  // missing after the steps.
  expect(db.get("SELECT 1 FROM sqlite_master WHERE name = 'idx_messages_wire'")).toBeDefined();
  expect(db.get("PRAGMA user_version")).toEqual({ user_version: 30 });
});

// Each row names a table or index, picks one of its pages from SQLite's dbstat, and gives the mask
// expected after the second start. The path "/" is the root page of the index. A damaged table
// can't be rebuilt from anything, so there the album stays unmarked; an index can be rebuilt from
// its table.
test.each([
  ["messages", "pagetype = 'leaf' LIMIT 1 OFFSET 9", undefined],
  ["idx_messages_ts", "path = '/'", 0b111],
])("an earlier history keeps its chats although a page of %s is damaged", async (name, place, albumGone) => {
  const { store, databases } = await history();
  const inAlbum = { mediaKind: "image", albumId: "a", albumIdx: 0, albumN: 3 } as const;
  store.insertMessage("c1", heard("old", 1, inAlbum));
  store.insertMessage("c1", heard("new", 31 * 86_400_000));
  // The 500 messages give the table enough leaf pages for the tenth to exist. The two of c1 were
  // written before them and must stay readable.
  store.seedAll([chat(person("c1")), chat(person("c2"), ...Array.from({ length: 500 }, (_, n) => `m${n}`))]);
  store.close();
  const db = databases.open(file, historyKey);
  db.run("ALTER TABLE messages DROP COLUMN album_gone");
  // Building an index reads the whole table, so putting this one back leads opening to the damaged
  // page.
  db.run("DROP INDEX idx_messages_links");
  db.run("DELETE FROM schema_steps WHERE name = 'albums-gone'");
  const { page } = db.get<{ page: number }>(
    `SELECT pageno AS page FROM dbstat WHERE name = ? AND ${place}`,
    name,
  ) ?? { page: 0 };
  // Closing the last connection brings the log into the main file. Otherwise an intact copy of the
  // page could still be read from the log, and the damage would go unnoticed.
  db.close();
  const bytes = await open(join(databases.folder, file), "r+");
  // SQLite counts pages from 1, so page 10 begins at 9 * 4096 = 36864, and the 64 zero bytes go to
  // 36964. The first 100 bytes of the page stay as they were.
  await bytes.write(Buffer.alloc(64), 0, 64, (page - 1) * 4096 + 100);
  await bytes.close();
  expect(store.open(historyKey, 1)).toMatchObject({ open: true, reset: false });
  expect(store.loadAllMessages("c1").map(({ id }) => id)).toEqual(["old", "new"]);
  store.close();
  // Now a damaged index is built anew, and what it had kept from being done is done.
  store.open(historyKey, 1);
  expect(store.loadAllMessages("c1")).toMatchObject([{ id: "old", albumGone }, { id: "new" }]);
});

test("a history of a newer Velmura is left as it is", async () => {
  const databases = databasesIn(await emptyFolder());
  const newer = databases.open(file, historyKey);
  // One more than the version that this build writes, which is the smallest step into the future
  // that has to be refused.
  newer.run("PRAGMA user_version = 31");
  newer.close();
  const before = await readFile(join(databases.folder, file));
  const { store, opening } = await history({ databases });
  expect(opening).toMatchObject({
    open: false,
    existed: true,
    futureVersion: 31,
    error: "db schema v31 is newer than this build (v30)",
  });
  expect(() => store.loadConversations(false)).toThrow("closed");
  // Comparing all bytes shows that the refused file wasn't even touched by a repair or a new
  // version number.
  expect(await readFile(join(databases.folder, file))).toEqual(before);
});

test("a history that can't be opened just now is neither moved nor lost", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  store.close();

  // Another process writes: reading goes on beside it.
  const other = databases.open(file, historyKey);
  // This takes the write lock and keeps it. In WAL mode others can still read, so opening an
  // up-to-date history must not depend on being able to write.
  other.run("BEGIN IMMEDIATE");
  expect(store.open(historyKey, 1)).toMatchObject({ open: true, reset: false });
  expect(store.loadAllMessages("c1")).toHaveLength(1);
  store.close();
  other.close();

  // Only open fails here. Renaming still works, so a store that wrongly set the file aside would
  // be found out by the folder's contents below.
  const failing = {
    ...databases,
    open: () => {
      throw new Error("database is locked");
    },
  };
  const { opening } = await history({ databases: failing });
  expect(opening).toMatchObject({ open: false, reset: false, error: "database is locked" });
  expect(await readdir(databases.folder)).toEqual([file]);
  store.open(historyKey, 1);
  expect(store.loadAllMessages("c1")).toHaveLength(1);
});

test.each(["open", "transaction"])("two who begin a history at once share it: %s", async (moment) => {
  const databases = databasesIn(await emptyFolder());
  const other = new MessageStore("", databases);
  onTestFinished(() => other.close());
  let begun = false;
  // Lets the other store begin and fill the history once, at the moment under test: just after
  // this store has opened the file, or just before its first transaction. The flag keeps later
  // calls from doing it again.
  const meanwhile = (now: string) => {
    if (begun || now !== moment) return;
    begun = true;
    other.open(historyKey, 1);
    other.seedAll([chat(person("c1"), "one")]);
  };
  const slow: Databases = {
    ...databases,
    open: (name, key) => {
      const db = databases.open(name, key);
      meanwhile("open");
      return {
        ...db,
        transaction: (work) => {
          meanwhile("transaction");
          return db.transaction(work);
        },
      };
    },
  };
  const { store, opening } = await history({ databases: slow });
  expect(opening).toMatchObject({ open: true, reset: false });
  // The message comes from the other store. It is gone if this one begins the history anew from
  // what it saw before the other wrote.
  expect(store.loadAllMessages("c1")).toHaveLength(1);
});

test("a history that this key can't read is set aside whole", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  // As after a crash: the last writes are in the file beside it only.
  const folder = databasesIn(await emptyFolder());
  // The store is still open while its files are copied, because closing it would move the log into
  // the main file and remove it.
  for (const part of ["", "-wal"]) {
    await copyFile(join(databases.folder, file + part), join(folder.folder, file + part));
  }

  const stuck = {
    ...folder,
    rename: (name: string, to: string) => {
      // The main file can be moved but its log can't. Setting aside only one of them would part
      // the last writes from their history, so this attempt must report no reset.
      if (name.endsWith("-wal")) throw new Error("no");
      folder.rename(name, to);
    },
  };
  const first = await history({ databases: stuck, key: "another key" });
  expect(first.opening).toMatchObject({ open: false, reset: false });

  // This runs on the folder that the failed attempt left behind, so anything that was moved
  // halfway would be missed when the files are brought back.
  const { opening, store: fresh } = await history({ databases: folder, key: "another key" });
  expect(opening).toMatchObject({ open: true, existed: true, reset: true });
  expect(fresh.isEmpty()).toBe(true);
  fresh.close();
  // SQLite finds a log by the name of its database with "-wal" behind it, so both parts have to
  // get matching names before back.db is opened.
  for (const part of ["", "-wal"]) folder.rename(`${file + part}.aside.1`, `back.db${part}`);
  const back = folder.open("back.db", historyKey);
  expect(back.all("SELECT body FROM messages")).toEqual([{ body: "one" }]);
  back.close();
});

test("every account has two histories of its own", async () => {
  const databases = databasesIn(await emptyFolder());
  const first = await history({ databases });
  const second = await history({ databases, slot: "b2" });
  for (const { store } of [first, second]) expect(store.ensureStoreB(historyKey, 1)).toBe(true);
  // While a store is open, its log and shared memory lie beside the file. Closing removes them, so
  // that only the four databases are listed.
  for (const { store } of [first, second]) store.close();
  expect((await readdir(databases.folder)).sort()).toEqual(
    ["-b2", "", "_b-b2", "_b"].map((end) => `velmura_messages${end}.db`),
  );
});

test("a closed history answers nobody, and says once that a write was dropped", async () => {
  const { store, reports } = await history();
  store.close();
  // Gives true when the call throws the error that isOver recognizes, and otherwise whatever the
  // call returned.
  const refusedOf = (work: () => unknown) => {
    try {
      return work();
    } catch (error) {
      return isOver(error);
    }
  };
  const calls = [
    () => store.insertMessage("c1", heard("one", 1)),
    () => store.upsertContactId(person("c1")),
    () => store.mergeContactRows("a", "b"),
    () => store.messageRef("c1", "w-one"),
    () => store.isEmpty(),
    () => store.loadConversations(false),
    () => store.originOf("c1", "w-one", ""),
  ];
  expect(calls.map(refusedOf)).toEqual(calls.map(() => true));
  // Several of these calls would write, but only insertMessage reports what was dropped. The
  // others just throw.
  expect(reports).toEqual(["insertMessage: db_not_open — write dropped"]);
  // The calls for upkeep don't throw on a closed store. Each has a value of its own that says
  // there was nothing to work on.
  expect([store.quickCheck(), store.vacuum(), store.walHealth()]).toEqual(["unavailable", false, undefined]);
});

test("what was deleted leaves the file's side without waiting for whoever reads there", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  const reader = databases.open(file, historyKey);
  const waited = reader.snapshot(() => {
    // A snapshot in SQLite begins with the first read, not with the transaction. Without this
    // query the reader wouldn't hold the log yet.
    reader.get("SELECT 1 FROM messages");
    const began = performance.now();
    store.eraseDeleted();
    return performance.now() - began;
  });
  // The log can't be emptied while the reader still needs it, so erasing gives up early and leaves
  // it filled. The next call, after the snapshot has ended, empties it.
  expect([waited < 5000, store.walHealth()?.wal === 0]).toEqual([true, false]);
  store.eraseDeleted();
  expect(store.walHealth()?.wal).toBe(0);
  reader.close();
});

test("calls and Flashes that were deleted leave the file's side too", async () => {
  const { store } = await history();
  const deletions = {
    call: () => store.deleteCallLogEntry(1),
    "calls with somebody": () => store.deleteCallsWith("ann"),
    "all calls": () => store.clearCallLog(),
    "own Vazad": () => store.retractStory("s1", undefined, [], 1),
    Vazad: () => store.deleteStory("s1"),
    "Flashes that have ended": () => store.purgeExpiredStories(1),
  };
  const left = Object.entries(deletions).filter(([, remove]) => {
    store.eraseDeleted();
    // Writes something into the log after it was emptied, so that a size of 0 at the end isn't
    // merely left over from the first erasing.
    store.upsertContact(person("c1"));
    remove();
    store.eraseDeleted();
    // No call or story was stored before, so a removal that finds nothing must lead to an emptied
    // log as well. A store that can't give the size counts as a failure too.
    return store.walHealth()?.wal !== 0;
  });
  expect(left.map(([name]) => name)).toEqual([]);
});

test("the file can be checked, compacted and measured", async () => {
  const { store } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  expect(store.quickCheck()).toBe("ok");
  expect(store.walHealth()).toMatchObject({ journal: "wal", checkpointed: false });
  expect(store.walHealth(true)).toMatchObject({ checkpointed: true, walAfter: 0 });
  // The call before has emptied the log, so there is nothing left to bring over, and checkpointed
  // is false although it was asked for.
  expect(store.walHealth(true)).toMatchObject({ wal: 0, checkpointed: false });
  store.clearAll();
  expect(store.vacuum()).toBe(true);
  // Even without any content, the tables and indexes keep pages of their own, so the size doesn't
  // fall to nothing.
  expect(store.databaseBytes()).toBeGreaterThan(10_000);
});
