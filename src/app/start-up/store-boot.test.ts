/*
 * Checks that the history opens under the right key, survives updates, locks and restarts, and
 * stays apart for each account. Most tests use simulated phones and call `StoreBoot` directly; one
 * changes the database file itself between two starts. Where a reading has to overlap with a lock,
 * a promise that the test settles by hand holds it up.
 */
import { basename, dirname } from "node:path";
import { expect, test } from "vitest";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { databasesIn } from "#platform/node/database.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { heard, historyKey } from "#test/history.ts";
import { phones } from "#test/phone.ts";

const words = "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about";

test("a start brings the chats back, with the key that they were last kept under", async () => {
  const [phone] = await phones(1);
  expect(phone.app.storeBoot.dataReady).toBe(true);
  await phone.app.secureStore.mnemonic.save(words);
  // `for` matches the hash of the words, so `dbKeyFromWords` returns this key instead of deriving
  // one.
  await phone.app.secureStore.wordsDbKey.save(JSON.stringify({ for: shaHex(words), key: historyKey }));
  // The second call gets the promise of the first, so the history is opened only once.
  await Promise.all([phone.app.storeBoot.initStore(), phone.app.storeBoot.initStore()]);
  phone.app.conversations.create({ id: "c1", nickname: "Ada", handle: "velmura:ada", online: false });
  await phone.app.messageStore.insertMessage("c1", heard("one", 1));

  await phone.restart();
  const { conversations, messageStore, storeBoot } = phone.app;
  expect([storeBoot.dataReady, storeBoot.storeSettled]).toEqual([true, true]);
  expect(conversations.byId("c1")?.messages).toMatchObject([{ text: "one" }]);
  // One line from the double call and one from the restart. The very first start had no key and
  // opened nothing.
  expect(phone.log.filter((line) => line.includes("store_path"))).toHaveLength(2);
  await messageStore.close();
  // Opening it directly with the same key, without a reset, shows that the file was really kept
  // under it.
  expect(await messageStore.open(historyKey, 0)).toMatchObject({ open: true, reset: false });
});

test.each([
  ["a column", "ALTER TABLE messages DROP COLUMN timer_set_at"],
  ["a step", "DELETE FROM schema_steps WHERE name = 'timer-set-at'"],
])("the chats are there after an update that adds %s, although the disk is full", async (_, before) => {
  const { a, b } = await friends();
  await say(b, a, "one");
  await a.clock.skip(seconds(30));
  const key = (await a.app.storeBoot.dbKeyFor()) ?? "";
  const { path } = await a.app.messageStore.open(key, 0);
  // The phone must be stopped before the file is changed behind its back.
  await a.stop();
  const db = databasesIn(dirname(path)).open(basename(path), key);
  // Takes the tables back to before the update, so that the next start has to do it again.
  db.run(before);
  db.close();
  // Filled only now, so that the message is already stored and just the update meets the full
  // disk.
  a.disk.fill();
  await a.start();
  expect(a.app.storeBoot.unreadable).toBe(false);
  expect(await storedAt(a, b)).toMatchObject([{ text: "one" }]);
});

test("the lock closes the history at once, and it can be opened again while the last reading still goes on", async () => {
  const [phone] = await phones(1, { registered: true });
  const { conversations, messageStore, storeBoot, officialChat } = phone.app;
  await storeBoot.closeStore();
  let goOn = () => {};
  const asleep = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Keeps the first reading in its announcement, after the chats are loaded and its turn in
  // `#turns` is over. So the lock needn't wait for it.
  officialChat.storeOpened = () => asleep;
  const first = storeBoot.initStore();
  await phone.clock.settle();
  await storeBoot.closeStore();
  expect([storeBoot.isOpen, await messageStore.walHealth()]).toEqual([false, undefined]);
  // `closeStore` has cleared `#reading`, so this starts a new reading instead of joining the
  // first.
  const second = storeBoot.initStore();
  goOn();
  await Promise.all([first, second]);
  // The first reading ends as well, but it is no longer the current one and leaves `storeSettled`
  // to the second.
  expect([storeBoot.isOpen, storeBoot.storeSettled, conversations.all.length > 0]).toEqual([
    true,
    true,
    true,
  ]);
});

test("what has disappeared behind the lock doesn't show once more after it", async () => {
  const [phone] = await phones(1, { registered: true });
  const { conversations, storeBoot } = phone.app;
  const chat = conversations.create({ id: "c1", nickname: "Ada", handle: "velmura:ada", online: false });
  const now = phone.clock.now();
  await conversations.add(chat, heard("stays", now));
  await conversations.add(chat, heard("a secret", now + 1, { expiresAt: now + minutes(1) }));
  await storeBoot.closeStore();
  // The message expires after one minute, while the history is closed and can't be swept.
  await phone.clock.jump(minutes(2));
  // The lock opens as soon as this is done, and not all families have heard of it by then.
  expect(await storeBoot.openStore()).toBe(true);
  // `openStore` waits for the turn but not for the families, so the sweep must have happened
  // inside `#open`.
  expect(conversations.byId("c1")?.messages.map(({ text }) => text)).not.toContain("a secret");
});

test("each account on a computer has a quiet history of its own, which goes with it", async () => {
  const [phone] = await phones(1, { registered: true });
  const { accountSlots } = phone.program;
  await accountSlots.setActive("b", true);
  await phone.program.restart();
  await phone.register();
  // One line for each of the two accounts.
  expect(phone.log.filter((line) => line.includes("store_b_created"))).toHaveLength(2);

  const { files } = phone.platform;
  const histories = async () =>
    (await files.list(files.support))
      .map(({ name }) => name)
      .filter((name) => name.startsWith("velmura_messages") && name.endsWith(".db"))
      .sort();
  // The order is that of `sort`, which puts "-" before "." and "." before "_".
  expect(await histories()).toEqual(["-b", "", "_b-b", "_b"].map((end) => `velmura_messages${end}.db`));
  // Deletes the active account "b" with its files "-b" and "_b-b". The first account keeps its own
  // two.
  await phone.app.accounts.deleteIdentity();
  expect(await histories()).toEqual(["", "_b"].map((end) => `velmura_messages${end}.db`));
});

test("what the history couldn't keep is in the log", async () => {
  const [phone] = await phones(1);
  // This phone has no account, so there is no key and the history was never opened.
  await expect(phone.app.messageStore.insertMessage("c1", heard("one", 1))).rejects.toThrow("closed");
  expect(phone.log.join("\n")).toContain('"op":"insertMessage"');
});
