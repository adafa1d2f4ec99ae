/*
 * Starts a simulated phone, writes to its history and starts it again to see that the chats come
 * back. The second test writes before anything was saved to open the history with, and looks for
 * the failure in the log.
 */
import { expect, test } from "vitest";
import { heard, historyKey } from "../../test/history.ts";
import { phones } from "../../test/phone.ts";
import { shaHex } from "../crypto/primitives.ts";

const words = "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about";

test("a start brings the chats back, with the key that they were last kept under", async () => {
  const [phone] = await phones(1);
  expect(phone.app.storeBoot.dataReady).toBe(true);
  await phone.app.secureStore.mnemonic.save(words);
  await phone.app.secureStore.wordsDbKey.save(JSON.stringify({ for: shaHex(words), key: historyKey }));
  // Both calls run at once on purpose. After the restart too, the log may hold just two store_path
  // lines.
  await Promise.all([phone.app.storeBoot.initStore(), phone.app.storeBoot.initStore()]);
  phone.app.conversations.create({ id: "c1", nickname: "Ada", handle: "velmura:ada", online: false });
  await phone.app.messageStore.insertMessage("c1", heard("one", 1));

  await phone.restart();
  const { conversations, messageStore, storeBoot } = phone.app;
  expect([storeBoot.dataReady, storeBoot.storeSettled]).toEqual([true, true]);
  expect(conversations.byId("c1")?.messages).toMatchObject([{ text: "one" }]);
  expect(phone.log.filter((line) => line.includes("store_path"))).toHaveLength(2);
  await messageStore.close();
  // A different key in use since the restart would show here as a failed open or a reset.
  expect(await messageStore.open(historyKey, 0)).toMatchObject({ open: true, reset: false });
});

test("what the history couldn't keep is in the log", async () => {
  const [phone] = await phones(1);
  expect(await phone.app.messageStore.insertMessage("c1", heard("one", 1))).toBe(false);
  expect(phone.log.join("\n")).toContain('"op":"insertMessage"');
});
