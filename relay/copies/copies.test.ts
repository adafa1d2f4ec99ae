/*
 * Runs whole copies and put-backs on real folders, mostly against relays started for the test, and
 * checks what is said, which copies stay and what lies in the folders afterwards. A test usually
 * makes a relay with signed-up devices, calls `copyRelay` once per pretended night, and then puts
 * the result back or reads the folder. Two tests run the built program as a child that kills
 * itself midway, and two need a small disk and skip without one. The last feeds `staysOf` made-up
 * dates and touches no disk.
 */
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { Disk } from "#test/disk.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { startRelay } from "#test/relay.ts";
import { smallDisk } from "#test/small-disk.ts";
import { type Copy, staysOf } from "./copies-folder.ts";
import { copyRelay } from "./copy.ts";
import { putBackRelay } from "./put-back.ts";

/**
 * The built program, not the sources: a SIGKILL has to hit a process other than the test's own, so
 * a build must be there before these tests run.
 */
const relayProgram = join(programFolder, "dist/node/relay.js");

/**
 * `accounts` must be at least 1. With 0, `one` would be undefined, and the cast hides that from
 * the type checker.
 */
async function relayWith({ accounts = 1 } = {}) {
  const folder = await emptyFolder();
  const to = await emptyFolder();
  const relay = await startRelay({ folder });
  const people: PlainDevice[] = [];
  for (let count = 0; count < accounts; count++) people.push(await new PlainDevice(relay.url).signUp());
  const [one] = people as [PlainDevice];
  return { folder, to, relay, people, one };
}

/**
 * A recursive listing also gives the folders of two characters. Their names are shorter than 10,
 * while a file such as `ab/ab12…` has 67, so the length tells them apart. Sorted, two listings can
 * be compared.
 */
const contentsIn = async (to: string) =>
  (await readdir(join(to, "contents"), { recursive: true })).filter((name) => name.length > 10).sort();

test("what is copied beside a running relay goes on elsewhere: accounts, waiting texts and photos", async () => {
  const { folder, to, relay, people, one } = await relayWith({ accounts: 2 });
  const photo = (await one.call("POST /api/blobs", new Uint8Array([1, 2, 3]))).body.id;
  const lane = await one.lane();
  await lane.push("sealed:send", { to: one.account.id, ciphertext: "waits" });
  expect(await copyRelay(folder, to)).toMatch(/^Copied 2 accounts and \d+ files on \d+ \w+ \d{4}, to /);
  await relay.stop();

  const elsewhere = join(await emptyFolder(), "new/home");
  expect(await putBackRelay(elsewhere, to)).toMatch(/with 2 accounts and \d+ files\.$/);
  const next = await startRelay({ folder: elsewhere });
  for (const device of people) device.relay = next.url;
  expect((await people[1]?.signIn())?.status).toBe(200);
  expect([...(await one.call(`GET /api/b/${photo}`)).body]).toEqual([1, 2, 3]);
  expect((await (await one.connect()).hears("message:new"))[0]).toMatchObject({ ciphertext: "waits" });
});

test("a photo takes room once for all copies, and none once the last copy of it goes", async () => {
  const { folder, to, relay, one } = await relayWith();
  const { id } = (await one.call("POST /api/blobs?holders=1", new Uint8Array([1, 2, 3]))).body;
  await copyRelay(folder, to);
  const first = await contentsIn(to);
  await copyRelay(folder, to);
  expect(await contentsIn(to)).toEqual(first);

  await one.call(`POST /api/b/${id}/got`, { a: "one", d: "its phone", n: 1 });
  await expect.poll(() => readdir(relay.blobs.files.folder)).toEqual([]);
  // With the two copies above this makes nine. When all are of one month, its newest is already
  // among the latest seven, so nothing more stays and the two that list the photo go.
  for (let night = 0; night < 7; night++) await copyRelay(folder, to);
  const copies = (await readdir(to)).filter((name) => /^\d/.test(name));
  expect(copies).toHaveLength(7);
  // Fewer, not none: contents that a later copy also lists stay under the same digest.
  expect((await contentsIn(to)).filter((digest) => first.includes(digest)).length).toBeLessThan(first.length);
});

test("a relay that has begun anew pushes no good copy out, which then comes back by itself", async () => {
  const { to, one, ...lost } = await relayWith({ accounts: 2 });
  await copyRelay(lost.folder, to);
  const empty = await emptyFolder();
  const relay = await startRelay({ folder: empty });
  // Each copy is made and kept, and still rejects: 0 * 2 < 2 makes it doubtful. Nine are more than
  // the seven that stay, so the good copy would be pushed out if doubtful ones counted among the
  // same seven.
  for (let night = 0; night < 9; night++)
    await expect(copyRelay(empty, to)).rejects.toThrow(/^Copied 0 accounts.*has 2 accounts/s);
  await expect(putBackRelay(empty, to)).rejects.toThrow("A relay runs on");
  await relay.stop();

  const said = await putBackRelay(empty, to);
  expect(said).toMatch(/with 2 accounts.*What was there lies in (\S+)\. .*has only 0 accounts/s);
  one.relay = (await startRelay({ folder: empty })).url;
  expect((await one.signIn()).status).toBe(200);
  // Naming the file of a copy takes just that one, doubtful or not. Naming the folder, as above,
  // prefers the newest sound one.
  const named = join(to, (await readdir(to)).filter((name) => /^\d/.test(name)).at(-1) ?? "");
  expect(await putBackRelay(await emptyFolder(), named)).toContain("with 0 accounts");
}, 90_000);

test("on a full disk the oldest copies give way, but never the newest sound one, nor any for a doubtful one", async ({
  skip,
}) => {
  const to = await smallDisk(5_000_000);
  if (!to) return skip();
  const { folder, one } = await relayWith({ accounts: 2 });
  const post = (length: number) => one.call("POST /api/blobs", new Uint8Array(length).fill(length));
  const names = async () => (await readdir(to)).filter((name) => /^\d/.test(name));
  let said = "";
  // The length differs each night, so each photo has a digest of its own and needs new room. The
  // loop ends with the first copy for which an older one had to go.
  for (let night = 0; !said.includes("The disk was full, so the copy of"); night++) {
    await post(400_000 + night);
    said = await copyRelay(folder, to);
  }
  // With a single sound copy the next steps would prove nothing, since that one stays in any case.
  const sound = await names();
  expect(sound.length).toBeGreaterThan(1);

  const anew = await emptyFolder();
  await startRelay({ folder: anew });
  // This relay has no accounts, so its copy is doubtful. `giveWay` then finds nothing that may go,
  // and the error of the full disk comes through.
  await writeFile(join(anew, "corpus.json"), new Uint8Array(3_000_000));
  await expect(copyRelay(anew, to)).rejects.toThrow(/ENOSPC|full/);
  expect(await names()).toEqual(sound);

  // Too big to fit beside the newest copy. Each failed try deletes the oldest sound copy and
  // starts again, until only the newest is left and the error is thrown.
  await post(4_000_000);
  await expect(copyRelay(folder, to)).rejects.toThrow(/ENOSPC|full/);
  expect(await names()).toHaveLength(1);
  const [newest = ""] = /2 accounts and \d+ files/.exec(said) ?? [];
  // `$` allows no further line, so a note about files that can't be read would fail this too.
  expect(await putBackRelay(await emptyFolder(), to)).toMatch(new RegExp(`with ${newest}\\.$`));
});

test("what a killed copy leaves takes no room from the next one", async ({ skip }) => {
  const to = await smallDisk(9_000_000);
  if (!to) return skip();
  const { folder, one } = await relayWith();
  await one.call("POST /api/blobs", new Uint8Array(5_000_000));
  // Loaded before the program, this wraps `rename` and kills the process once the photo has moved
  // into `contents`, before any list names it. `syncBuiltinESMExports` is needed for named imports
  // to see the wrapper. Two files of 5,000,000 bytes don't fit on 9,000,000, so the next copy must
  // clear this one first.
  const killed = `import fs from "node:fs"; import { syncBuiltinESMExports } from "node:module";
    const move = fs.promises.rename;
    fs.promises.rename = async (from, to) => {
      await move(from, to);
      if (fs.statSync(to).size === 5_000_000) process.kill(process.pid, "SIGKILL");
    };
    syncBuiltinESMExports();`;
  const args = ["--import", `data:text/javascript,${encodeURIComponent(killed)}`, relayProgram];
  const { signal } = spawnSync(process.execPath, [...args, "--data", folder, "--copy", to]);
  expect(signal).toBe("SIGKILL");
  expect(await copyRelay(folder, to)).toContain("Copied 1 account");
});

test("where something is missing, full or damaged, all stays as it was", async () => {
  const { folder, to, relay } = await relayWith();
  const nothing = await emptyFolder();
  const gone = join(folder, "../velmura-gone");
  const inside = join(folder, "copies");
  await mkdir(inside);
  await expect(copyRelay(nothing, to)).rejects.toThrow("There is no relay in");
  await expect(copyRelay(folder, gone)).rejects.toThrow("There is no folder");
  await expect(copyRelay(folder, inside)).rejects.toThrow("lies in the relay's own folder");
  expect([existsSync(gone), await readdir(to)]).toEqual([false, []]);

  await copyRelay(folder, to);
  const before = await readdir(to, { recursive: true });
  // A changed size or time makes the next copy take this file again, so it has to write to the
  // full disk.
  await writeFile(join(folder, "corpus.json"), "{}");
  const disk = new Disk(to);
  disk.fill();
  await expect(copyRelay(folder, to)).rejects.toThrow("ENOSPC");
  disk.free();
  expect(await readdir(to, { recursive: true })).toEqual(before);

  await relay.stop();
  const files = await readdir(folder, { recursive: true });
  for (const from of [nothing, gone])
    await expect(putBackRelay(folder, from)).rejects.toThrow(/There is no.* so all stays as it is/);
  // This damages the databases in the copy too. Unlike sealed files, they are never linked from
  // the relay's folder, so the put-back stops before anything is swapped.
  for (const digest of await contentsIn(to)) await writeFile(join(to, "contents", digest), "damaged");
  await expect(putBackRelay(folder, to)).rejects.toThrow("damaged in this copy, so all stays as it is");
  expect(await readdir(folder, { recursive: true })).toEqual(files);
});

test.each([1, 5, 10])(
  "a power cut after %i moves of a put-back leaves no relay that is half of each, and it can be done again",
  async (moves) => {
    const { folder, to, relay } = await relayWith();
    // Where the folder is a disk of its own, the system keeps this there, and only root can look into it.
    await mkdir(join(folder, "lost+found"));
    await copyRelay(folder, to);
    await relay.stop();
    // Counts the calls of `renameSync`, with which `swap` moves things, and kills the process
    // right after the chosen one. `relay.db` is moved away first and in last, so it must be
    // missing at each of these points.
    const cut = `import fs from "node:fs"; import { syncBuiltinESMExports } from "node:module";
      const move = fs.renameSync; let left = ${moves};
      fs.renameSync = (...way) => { move(...way); if (--left === 0) process.kill(process.pid, "SIGKILL"); };
      syncBuiltinESMExports();`;
    const args = ["--import", `data:text/javascript,${encodeURIComponent(cut)}`, relayProgram];
    const { signal } = spawnSync(process.execPath, [...args, "--data", folder, "--put-back", to]);
    expect([signal, existsSync(join(folder, "relay.db"))]).toEqual(["SIGKILL", false]);
    expect(await putBackRelay(folder, to)).toContain("with 1 account");
    expect(await readdir(folder)).toContain("lost+found");
  },
);

test("the latest seven stay, and the newest of each month for a year, whatever doubtful ones come after", () => {
  // Newest first, by `unshift`, because `staysOf` goes by the order of the array and not by
  // `number`.
  const copies: Copy[] = [];
  const add = (day: Date, isDoubtful = false) => {
    const name = `${day.toISOString().slice(0, 10)}_033000`;
    copies.unshift({ name, number: copies.length, accounts: 4, isDoubtful });
  };
  for (let day = 0; day < 500; day++) add(new Date(Date.UTC(2026, 0, 1 + day)));
  const stay = () => [...staysOf(copies)].map(({ name }) => name.slice(0, 10));
  const months = ["2027-04-30", "2027-03-31", "2027-02-28", "2027-01-31", "2026-12-31", "2026-11-30"];
  const sound = stay();
  expect(sound.slice(0, 7)).toEqual([15, 14, 13, 12, 11, 10, "09"].map((day) => `2027-05-${day}`));
  // The newest of May 2027 is the 15th, already among the seven, and a Set keeps it once. Of the
  // 13 months, twelve are added, from April 2027 back to May 2026.
  expect(sound.slice(7, 13)).toEqual(months);
  expect(sound.at(-1)).toBe("2026-05-31");
  for (let day = 0; day < 60; day++) add(new Date(Date.UTC(2027, 5, 1 + day)), true);
  expect(stay()).toEqual([...sound, ...copies.slice(0, 7).map(({ name }) => name.slice(0, 10))]);
});
