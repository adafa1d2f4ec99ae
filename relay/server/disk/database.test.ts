/*
 * Tests `openDatabase` directly on files in an empty folder, and then whole relays whose disk
 * gives trouble: an older copy put back, a file of a newer version, a lock that somebody else
 * holds, no room left. The relay tests judge by what devices, callers or the folder show from
 * outside, not by the state of the store.
 */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { expect, test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { minutes, TestClock } from "#test/clock.ts";
import { Disk } from "#test/disk.ts";
import { emptyFolder } from "#test/folder.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { OrgMember } from "#test/org-member.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { openDatabase } from "./database.ts";

test("after an older copy of the relay's folder is put back, new messages arrive once and in order", async () => {
  const { a, b } = await friends();
  const texts = Array.from({ length: 10 }, (_, index) => `message ${index}`);
  // Taken before the first message, so the folder that is put back knows nothing of the first
  // five, though `b` may have them. Ids given out twice would make later texts look like those.
  const putBack = await copyOfRelay(a);
  for (const text of texts.slice(0, 5)) await say(a, b, text);
  await putBack();
  for (const text of texts.slice(5)) await say(a, b, text);
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(texts);
});

test("a file of an earlier version gets the steps that it lacks, and keeps what is in it", async () => {
  const file = join(await emptyFolder(), "x.db");
  const steps = ["CREATE TABLE a (x)", "ALTER TABLE a ADD COLUMN y DEFAULT 2", "CREATE TABLE b (z)"];
  const old = openDatabase(file, steps.slice(0, 1));
  old.exec("INSERT INTO a (x) VALUES (1)");
  old.close();
  // The first round finds one step done and runs the other two. The second finds three and must
  // run none, since adding column `y` again would throw.
  for (let start = 0; start < 2; start++) {
    const db = openDatabase(file, steps);
    const rows = db.prepare("SELECT x, y, (SELECT count(*) FROM b) AS z FROM a").all();
    db.close();
    expect(rows).toEqual([{ x: 1, y: 2, z: 0 }]);
  }
});

test("a file of a newer version stays as it is, and the program says why it ends", async () => {
  const folder = await emptyFolder();
  const file = join(folder, "orgs.db");
  const newer = Array.from({ length: 99 }, (_, n) => `CREATE TABLE t${n} (x)`);
  openDatabase(file, newer).close();
  // Read after the close, which moves what is in the write-ahead log into the file. The bytes stay
  // equal because the count of steps is checked before any setting is written.
  const before = await readFile(file);
  const program = join(programFolder, "dist/node/relay.js");
  for (const more of [[], ["--orgs"]]) {
    const run = promisify(execFile)(process.execPath, [program, "--port", "0", "--data", folder, ...more]);
    // A program that ends with another code than 0 rejects, and the error carries `code` and
    // `stderr`. After a clean end `code` would be undefined, and the test would fail.
    const { code, stderr } = await run.catch((error) => error);
    expect(code).toBe(1);
    expect(stderr).toMatch(/^\S+orgs\.db was written by a newer version of Velmura.*\n$/);
  }
  expect(await readFile(file)).toEqual(before);
});

test("whoever works on a file holds nobody up, and what was refused meanwhile can be tried again", async () => {
  const { clock, relay } = await relayAlone();
  const admin = new OrgMember(relay.url, () => clock.now());
  const other = new Sqlite(join(relay.orgs.folder, "orgs.db"));
  // Takes the write lock from a second connection, as another program would.
  other.exec("BEGIN IMMEDIATE");
  const began = performance.now();
  expect(await admin.create()).toMatchObject({ status: 503, body: { error: "busy" } });
  // Real time, because SQLite doesn't wait by the test clock. The bound lies far below the 10
  // seconds of `handoverMs`, so a relay that still waited that long would fail here.
  expect(performance.now() - began).toBeLessThan(3000);
  // Closing rolls back the open transaction, and so frees the lock.
  other.close();
  expect(await admin.create()).toMatchObject({ status: 201 });
});

test("a full disk gets the room that the relay had put by, which takes it again later", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const faults = vi.fn();
  const relay = await startRelay({ clock, folder, log: faults });
  const disk = new Disk(folder);
  const spare = join(folder, "spare");
  // The relay takes this room only where at least 48,000,000 bytes are free, so the test needs a
  // disk with that much.
  expect((await stat(spare)).size).toBe(16_000_000);
  const somebody = await new PlainDevice(relay.url).signUp();
  disk.fill();
  expect((await somebody.call("POST /api/keys/caps", { caps: ["x"] })).status).toBe(500);
  expect(faults).toHaveBeenCalledOnce();
  expect(existsSync(spare)).toBe(false);
  disk.free();
  await clock.skip(minutes(10));
  expect(existsSync(spare)).toBe(true);
});
