/*
 * Tests what stays usable when one page of the stored history is damaged. The helper `damage`
 * stops the phone, flips a bit in the page that a query picks, and starts the phone again. The
 * page belongs either to a very long message, which is stored just to be hit, or to a table or
 * index that is looked up by name in sqlite_master. The tests then send, search, export or unlock,
 * and check that only the damaged part is missing. Time is the phones' test clock, so it has to
 * settle or be moved on before results are looked at.
 */
import { open, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { ChatList } from "#features/home/chats/chat-list.ts";
import type { Database } from "#platform/database.ts";
import { databasesIn } from "#platform/node/database.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { heard, person } from "#test/history.ts";
import type { Phone } from "#test/phone.ts";

/** Restarts the phone with a byte changed in one page of its history. Gives what changes it back. */
async function damage(phone: Phone, pageOf: (db: Database) => { page: number } | undefined) {
  // Key and path are fetched while the phone still runs, because after the stop the file is opened
  // here without the app.
  const key = (await phone.app.storeBoot.dbKeyFor()) ?? "";
  const { path } = await phone.app.messageStore.open(key, 0);
  // The app must have let go of the file first, or it could write over the change or go on with
  // pages it has already read.
  await phone.stop();
  const db = databasesIn(dirname(path)).open(basename(path), key);
  // SQLite counts pages from 1, so page 3 starts at 2 * 4096 = 8192, and the byte changed is 8292.
  // The offset of 100 keeps the change inside the page.
  const at = ((pageOf(db)?.page ?? 0) - 1) * 4096 + 100;
  db.close();
  async function flip(): Promise<void> {
    const file = await open(path, "r+");
    const { buffer } = await file.read(Buffer.alloc(1), 0, 1, at);
    // XOR with 1 flips the lowest bit, so 65 becomes 64 and a second call makes it 65 again. That
    // is why the same function both damages and mends.
    await file.write(Buffer.from([buffer.readUInt8() ^ 1]), 0, 1, at);
    await file.close();
  }
  await flip();
  await phone.start();
  return flip;
}

test("a chat that can't be read keeps neither the list nor the other chats from loading", async () => {
  const { a, b, atA, atB } = await friends();
  for (const text of ["one", "two"]) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.settle();
  await b.app.messageStore.upsertContact(person("broken"));
  await b.app.messageStore.insertMessage(
    "broken",
    heard("m", b.clock.now() + 1, { replyToText: "x".repeat(900_000) }),
  );
  // That message fills most of the file.
  await damage(b, (db) => db.get("SELECT page_count / 2 AS page FROM pragma_page_count"));
  // Sent only after the damage, so this also shows that new messages still arrive and are stored.
  await a.app.outgoing.sendMessage(atA, "three");
  await a.clock.settle();
  const { conversations } = b.app;
  expect(conversations.byId(atB.contact.id)?.messages.map(({ text }) => text)).toEqual([
    "one",
    "two",
    "three",
  ]);
  // "one" has no "t", so the newest two hits are "three" and "two". Whatever else the search gives
  // after them isn't looked at.
  expect((await b.app.chatHistory.searchAllChats("t")).slice(0, 2).map(([, { text }]) => text)).toEqual([
    "three",
    "two",
  ]);
  // The chat stays in the list without messages, and historyComplete is false, so it doesn't pass
  // for a chat that is really empty.
  expect(conversations.byId("broken")).toMatchObject({ messages: [], historyComplete: false });
});

test("a chat can be exported although one of its messages can't be read", async () => {
  const { a, b, atB } = await friends();
  const { id } = atB.contact;
  await say(a, b, "one");
  const large = heard("m", b.clock.now() + 1, { replyToText: "x".repeat(900_000) });
  await b.app.messageStore.insertMessage(id, large);
  // The large message is dated 1 after now. Moving on by 10 dates "two" after it, so the
  // unreadable message lies between two readable ones.
  await b.clock.skip(10);
  await say(a, b, "two");
  // That message fills most of the file.
  await damage(b, (db) => db.get("SELECT page_count / 2 AS page FROM pragma_page_count"));
  const path = (await b.app.chatExport.exportChatTranscript(chatOf(b, a))) ?? "";
  const lines = fromUtf8((await b.app.storage.readRaw(path)) ?? new Uint8Array()).split("\n");
  // The first six lines are skipped, and of each other line the part after ": " is kept. The last
  // line has no such part and gives undefined; the unreadable message leaves no line between the
  // texts.
  expect(lines.slice(6).map((line) => line.split(": ")[1])).toEqual(["one", "two", undefined]);
});

test("a text for later goes although the message that it answers can't be read, and so do those after it", async () => {
  const { a, b, atB } = await friends();
  const { id } = atB.contact;
  const large = heard("m", b.clock.now() + 1, { replyToText: "x".repeat(900_000) });
  await b.app.messageStore.insertMessage(id, large);
  const at = b.clock.now() + minutes(1);
  // This answer refers to the large message, which can no longer be read when the time to send
  // comes. Both texts are due at the same time, so a failure of the first could hold up the
  // second.
  await b.app.scheduled.scheduleSend(atB, "an answer", at, { reply: "m", rw: large.wireId });
  await b.app.scheduled.scheduleSend(atB, "another text", at);
  // That message fills most of the file.
  await damage(b, (db) => db.get("SELECT page_count / 2 AS page FROM pragma_page_count"));
  await b.clock.skip(minutes(3));
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(["an answer", "another text"]);
});

test("messages disappear also from a chat in which another one can't be read", async () => {
  const { a, b, atA, atB } = await friends();
  await a.app.outgoing.sendMessage(atA, "a secret", { msgTtlSec: 60 });
  await a.clock.settle();
  const quote = { replyToText: "x".repeat(900_000), replyToWire: "another" };
  await b.app.messageStore.insertMessage(atB.contact.id, heard("m", b.clock.now() + 1, quote));
  // That message fills most of the file.
  await damage(b, (db) => db.get("SELECT page_count / 2 AS page FROM pragma_page_count"));
  // A function, so that each call reads the clock anew. The limit of two minutes ahead lies beyond
  // the 60 seconds that the secret may live.
  const expired = () => b.app.messageStore.loadExpiredMessages(b.clock.now() + minutes(2));
  // Shows that the message can still be found in the damaged file; otherwise the empty result
  // below would prove nothing about its removal.
  expect(await expired()).toHaveLength(1);
  await b.clock.skip(minutes(6));
  expect(await expired()).toEqual([]);
});

test("a history that can't be read doesn't look like an empty one, and is back once it can", async () => {
  const { a, b, atA, atB } = await friends();
  const mend = await damage(b, (db) =>
    db.get("SELECT rootpage AS page FROM sqlite_master WHERE name = 'contacts'"),
  );
  await a.app.outgoing.sendMessage(atA, "meanwhile");
  await a.clock.settle();
  expect(new ChatList(b.app).listing.vacancy).toBe("unreadable");
  await mend();
  // Opens the mended file without another restart of the phone.
  await b.app.storeBoot.initStore();
  await a.clock.settle();
  expect(new ChatList(b.app).listing.vacancy).toBeUndefined();
  // The array has to match in length too: the message sent while nothing could be read is there
  // exactly once.
  expect(b.app.conversations.byId(atB.contact.id)?.messages).toMatchObject([{ text: "meanwhile" }]);
});

test("a damaged page of an index, of the list of steps, or of what is on its way costs no chat", async () => {
  const { a, b, atA, atB } = await friends();
  const texts = ["one", "two"];
  for (const text of texts) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.settle();
  // No flip is taken back, so each round begins with whatever the rounds before have left. The
  // name is also sent as a text: after the first round the chat holds "one", "two" and
  // "sqlite_autoindex_messages_1".
  for (const name of [
    "sqlite_autoindex_messages_1",
    "sqlite_autoindex_contacts_1",
    "sqlite_autoindex_sessions_1",
    "idx_messages_contact_sent",
    "idx_messages_number",
    "schema_steps",
    "letters",
    "opened_envelopes",
    "franks",
  ]) {
    await damage(b, (db) => db.get("SELECT rootpage AS page FROM sqlite_master WHERE name = ?", name));
    await a.app.outgoing.sendMessage(atA, name);
    texts.push(name);
    await a.clock.settle();
    // Loads the messages from the store, so that the comparison doesn't rest only on what the app
    // still holds in memory.
    await b.app.chatHistory.loadWindow(b.app.conversations.byId(atB.contact.id) ?? atB);
    const messages = b.app.conversations.byId(atB.contact.id)?.messages;
    expect(
      messages?.map(({ text }) => text),
      name,
    ).toEqual(texts);
  }
});

test("a history that was set aside is told of until the user has read that", async () => {
  const { b } = await friends();
  const key = (await b.app.storeBoot.dbKeyFor()) ?? "";
  const { path } = await b.app.messageStore.open(key, 0);
  await b.stop();
  // Replaces the whole file with 8192 bytes of the value 7, so nothing of the database is left to
  // read.
  await writeFile(path, Buffer.alloc(8192, 7));
  // The first start may be one without a window.
  await b.start();
  await b.restart();
  // The loss is still told of after a second start, and a history is open again in spite of it.
  expect([b.app.losses.has("damaged_history"), b.app.storeBoot.isOpen]).toEqual([true, true]);
  await b.app.losses.close("damaged_history");
  await b.restart();
  expect(b.app.losses.has("damaged_history")).toBe(false);
});

test("the right PIN opens a history with a damaged index at the first try, and nothing opens it behind the lock", async () => {
  const { b } = await friends();
  await b.app.appLock.setAppPin("482917");
  await b.app.appLock.setAppLockEnabled(true);
  await damage(b, (db) =>
    db.get("SELECT rootpage AS page FROM sqlite_master WHERE name = 'idx_messages_number'"),
  );
  const { appLock, conversations, storeBoot } = b.app;
  // `damage` has restarted the phone, so it is locked here, and the store must stay closed until
  // the PIN is entered.
  expect([appLock.locked, storeBoot.isOpen]).toEqual([true, false]);
  expect(await appLock.tryUnlockWithPin("482917")).toBe(true);
  await b.clock.settle();
  expect([storeBoot.isOpen, conversations.all.length]).toEqual([true, 2]);
});
