/*
 * Checks how archives are padded, parsed and written, from plain arithmetic up to files and
 * databases on disk. The tests of whole archives fill a message database, let an `ArchiveWriter`
 * copy it, and then look at the counts it returns or open the result again with `openMembers`.
 * Damage is staged in between: a disk with little room, random bytes written over the database, or
 * a media file that vanishes or can't be read.
 */
import { randomBytes } from "node:crypto";
import { rmSync } from "node:fs";
import { open, writeFile } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { ArchiveToWrite } from "#platform/archives.ts";
import { databasesIn } from "#platform/node/database.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { archiveMachineIn } from "#platform/node/threads/archive-machine.ts";
import { PlatformError } from "#platform/platform.ts";
import { newMessage } from "#records/message.ts";
import { Drive } from "#test/disk.ts";
import { emptyFolder } from "#test/folder.ts";
import { chat, history, historyKey, person } from "#test/history.ts";
import { beginning, bucketOf, headerIn, overhead, padFor, padKey } from "./container.ts";
import { JsonWalk } from "./json-walk.ts";
import { closeMembers, openMembers } from "./members.ts";
import { ArchiveWriter } from "./write-archive.ts";

const kib = 1024;
const mib = 1024 * kib;

test("sizes tell nothing", () => {
  // Buckets double from 64 KiB up to 16 MiB and go in steps of 16 MiB from there, so 40 MiB
  // becomes 48 and not 64.
  const buckets = [
    [1, 64 * kib],
    [64 * kib + 1, 128 * kib],
    [16 * mib, 16 * mib],
    [16 * mib + 1, 32 * mib],
    [40 * mib, 48 * mib],
  ] as const;
  for (const [length, bucket] of buckets) expect([length, bucketOf(length)]).toEqual([length, bucket]);
  // Only where the key itself has no room, a header stays above its bucket.
  for (const [missing, above] of [
    [64 * kib - 1000, 0],
    [padKey + 1, 0],
    [padKey, padKey],
    [0, 0],
  ] as const) {
    // A plain length that, once sealed, falls short of 64 KiB by `missing`. The key takes 9 bytes:
    // a gap of 10 gets one letter and is filled exactly, while a gap of 9 gets 9 letters and ends
    // 9 above. Without a gap nothing is added.
    const length = 64 * kib - missing - overhead;
    const letters = padFor(length);
    const padded = length + (letters === undefined ? 0 : padKey + letters) + overhead;
    expect([missing, padded]).toEqual([missing, 64 * kib + above]);
  }
});

test("JSON is read the same in whatever pieces it comes", () => {
  const value = {
    a: ["x\\", '"]}', "ü"],
    'k"': { n: -1.5e3, o: null },
    big: "y".repeat(99),
    last: [[], {}, true],
  };
  const bytes = new TextEncoder().encode(` ${JSON.stringify(value, undefined, 1)} `);
  // Pieces of one byte part the two bytes of "ü", and a backslash from what it escapes. 1000 gives
  // the whole text at once.
  for (const size of [1, 2, 7, 64, 1000]) {
    let at = 0;
    const json = new JsonWalk(() => {
      if (at >= bytes.length) return undefined;
      at += size;
      return bytes.slice(at - size, at);
    });
    const read: Record<string, unknown> = {};
    for (const key of json.keys()) {
      // The skipped text is longer than most of the pieces, and `last` comes after it, so a skip
      // that ends at the wrong place would spoil what is read next.
      if (key === "big") json.skip();
      else if (key === "last") {
        const items: unknown[] = [];
        for (const _ of json.elements()) items.push(json.take());
        read[key] = items;
      } else read[key] = json.take();
    }
    const { big: _, ...rest } = value;
    expect(read).toEqual(rest);
  }
  // In turn: no value, no colon, an open string, a list where an object is expected, and a missing
  // last brace, which shows only after the value was taken.
  for (const broken of ['{"a":', '{"a" 1}', '{"a":"x}', "[1", '{"a":1'])
    expect(() => {
      let piece: Uint8Array | undefined = new TextEncoder().encode(broken);
      const json = new JsonWalk(() => {
        const next = piece;
        piece = undefined;
        return next;
      });
      for (const _ of json.keys()) json.take();
    }).toThrow(SyntaxError);
});

/** Two chats, one of which has 300 messages in a megabyte, and what writes them into an archive. */
async function longHistory() {
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const { databases, store } = await history({ databases: databasesIn(files.support) });
  const long = "x".repeat(3000);
  // Together 900,000 letters. With the "hello" of the second chat there are 301 messages.
  const messages = Array.from({ length: 300 }, (_, index) =>
    newMessage(`m${index}`, true, long, index + 1, {}),
  );
  store.seedAll([{ ...chat(person("c1")), messages }, chat(person("c2"), "hello")]);
  store.close();
  const machine = archiveMachineIn(files);
  const state = `${files.documents}/state`;
  const write = async (more: Partial<ArchiveToWrite>) => {
    const db = databases.open("velmura_messages.db", historyKey);
    const job: ArchiveToWrite = {
      key,
      files: [],
      media: true,
      root: files.documents,
      startedAt: 0,
      state: `${state}-new`,
      path: `${files.documents}/archive`,
      fields: { contacts: ["c1", "c2"].map((id) => ({ id, nickname: id })) },
      history: { key: historyKey, slot: "" },
      ...more,
    };
    try {
      return await new ArchiveWriter(machine, db, job).write();
    } finally {
      // Also when the writing fails, as it does on the full disk.
      db.close();
    }
  };
  // One key for all archives of a history, since `readState` gives nothing for a state that
  // another key has sealed.
  const key = toBase64(randomBytes(32));
  return { files, state, write };
}

test("messages for which the disk has no room don't fill it up", async () => {
  const { files, write } = await longHistory();
  // 0.8 MiB is 838,860 bytes, less than the long messages alone take.
  new Drive(files.documents, 0.8 * mib);
  await expect(write({ begins: "0a1b2c3d" })).rejects.toThrow("no room for the archive");
});

test("what lies on a damaged page is left out, and doesn't count as deleted", async () => {
  const { files, state, write } = await longHistory();
  // No filler goes beyond what its place takes.
  const most = 1.5 * mib;
  // 1.5 MiB is no bucket, as those go from 1 to 2 MiB, so this size shows that the filler stopped
  // at the limit. The state goes to `state`, from which the last archive of this test continues.
  expect(await write({ begins: "0a1b2c3d", most, state })).toMatchObject({
    messages: 301,
    size: most,
    unread: 0,
  });

  const path = `${files.support}/velmura_messages.db`;
  const file = await open(path, "r+");
  // Overwrites 4096 bytes at about the middle, on a multiple of 4096: in a file of 1,048,576 bytes
  // they begin at 524,288.
  await file.write(randomBytes(4096), 0, 4096, 4096 * Math.floor((await file.stat()).size / 8192));
  await file.close();
  const { messages: read, unread } = await write({ begins: "4e5f6071" });
  // How many messages are hit depends on how the database has laid them out, so only the sum is
  // certain.
  expect(unread).toBeGreaterThan(0);
  expect(read + unread).toBe(301);
  // Compared with the state from before the damage, the readable messages are the same and the
  // others only count as unread, so there is no change to send.
  expect(await write({ since: state })).toMatchObject({ messages: 0, unread, unchanged: true });
});

test.each([
  ["goes while it is copied", 0],
  ["lies on a damaged part of the disk", 1],
])("a file that %s is left out, and all others are whole", async (_, unread) => {
  const folder = await emptyFolder();
  const files = new NodeFiles(folder);
  await files.prepare();
  const root = `${files.documents}/velmura`;
  await files.makeFolder(`${root}/media`);
  const { databases, store } = await history({ databases: databasesIn(files.support) });
  const names = ["a", "b", "c"];
  const messages = names.map((name, index) =>
    newMessage(name, true, name, index + 1, { mediaKind: "image", mediaPath: `${root}/media/${name}` }),
  );
  store.seedAll([{ ...chat(person("c1")), messages }]);
  // Bodies of 100, 101 and 102 random bytes, so that a mix-up of places or lengths shows.
  const bodies = new Map(names.map((name, index) => [name, randomBytes(100 + index)]));
  for (const [name, body] of bodies) await writeFile(`${root}/media/${name}`, body);

  const db = databases.open("velmura_messages.db", historyKey);
  onTestFinished(() => db.close());
  const machine = archiveMachineIn(files);
  const key = toBase64(randomBytes(32));
  const job: ArchiveToWrite = {
    key,
    files: [],
    media: true,
    root,
    startedAt: 0,
    path: `${files.documents}/archive`,
    fields: { contacts: [{ id: "c1", nickname: "Ann" }] },
    history: { key: historyKey, slot: "" },
  };
  // By then the header is there, which lists all three.
  const open: typeof machine.open = (path, how) => {
    if (!path.endsWith("/b")) return machine.open(path, how);
    // Opening the removed file then fails below. In the other case it opens and has a size, but
    // every read fails, and only this counts as unread.
    if (unread === 0) rmSync(path);
    const read = () => {
      throw new PlatformError("failed", "EIO");
    };
    return { ...machine.open(path, how), read };
  };
  const written = await new ArchiveWriter({ ...machine, open }, db, job).write();
  // The message of the lost file stays. The header alone fills 64 KiB, so with the bytes before it
  // and the two bodies the archive needs the next bucket.
  expect(written).toMatchObject({ messages: 3, files: 2, size: 128 * kib, unread });
  const members = await openMembers(machine, { history: job.history, keys: [key], paths: [job.path] });
  onTestFinished(() => closeMembers(members));
  const [member] = members;
  if (!member) throw new Error("nothing was opened");
  expect(headerIn(member.file)?.place.length).toBe(64 * kib);
  // `Buffer.from` copies the bytes, which are valid only until the next read. That "c" is right
  // shows that its place doesn't depend on the file left out before it.
  const found = member.bodies.map(({ at, len, name }) => [name, Buffer.from(member.file.read(at, len))]);
  expect(found).toEqual(["a", "c"].map((name) => [name, bodies.get(name)]));
});

test("an archive with a header that no device would read isn't begun", () => {
  const longest = 1024 * mib;
  const start = beginning(longest);
  // Only claims to be 2 GiB long: `headerIn` reads just the beginning and compares the length
  // given there with the size.
  const file = { size: 2 * longest, read: () => start, write: () => {}, close: () => {} };
  expect(headerIn(file)?.place.length).toBe(longest);
  expect(() => beginning(longest + 1)).toThrow(expect.objectContaining({ code: "too-long" }));
});
