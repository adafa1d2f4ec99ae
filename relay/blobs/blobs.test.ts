/*
 * Tests the relay's blobs over HTTP, and in some cases looks into its folder and database too.
 * They follow a blob from upload in parts, through reading by name, to its end, which comes when
 * its holders have it or its time runs out. The later tests stop and start a relay on the same
 * folder, change its rows or fill its disk. Time in the relay is moved with a test clock, but the
 * ages of files are real ones and are set by hand.
 */
import { appendFileSync } from "node:fs";
import { readdir, utimes } from "node:fs/promises";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { expect, test } from "vitest";
import { mediaChunkSize } from "#crypto/media/media-key.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { days, hours, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { smallDisk } from "#test/small-disk.ts";

test("a large file is there once all of it has come undamaged", async () => {
  const { clock, device, relay } = await relayAlone();
  const a = await device().signUp();
  const sealedChunk = mediaChunkSize + 16;
  // Zeros, but for 30 sevens at the end: 26 are the whole second part and 4 end the first. A range
  // across the boundary can thus be told from its neighbours.
  const bytes = new Uint8Array(4 * sealedChunk + 26).fill(7, -30);
  const digests = [0, 1, 2, 3, 4].map((chunk) =>
    sha256(bytes.subarray(chunk * sealedChunk, (chunk + 1) * sealedChunk)),
  );
  // The size is that of the plain file. Its last 10 bytes are 26 once sealed, which is the length
  // of the fifth chunk. The root is the digest of the five chunk digests in order.
  const file = { ct: "video/mp4", size: 4 * mediaChunkSize + 10, n: 5, root: b64u(sha256(...digests)) };
  const { upload, part_size: size, parts, cap } = (await a.call("POST /api/blobs/v2", file)).body;
  const put = async (part: number, body: Uint8Array) =>
    (await a.call(`PUT /api/blobs/v2/${upload}/parts/${part}`, body)).status;
  const complete = () => a.call(`POST /api/blobs/v2/${upload}/complete`, { cap });

  // A part holds four sealed chunks, so five chunks make two parts.
  expect(parts).toBe(2);
  // The first is one byte short of a full part, and the second has a number beyond the last part.
  expect([await put(1, bytes.subarray(1, size)), await put(3, bytes.subarray(size))]).toEqual([422, 404]);
  expect(await put(1.5, bytes.subarray(size / 2, size * 1.5))).toBe(404);
  // Over a slow line, or on a computer that sleeps, a film takes days.
  for (let part = 0; part < 3; part++) {
    // Three waits of 23 hours make 69, and the upload still takes parts, as each came within a day
    // of the one before.
    expect(await put(1, bytes.subarray(0, size))).toBe(200);
    await clock.jump(hours(23));
  }
  // Part 2 hasn't come yet. A failed completion doesn't end the upload, so the missing part can
  // still follow.
  expect([await put(1, bytes.subarray(0, size)), (await complete()).body.error]).toEqual([200, "bad_root"]);
  // The length is right but the bytes are zeros instead of sevens. The right part then takes their
  // place.
  expect([await put(2, new Uint8Array(26)), (await complete()).body.error]).toEqual([200, "bad_root"]);
  expect((await a.call(`GET /api/b/${cap}`)).status).toBe(404);
  expect([await put(2, bytes.subarray(size)), (await complete()).body]).toEqual([200, { id: cap }]);
  const over = await a.call(`GET /api/b/${cap}`, undefined, { range: `bytes=${size - 5}-${size}` });
  // Six bytes, since both ends count: a zero, the four sevens that end part 1, and the first of
  // part 2.
  expect([...over.body]).toEqual([0, 7, 7, 7, 7, 7]);

  relay.test.limits.mediaBytes = 1000;
  // The declared size is enough to refuse the file, before any part is sent.
  expect((await a.call("POST /api/blobs/v2", file)).body).toEqual({ error: "too_large", max_bytes: 1000 });
});

test("a blob is read by whoever knows its whole name, and goes when all have it or after its time", async () => {
  const { device, clock } = await relayAlone({ oneRequestBytes: 100 });
  const a = await device().signUp();
  const stranger = device();
  const upload = async (query: string) =>
    (await a.call(`POST /api/blobs?content_type=image/png${query}`, new Uint8Array([1, 2, 3, 4]))).body.id;
  const asText = { ciphertext: "AQIDBA==", content_type: "image/png" };
  const shared = await upload("&holders=2");
  // The same four bytes sent as base64 in JSON. Both ways of uploading must read back alike.
  const open = (await a.call("POST /api/blobs", asText)).body.id;

  const read = await stranger.call(`GET /api/b/${shared}`);
  expect([...read.body]).toEqual([1, 2, 3, 4]);
  expect([read.headers.get("x-content-type"), read.headers.get("x-vlm-count")]).toEqual(["image/png", "1"]);
  const ranged = await stranger.call(`GET /api/b/${shared}`, undefined, { range: "bytes=1-2" });
  expect([ranged.status, ...ranged.body]).toEqual([206, 2, 3]);
  const outside = await stranger.call(`GET /api/b/${shared}`, undefined, { range: "bytes=4-9" });
  expect(outside.status).toBe(416);
  expect((await stranger.call(`GET /api/b/${shared.split(".")[0]}.x`)).status).toBe(404);
  expect((await stranger.call(`GET /api/blobs/${shared}`)).status).toBe(401);
  for (const name of [shared, open]) expect((await a.call(`GET /api/blobs/${name}`)).body).toEqual(asText);

  const has = async (marks: { a: string; d: string; n: number }) => {
    await stranger.call(`POST /api/b/${shared}/got`, marks);
    return (await stranger.call(`GET /api/b/${shared}`)).status;
  };
  // One of two holders is done here. Account two names two devices, so its phone counts once
  // however often it calls, and only its laptop makes the blob go at once.
  expect(await has({ a: "one", d: "its phone", n: 1 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its laptop", n: 2 })).toBe(404);

  // One member of a group could say it for all of them.
  const forThree = await upload("&holders=3");
  const reads = async () => (await stranger.call(`GET /api/b/${forThree}`)).status;
  const claim = (a: string) => stranger.call(`POST /api/b/${forThree}/got`, { a, d: "a phone", n: 1 });
  // Three claims reach the number of holders, but with three the blob isn't dropped at once. It
  // stays for a week, so that a member who was spoken for can still fetch it.
  for (const account of ["one", "two", "three"]) await claim(account);
  await clock.jump(hours(24 * 6.9));
  // Neither a fourth claim nor a read starts the week again: the blob is there after 6.9 days and
  // gone after 7.1.
  await claim("four");
  expect(await reads()).toBe(200);
  await clock.jump(hours(24 * 0.2));
  expect(await reads()).toBe(404);

  // The open blob was last touched at its upload, 307.1 days ago by now. This read carries it over
  // the next 300 days, but not the 366 after them.
  await clock.jump(hours(24 * 300));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(200);
  await clock.jump(hours(24 * 300));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(200);
  await clock.jump(hours(24 * 366));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(404);

  // What is needed for a week stays no longer, however often it is read.
  const brief = await upload("&weeks=1");
  const isThere = async () => (await stranger.call(`GET /api/b/${brief}`)).status;
  await clock.jump(hours(24 * 6.9));
  expect(await isThere()).toBe(200);
  // The read at 6.9 days would have put off the end of an ordinary blob. Here 7.1 days are the end
  // all the same.
  await clock.jump(hours(24 * 0.2));
  expect(await isThere()).toBe(404);

  expect((await a.call("POST /api/blobs", new Uint8Array(101))).body).toEqual({
    error: "too_large",
    max_bytes: 100,
  });
  // However much it is: "too large" would be for good.
  expect((await stranger.call("POST /api/blobs", new Uint8Array(2_000_000))).status).toBe(401);
  // The escapes stand for a carriage return and a line feed. The type is sent back in a header,
  // where these would end the line.
  expect((await a.call("POST /api/blobs?content_type=a%0d%0ab", new Uint8Array(1))).body.error).toBe(
    "bad_type",
  );
});

test("whoever got an envelope late can be away before its media have come, but nobody keeps them for good", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const upload = async () => (await a.call("POST /api/blobs?holders=2", new Uint8Array(4))).body.id;
  const begun = await upload();
  const queued = await upload();
  // Asking for the first byte is enough to count as having begun. The devices that ask haven't
  // signed up.
  const first = { range: "bytes=0-0" };
  const begin = async (name: string) => (await device().call(`GET /api/b/${name}`, undefined, first)).status;
  await clock.jump(days(29));
  expect(await begin(begun)).toBe(206);
  await clock.jump(days(59));
  // Day 88. The queued blob has waited since its upload without a single read.
  expect([await begin(begun), await begin(queued)]).toEqual([206, 206]);
  const further: number[] = [];
  for (let month = 0; month < 12; month++) {
    await clock.jump(days(30));
    further.push(await begin(begun));
  }
  // The reads fall on day 118 and each 30 days after. The ninth, on day 358, still succeeds and
  // the tenth, on day 388, doesn't, though the blob was read a month before.
  expect(further).toEqual([...Array(9).fill(206), ...Array(3).fill(404)]);
});

test("media that a relay took on a file of the first ones don't stay for a year after its update", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const before = await startRelay({ clock, folder });
  const a = await new PlainDevice(before.url, undefined, () => clock.now()).signUp();
  const name = (await a.call("POST /api/blobs?holders=3", new Uint8Array(4))).body.id;
  // The relay must have let go of the database before its tables are changed from outside.
  await before.stop();
  const db = new Sqlite(join(folder, "relay.db"));
  // Gives the table its earlier shape. The right-hand sides of an UPDATE are read before anything
  // is set, so the two columns change places without a third.
  db.exec(`ALTER TABLE blobs RENAME latest TO weeks; UPDATE blobs SET weeks = until, until = weeks;
    PRAGMA application_id = 1`);
  db.close();

  const { url } = await startRelay({ clock, folder });
  const b = new PlainDevice(url, undefined, () => clock.now());
  const statuses: number[] = [];
  // Two waits of 89 days are each ended by a read. The blob is gone after 91 days without one, on
  // day 269, well short of a year.
  for (const wait of [89, 89, 91]) {
    await clock.jump(days(wait));
    statuses.push((await b.call(`GET /api/b/${name}`)).status);
  }
  expect(statuses).toEqual([200, 200, 404]);
});

test("what waits can still be fetched from a relay whose disk is full", async ({ skip }) => {
  const folder = await smallDisk(8_000_000);
  // Where no small disk can be had, the test is skipped rather than failed.
  if (!folder) return skip();
  const clock = new TestClock();
  const limits = { filesSpareBytes: 0, messagesSpareBytes: 1 };
  const relay = await startRelay({ clock, folder, limits });
  const a = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const name = (await a.call("POST /api/blobs?holders=2", new Uint8Array([1, 2]))).body.id;
  await clock.jump(days(29));
  const more = new Uint8Array(4096);
  // The loop ends only when an append throws, so the disk is surely full before the blob is read.
  // Reading can put off a blob's end, which takes a write, but the bytes must come even if that
  // can't be stored.
  expect(() => {
    for (;;) appendFileSync(join(folder, "more"), more);
  }).toThrow("ENOSPC");
  expect([...(await a.call(`GET /api/b/${name}`)).body]).toEqual([1, 2]);
});

test("a part that comes again takes the place of the first, and what everybody has leaves no file", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const size = 4 * (mediaChunkSize + 16);
  // The pattern repeats after 251 bytes, so a part that is swapped or shifted shows when the whole
  // is compared.
  const bytes = new Uint8Array(size + 26).map((_, index) => index % 251);
  const chunks = [0, 1, 2, 3, 4].map((n) => sha256(bytes.subarray((n * size) / 4, ((n + 1) * size) / 4)));
  const file = { ct: "video/mp4", size: 4 * mediaChunkSize + 10, n: 5, root: b64u(sha256(...chunks)) };
  const { upload, cap } = (await a.call("POST /api/blobs/v2", { ...file, holders: 1 })).body;
  const files = () => readdir(relay.blobs.files.folder);
  const last = () => a.call(`PUT /api/blobs/v2/${upload}/parts/2`, bytes.subarray(size));
  await last();
  const [before = ""] = await files();
  await last();
  // Exactly one file may be left, under another name than the first. It is polled for, as the old
  // file may go after the answer has been sent.
  await expect.poll(files).toEqual([expect.not.stringContaining(before)]);
  // The first part comes after the second: the order of arrival doesn't matter.
  await a.call(`PUT /api/blobs/v2/${upload}/parts/1`, bytes.subarray(0, size));
  expect((await a.call(`POST /api/blobs/v2/${upload}/complete`, { cap })).status).toBe(201);
  const isWhole = (read: Uint8Array) => Buffer.compare(read, bytes) === 0;
  expect(isWhole((await a.call(`GET /api/b/${cap}`)).body)).toBe(true);
  expect(isWhole(Buffer.from((await a.call(`GET /api/blobs/${cap}`)).body.ciphertext, "base64"))).toBe(true);
  const over = await a.call(`GET /api/b/${cap}`, undefined, { range: `bytes=${size - 2}-${size + 1}` });
  expect([...over.body]).toEqual([...bytes.subarray(size - 2, size + 2)]);

  // The one holder has one device, so this single call finishes the blob, and the files of both
  // parts go.
  await a.call(`POST /api/b/${cap}/got`, { a: "one", d: "its phone", n: 1 });
  await expect.poll(files).toEqual([]);
});

test("a file that no row names stays for a week, in which the right database may be put back", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const start = () => startRelay({ clock, folder });
  let relay = await start();
  const a = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const name = (await a.call("POST /api/blobs", new Uint8Array([1, 2]))).body.id;
  // Refused once it has come.
  expect((await a.call("POST /api/blobs?content_type=a%0d%0ab", new Uint8Array(1))).status).toBe(422);
  const { files } = relay.blobs;
  // Only the good upload has left a file. The refused one was cleared away.
  const [file = "", ...more] = await readdir(files.folder);
  expect(more).toEqual([]);
  const restart = async () => {
    await relay.stop();
    relay = await start();
    // A relay that starts again may have another address, so the device has to be told.
    a.relay = relay.url;
  };
  const age = async () => {
    // File times come from the computer's clock, not the test clock. Eight days is safely past the
    // week.
    const weekAgo = Date.now() / 1000 - 8 * 24 * 3600;
    for (const name of await readdir(files.folder)) await utimes(join(files.folder, name), weekAgo, weekAgo);
  };
  const row = relay.store.get<{ blob: string }>("SELECT blob FROM blob_parts");
  // The file looks eight days old while its row still names it. If that age alone counted, the
  // first restart without the row would delete it.
  await age();
  // An older copy knows nothing of it.
  relay.store.run("UPDATE blob_parts SET file = 'x'");
  await restart();
  expect((await a.call(`GET /api/b/${name}`)).status).toBe(404);
  await restart();
  // Two restarts without its row have left the file in place, so naming it again is enough to
  // bring the blob back.
  relay.store.run("UPDATE blob_parts SET file = ? WHERE blob = ?", file, row?.blob ?? "");
  await restart();
  expect([...(await a.call(`GET /api/b/${name}`)).body]).toEqual([1, 2]);
  relay.store.run("UPDATE blob_parts SET file = 'x'");
  await restart();
  // The restart before this found the file without a row, and the week runs from there. Only now
  // does its age count, and the next start deletes it.
  await age();
  await restart();
  expect(await readdir(files.folder)).toEqual([]);
});
