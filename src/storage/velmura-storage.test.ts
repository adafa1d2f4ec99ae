/*
 * Runs the account's file storage on a test phone and checks what stays readable, in memory and on
 * disk, after files are replaced, deleted, wiped, swept or left by a closed account. Some tests
 * write, age or list files directly, behind the storage's back, to set up damage and leftovers or
 * to see what really remains. Restarts bring in the sweep that belongs to a new start.
 */
import { readdirSync, utimesSync } from "node:fs";
import { expect, test } from "vitest";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { hours } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { VelmuraStorage } from "./velmura-storage.ts";

test("a sealed file gives back what was written last", async () => {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const written: { key: string; path: string }[] = [];
  for (const text of ["first", "second", "third"]) {
    written.push(await storage.sealAndWrite("transcripts", "call 1/2.json.enc", utf8(text)));
    const { path, key } = written.at(-1) ?? { path: "", key: "" };
    expect(path).toBe(`${storage.root}/transcripts/call_1_2.json.enc`);
    // The first read opens the file from disk and keeps the bytes, the second is answered from
    // memory. Both must give the new text although the path stays the same.
    for (let time = 0; time < 2; time++)
      expect(fromUtf8((await storage.readSealed(path, key)) ?? utf8(""))).toBe(text);
  }
  // The path now holds "third", sealed with another key, so the first key fails to open it. That
  // is the one failure recorded, which shows that the six reads before went well.
  expect(await storage.readSealed(written[0]?.path ?? "", written[0]?.key)).toBeUndefined();
  expect([...storage.sealedReadFailures]).toEqual(["open_fail"]);
});

test("what is deleted or wiped can't be read any more, not even from memory", async () => {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const a = await storage.sealAndWrite("media", "a.enc", utf8("a"));
  const b = await storage.sealAndWrite("media", "b.enc", utf8("b"));
  // One that is still being read when its file goes.
  const reading = storage.readSealed(a.path, a.key);
  // Deleting evicts the path while the read is under way. `readSealed` then sees that `changes`
  // has moved on and doesn't put its bytes back into memory.
  await storage.deleteSealed(a.path);
  await reading;
  await storage.readSealed(b.path, b.key);
  await storage.wipeAll();
  expect(await storage.readSealed(a.path, a.key)).toBeUndefined();
  expect(await storage.readSealed(b.path, b.key)).toBeUndefined();
  expect([await storage.hasSealed(a.path), await storage.hasSealed(b.path)]).toEqual([false, false]);
  // The wipe took the whole root with it, so the folders are made again before the next write.
  await storage.init();
  await storage.sealAndWrite("media", "c.enc", utf8("c"));
});

test("plain copies never share a file, and don't outlive the next start", async () => {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const { files, jobs } = phone.platform;
  const inOne = await storage.sealAndWrite("media", "a.enc", utf8("in one piece"));
  const plain = `${storage.dirFor("tmp")}/plain`;
  await files.write(plain, utf8("in parts"));
  const inParts = { path: storage.sealedBlobPath("media", "b.enc"), key: "" };
  inParts.key = await jobs.sealFile({ plain, sealed: inParts.path });
  await storage.disposeTmp(plain);

  // All four ask for the same name at once, perhaps in the same millisecond. Creating a file that
  // exists fails, and `newScratchFile` tries the next number.
  const copies = await Promise.all(
    [inOne, inParts, inOne, inParts].map(({ path, key }) => storage.tmpPlainCopy(path, key, "scan.mp4")),
  );
  expect(new Set(copies).size).toBe(4);
  await storage.disposeTmp(copies[0]);
  const texts = copies.slice(1).map(async (path) => fromUtf8(await files.read(path ?? "")));
  expect(await Promise.all(texts)).toEqual(["in parts", "in one piece", "in parts"]);

  // An account that ends meanwhile leaves none behind.
  const ending = new VelmuraStorage(phone.platform, phone.app.slot);
  // The call has passed its check for a closed account before it first waits, so closing now makes
  // it end with nothing instead of throwing "gone".
  const late = ending.tmpPlainCopy(inParts.path, inParts.key, "scan.mp4");
  ending.close();
  expect(await late).toBeUndefined();

  await files.write(inParts.path, utf8("damaged"));
  expect(await storage.tmpPlainCopy(inParts.path, inParts.key, "scan.mp4")).toBeUndefined();
  // Four copies less the disposed one: neither the late nor the damaged attempt left a file.
  expect(readdirSync(storage.dirFor("tmp"))).toHaveLength(3);
  await phone.restart();
  expect(readdirSync(storage.dirFor("tmp"))).toEqual([]);
});

test("sweeping spares what is new or in use, and a backup that may still go on", async () => {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const write = (path: string) => phone.platform.files.write(path, utf8("old"));
  const tmp = storage.dirFor("tmp");
  const age = (path: string, ms: number) => {
    const time = (phone.clock.now() - ms) / 1000;
    utimesSync(path, time, time);
  };
  for (const name of ["old", "new", "velmura-backup-1"]) await write(`${tmp}/${name}`);
  age(`${tmp}/old`, hours(2));
  const { path, key } = await storage.sealAndWrite("media", "a.enc", utf8("a"));
  const playing = (await storage.tmpPlainCopy(path, key, "a.mp4")) ?? "";
  age(playing, hours(2));
  // The result is in bytes: just "old" goes, with its three letters. The playing copy is as old,
  // but still counts as in use.
  expect(await storage.sweepTmpOlderThan(hours(1))).toBe(3);
  expect(await phone.platform.files.stat(playing)).toBeDefined();

  const lock = `${storage.root}/backup.lock`;
  // The younger lock must come first, since both rounds use the same backup file: one hour is
  // within the three that a backup may take, four are not.
  for (const [lockAge, left] of [
    [hours(1), ["velmura-backup-1"]],
    [hours(4), []],
  ] as const) {
    await write(lock);
    age(lock, lockAge);
    await phone.restart();
    expect(readdirSync(tmp)).toEqual(left);
  }
});

test("a closed account writes no more files", async () => {
  const [phone] = await phones(1);
  const { storage } = phone.app;
  const { path, key } = await storage.sealAndWrite("media", "a.enc", utf8("a"));
  await phone.program.restart();
  await expect(storage.sealAndWrite("media", "a.enc", utf8("late"))).rejects.toMatchObject({ code: "gone" });
  // On a closed account this returns without deleting, so the new storage below can still read
  // "a".
  await storage.deleteSealed(path);
  expect(await phone.app.storage.readSealed(path, key)).toEqual(utf8("a"));
});
