/*
 * Runs whole phones against a test relay, harms the files in their support folder, and checks
 * which pins, messages and reports of loss come through. Most tests stop or kill a phone, change
 * its files and start it again, so that what they then see was read from the disk. Time moves only
 * by the test clock, and skipping ahead lets retries and sending happen.
 */
import { existsSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { databasesIn } from "#platform/node/database.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { sendBody } from "#test/groups.ts";
import { idOf, write } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { historyNames } from "../history/names.ts";
import { rowFileName } from "./row-file.ts";

function pathOf({ folder }: Phone, name = rowFileName("")): string {
  return `${folder}/support/${name}`;
}

/** One key of each shape, as earlier versions wrote them. */
const formerKeys = {
  "velmura.peer_signkeys": '{"ann":"signing","__proto__":"odd"}',
  "velmura.peer_pqpinned": '["ann"]',
  "velmura.peer_devlists":
    '{"ann":{"msg":"list","usable":{"pad":"spk"},"keys":{"pad":{"dik":"ik","dkem":"a2Vt","ch":"hash"}}},"bob":{"msg":7}}',
  "velmura.sealed_announced": '{"b":438,"to":["ann"]}',
  "velmura.peer_seal": '{"ann":{"ik":"ik","ek":"kem","caps":["sealed"]}}',
  "velmura.peer_npks": "{broken",
};

// The first case can leave a file whose key isn't stored yet, which the next start deletes and
// begins again. In the second, rows are already written, and taking them over again must neither
// lose nor double any.
test.each([
  ["as the database is begun", (phone: Phone) => existsSync(pathOf(phone))],
  ["once a table is in the database", (phone: Phone) => sizeOf(pathOf(phone)) > 100_000],
])("no pin of an earlier version is lost when the first start is killed %s", async (_, isTime) => {
  const [phone] = await phones(1);
  const { secureStore } = phone.app;
  // 2500 values of 44 characters make 110,000 bytes, so this table alone carries the file past the
  // 100,000 that the second case waits for.
  const many = Array.from({ length: 2500 }, (_, n) => [`peer-${n}`, "k".repeat(44)] as const);
  await secureStore.write("velmura.peer_idkeys", JSON.stringify(Object.fromEntries(many)));
  for (const [name, text] of Object.entries(formerKeys)) await secureStore.write(name, text);
  await phone.stop();

  // Not awaited, because the kill has to come while the start is still under way.
  void phone.start();
  // Each turn hands control back to the event loop. Without it the start would stand still and the
  // loop would never end.
  while (!isTime(phone)) await turn();
  await phone.kill();
  await phone.start();
  const { rows, peerKeys, peerDevices } = phone.app;
  expect(peerKeys.peerIdKeys).toEqual(new Map(many));
  // `__proto__` is an own key after `JSON.parse`, and has to stay an ordinary id on its way
  // through the rows.
  expect(["ann", "__proto__"].map((id) => peerKeys.peerSigningKeys.get(id))).toEqual(["signing", "odd"]);
  expect([peerKeys.pqPinnedPeers.has("ann"), rows.sealAnnounced.get("ann")]).toEqual([true, 438]);
  expect(peerDevices.devicesOf("ann")).toMatchObject(new Map([["pad", { spk: "spk" }]]));
  expect(await peerDevices.kemKeyOf("ann", "pad")).toEqual(utf8("kem"));
  expect([phone.app.sealing.sealedPeer("ann"), await rows.peerSealKems.read("ann")]).toEqual([true, "kem"]);
  // A list whose `msg` is a number is dropped alone; ann's, from the same text, is kept.
  expect(peerDevices.peerDeviceLists.has("bob")).toBe(false);
  expect((await phone.platform.secrets.readAll()).filter(([key]) => key.includes("peer_"))).toEqual([]);

  // An earlier version that is run in between finds no pins, and takes whatever the relay says.
  await phone.app.secureStore.write("velmura.peer_signkeys", '{"ann":"the relay\'s"}');
  // Taking over runs at this start too, but writes with `onlyMissing`, so the row that is there
  // wins.
  await phone.restart();
  expect(phone.app.peerKeys.peerSigningKeys.get("ann")).toBe("signing");
});

/**
 * Zero for a file that isn't there yet, so that polling can begin before the database exists.
 */
function sizeOf(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}

test("while the rows can't be read nothing is pinned or sent, and afterwards it goes on", async () => {
  const { a, b, atA, atB } = await friends();
  await a.app.outgoing.sendMessage(atA, "one");
  await a.clock.skip(seconds(10));
  await a.stop();
  const whole = readFileSync(pathOf(a));
  // Reversed, the file keeps its size and so counts as unreadable, not as lost. `toReversed` makes
  // a copy, which leaves `whole` fit to be put back later.
  writeFileSync(pathOf(a), whole.toReversed());
  await a.start();
  a.relay.test.received.length = 0;
  const chat = a.app.conversations.byAccount(idOf(b));
  if (chat) await a.app.outgoing.sendMessage(chat, "two");
  await a.app.peerDevices.ensurePeerDeviceBundles(idOf(b));
  await a.clock.skip(minutes(2));
  expect([await write(a, b, "three"), await a.app.peerKeys.computeSafetyNumber(idOf(b))]).toEqual([
    "",
    undefined,
  ]);
  expect([a.app.rows.unreadable, a.app.peerKeys.peerIdKeys.size]).toEqual([true, 0]);
  expect(a.relay.test.received.filter(({ to }) => to.includes(idOf(b)))).toEqual([]);

  // No restart follows: the running app has to open the rows by itself and then send what had
  // waited.
  writeFileSync(pathOf(a), whole);
  await a.clock.skip(minutes(2));
  expect(atB.messages.map(({ text }) => text)).toEqual(["one", "two"]);
});

test("two damaged pages cost none of the tables between them, and the user is told", async () => {
  const { a, b } = await friends();
  const { avatarSent, peerStatuses } = a.app.rows;
  for (const rows of [avatarSent, peerStatuses])
    for (let n = 0; n < 1000; n++) rows.set(`peer-${n}`, "at the sea".repeat(8));
  await a.app.rows.saved();
  const key = (await a.app.secureStore.rowsKey.read()) ?? "";
  await a.stop();
  const db = databasesIn(`${a.folder}/support`).open(rowFileName(""), `x'${key}'`);
  // Sorted by path, the leaf pages follow the order of the primary key, so counting from either
  // end lands in one of the two big tables.
  const pages = db.lists("SELECT pageno FROM dbstat WHERE name = 'rows' AND pagetype = 'leaf' ORDER BY path");
  db.close();
  const bytes = readFileSync(pathOf(a));
  // These two tables fill most of the file, and all about friends' keys lies between them.
  for (const [page] of [pages.at(8), pages.at(-8)] as number[][]) {
    // Pages count from 1: page 5 begins at byte 16,384, and the zeros go from 16,484 to 16,547.
    const at = ((page ?? 0) - 1) * 4096 + 100;
    bytes.fill(0, at, at + 64);
  }
  writeFileSync(pathOf(a), bytes);
  await a.start();
  const { losses, rows } = a.app;
  expect([rows.isOpen, losses.has("missing_keys")]).toEqual([true, true]);
  for (const { all } of [rows.avatarSent, rows.peerStatuses]) {
    expect(all.size).toBeGreaterThan(900);
    // Fewer than 1000 proves that the damage hit this table; more than 900, that rows on both
    // sides of the page were copied.
    expect(all.size).toBeLessThan(1000);
  }
  await say(a, b, "still here");
  expect((await storedAt(b, a)).at(-1)?.text).toBe("still here");
});

test.for(["velmura.peer_device_kems", "velmura.peer_seal_kems"])(
  "a damaged key in %s lets no envelope show its sender, and is fetched anew",
  async (name) => {
    const { a, b } = await friends();
    for (const [from, to] of [
      [a, b],
      [b, a],
      [a, b],
    ] as const)
      await say(from, to, "hello");
    await a.clock.skip(minutes(1));
    const key = (await a.app.secureStore.rowsKey.read()) ?? "";
    await a.stop();
    const db = databasesIn(`${a.folder}/support`).open(rowFileName(""), `x'${key}'`);
    // Large values aren't read at the start, so this one shows only when it is fetched. The count
    // makes sure that there was a row to damage.
    expect(db.run("UPDATE large_rows SET value = '{' WHERE name = ?", name).changes).toBeGreaterThan(0);
    db.close();
    a.relay.test.received.length = 0;
    await a.start();
    await say(a, b, "sealed?");
    await a.clock.skip(minutes(2));
    expect(a.relay.test.received.filter(({ from }) => from === idOf(a))).toEqual([]);
    expect((await storedAt(b, a)).at(-1)?.text).toBe("sealed?");
  },
);

test("a name with half a character, which a peer may choose, keeps no row from being read", async () => {
  const { a, b } = await friends();
  const people = { org: idOf(a), gid: "0".repeat(32), inv: [idOf(b)] };
  const card = { id: "\ud800", n: "Board", at: b.clock.now() + minutes(60), ...people };
  await sendBody(a, b, { mid: "w1", scall: card });
  expect(b.app.rows.callSchedules.all.size).toBe(1);
  await b.restart();
  // The first check saw only memory; this one needs the row from the file. All tables come back as
  // one JSON text, so one bad id could spoil every row.
  expect([b.app.rows.isOpen, b.app.rows.callSchedules.all.size]).toEqual([true, 1]);
});

test.each([
  ["gone", rmSync],
  ["empty", truncateSync],
])("rows whose file is %s don't begin anew in silence", async (_, lose) => {
  const { a } = await friends();
  await a.restart();
  // An ordinary restart reports no loss, so the later report comes from the missing content.
  expect(a.app.losses.has("missing_keys")).toBe(false);
  await a.stop();
  lose(pathOf(a));
  await a.start();
  expect([a.app.losses.has("missing_keys"), a.app.rows.isOpen]).toEqual([true, true]);
});

test("rows outlast a full disk and a history that is set aside, but not their chat or a wipe", async () => {
  const [a, b] = await phones(2, { registered: true });
  const peer = idOf(b);
  await a.app.contacts.addContact("Ben", "", peer);
  await a.clock.settle();
  const chat = a.app.conversations.byAccount(peer);
  const pin = a.app.peerKeys.peerSigningKeys.get(peer);
  // Without a real pin here, the comparison after the restart would also hold for two missing
  // ones.
  expect([pin, a.app.contacts.renamedContacts.size]).toEqual([expect.any(String), 1]);
  if (chat) await a.app.conversations.deleteConversation(chat);

  a.disk.fill();
  a.app.handles.learnStatus(peer, "at the sea");
  await expect(a.app.rows.saved()).rejects.toThrow("full");
  a.disk.free();
  // Longer than the 30 seconds after which refused changes are tried again.
  await a.clock.skip(minutes(1));
  // A kill leaves no chance to write on the way out, so the status found later was saved by the
  // retry.
  await a.kill();
  writeFileSync(pathOf(a, historyNames("").main), "no history".repeat(1000));
  await a.start();
  const { contacts, handles, peerKeys } = a.app;
  expect(a.log.findLast((line) => line.includes("store_path"))).toContain('"reset":true');
  expect([peerKeys.peerSigningKeys.get(peer), handles.statusOf(peer)]).toEqual([pin, "at the sea"]);
  expect(contacts.renamedContacts.size).toBe(0);
  expect(readFileSync(pathOf(a)).includes(peer)).toBe(false);

  await a.app.accounts.deleteIdentity();
  await a.clock.settle();
  expect([existsSync(pathOf(a)), a.app.peerKeys.peerSigningKeys.size]).toEqual([false, 0]);
});
