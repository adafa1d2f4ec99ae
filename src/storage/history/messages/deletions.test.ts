/*
 * Checks what is left once messages are deleted, cleared, expired or withdrawn: the marks that
 * recognise a repeat, the loss in unread counts, and the proofs. Each test seeds a store from
 * `history()` and reads the effects back through it. The last one also opens the database
 * directly, to add and count rows in bulk.
 */
import { expect, test } from "vitest";
import { chat, heard, history, person } from "#test/history.ts";

test("a deleted message is still known, so that a repeat doesn't bring it back", async () => {
  const { store } = await history();
  store.seedAll([chat(person("c1", "ann"), "one", "two"), chat(person("f:1", ""), "note")]);
  store.insertMessage("c1", heard("no wire", 1, { wireId: undefined }));
  expect(store.knownWire("c1", "w-one", "ann")).toBe("received");
  store.deleteMessage("c1", "one", 50);
  store.deleteMessage("c1", "no wire", 50);
  expect(store.knownWire("c1", "w-one", "ann")).toBe("deleted");
  // Somebody else, or the user, may come to the same wire id.
  for (const other of ["eve", ""]) expect(store.knownWire("c2", "w-one", other)).toBeUndefined();
  expect(store.knownWire("f:1", "w-two", "ann")).toBeUndefined();

  store.insertMessage("c1", heard("three", 3000));
  store.clearMessages("c1", 60);
  store.deleteContact("f:1", 70);
  // Five messages went but four marks remain, because a message without a wire id leaves none.
  // `f:1` adds nothing to `cleared`, although deleting a contact clears its chat first.
  const tombs = new Set(["w-one", "w-two", "w-three", "w-note"]);
  expect(store.syncTombstones()).toEqual({ tombs, cleared: new Map([["a:ann", 60]]) });
  expect(store.loadConversations(false)).toMatchObject([{ contact: { id: "c1" }, messages: [] }]);
});

test("messages whose time is up go, with their files named before, and don't count as unread", async () => {
  const { store } = await history();
  // The limit is inclusive: at 100, the messages with 99 and 100 go and 101 stays. An `expiresAt`
  // of 0 means that a message never expires.
  const messages = [0, 99, 100, 101].map((expiresAt) =>
    heard(`${expiresAt}`, 1, { expiresAt, mediaPath: "p" }),
  );
  store.seedAll([{ ...chat(person("c1")), messages }]);
  const named = ["99", "100"].map((id) => ({ conversation: "c1", id, mediaPath: "p" }));
  expect(store.loadExpiredMessages(100)).toEqual(named);
  store.setUnread("c1", 3);
  expect(store.purgeExpiredMessages(100)).toEqual(new Map([["c1", 2]]));
  expect(store.loadAllMessages("c1").map(({ id }) => id)).toEqual(["0", "101"]);
});

test("a proof stays as long as its message is there as it came", async () => {
  const { store, reports } = await history();
  const texts = ["kept", "edited", "located", "withdrawn", "burnt", "deleted", "expired"];
  store.seedAll([chat(person("c1", "ann"), ...texts), chat(person("c2"), "kept", "deleted")]);
  store.insertMessage("c1", heard("expired", 7000, { expiresAt: 5 }));
  // Every text gets both kinds of proof, and then each but "kept" meets one fate of its own.
  for (const text of texts) {
    store.keepFrank("c1", "ann", `w-${text}`, { p: text }, 1);
    store.keepOrigin("c1", `w-${text}`, "ann", { og: text, h: "h" }, 1);
  }
  // Bob's proof lies in the same chat, so it would show up below if the author were ignored.
  store.keepFrank("c1", "bob", "w-kept-too", {}, 1);
  store.updateMessageText("c1", "edited", "x");
  store.updateMessageBody("c1", "located", "x");
  store.markDeleted("c1", "withdrawn");
  store.burnMessage("c1", "burnt");
  store.deleteMessage("c1", "deleted", 1);
  store.deleteMessage("c2", "kept", 1);
  store.purgeExpiredMessages(10);
  // Even an edit costs a message its frank, so only the untouched one still has it.
  expect([...store.franksByWire("c1", "ann")]).toEqual([["w-kept", { p: "kept" }]]);
  // An edited message still has its origin. What happens in another chat doesn't count.
  const origins = texts.filter((text) => store.originOf("c1", `w-${text}`, "ann"));
  expect(origins).toEqual(["kept", "edited", "located", "burnt"]);
  expect(store.originOf("c1", "w-kept", "ann")).toEqual({ og: "kept", h: "h" });
  expect(reports).toEqual([]);
});

test("proofs without a message are found in slices, and old ones make room", async () => {
  const { store, databases } = await history();
  store.seedAll([chat(person("c1"), "one")]);
  store.keepFrank("c1", "ann", "w-one", {}, 0);
  store.keepFrank("c1", "bob", "w-gone", {}, 0);
  const db = databases.open("velmura_messages.db", "0123456789abcdef".repeat(4));
  // These rows have the times 1 to 20,000, after the two above with 0.
  db.run(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
    INSERT INTO franks SELECT 'w' || i, 'c1', 'ann', '{}', i FROM n`);
  const left = () => db.all("SELECT wire FROM franks WHERE ts < 2 ORDER BY ts, wire");
  store.keepFrank("c1", "ann", "w-new", {}, 30_000);
  // Ann now has 20,002 franks, and her two oldest, `w-one` and `w1`, have gone. Bob's is as old as
  // `w-one` but stays, so her new one makes room among her own.
  expect(left()).toEqual([{ wire: "w-gone" }]);

  const slices = [];
  // Each call gives the start of the next slice, and undefined ends the loop. The call from 20,000
  // is the fifth and last.
  for (let after: number | undefined = 0; after !== undefined; after = store.pruneProofs(after)) {
    slices.push(after);
  }
  expect(slices).toEqual([0, 5000, 10_000, 15_000, 20_000]);
  expect(db.all("SELECT wire FROM franks")).toEqual([]);
  db.close();
});
