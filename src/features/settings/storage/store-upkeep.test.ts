/*
 * Runs the upkeep of the history on simulated phones whose clock the tests move themselves. They
 * follow the timers through their waiting times, let messages arrive during a check and a
 * compaction, and watch how many bytes lie beside the file.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import { phones } from "#test/phone.ts";

test("some time after the start the history is tidied, and what has had its time goes on its own", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock } = phone;
  const { conversations, messageStore } = phone.app;
  await messageStore.keepOrigin("c0", "w", "ann", { og: "og", h: "h" }, clock.now());
  const chat = conversations.create({ id: "c1", nickname: "Ada", handle: "velmura:ada", online: false });
  await conversations.add(chat, { ...heard("short", 1), expiresAt: clock.now() + seconds(30) });
  await clock.skip(minutes(4));
  // Four minutes are still within the quiet time of five, so the origin must be there.
  expect(await messageStore.originOf("c0", "w", "ann")).toBeDefined();
  await clock.skip(minutes(2));
  // Six minutes in, the origin has been pruned, and a sweep has long taken the message that had 30
  // seconds.
  expect([await messageStore.originOf("c0", "w", "ann"), chat.messages]).toEqual([undefined, []]);
  // Exactly one line, since the health timer stops itself before its first check.
  expect(phone.log.filter((line) => line.includes("[db] health"))).toEqual([
    expect.stringContaining('"check":"ok"'),
  ]);
});

test("what arrives while the history is checked and compacted is kept", async () => {
  const { a, b, atA } = await friends();
  const texts = ["one", "two", "three"];
  const { storeUpkeep } = b.app;
  const outcomes = [];
  for (const text of texts) {
    // Not awaited yet, so that the message below is sent while both are under way.
    const upkeep = Promise.all([storeUpkeep.checkDatabase(), storeUpkeep.compactDatabase()]);
    await a.app.outgoing.sendMessage(atA, text);
    outcomes.push(await upkeep);
  }
  await a.clock.settle();
  // After a restart the messages can only come from what was stored.
  await b.restart();
  const chat = b.app.conversations.byAccount(a.app.relayAccountId ?? "");
  const kept = await b.app.messageStore.loadWindow(chat?.contact.id ?? "", false);
  expect(outcomes).toEqual(texts.map(() => ["ok", true]));
  expect(JSON.stringify(kept)).toMatch(/"one".*"two".*"three"/);
});

test("neither a deleted text nor the file before it was compacted stays beside the history", async () => {
  const { a, atA } = await friends();
  const { messages, messageStore, outgoing, storeUpkeep } = a.app;
  const beside = async () => (await messageStore.walHealth())?.wal;
  await a.clock.skip(minutes(1));
  await outgoing.sendMessage(atA, "a secret");
  await a.clock.settle();
  const [secret] = atA.messages;
  expect(await beside()).toBeGreaterThan(0);
  if (secret) await messages.deleteForMe(atA, secret);
  // Just past the 20 seconds between sweeps, each of which also erases what was deleted.
  await a.clock.skip(seconds(21));
  expect([atA.messages, await beside()]).toEqual([[], 0]);
  await storeUpkeep.compactDatabase();
  // Compacting ends with a forced checkpoint, without which the new file would still lie beside
  // the old one.
  expect(await beside()).toBe(0);
});
