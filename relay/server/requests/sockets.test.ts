/*
 * Damages single pages of a relay's SQLite file and checks that the work which needs them fails
 * while the rest goes on. A first relay fills a folder and is stopped, pages are overwritten, and
 * a second relay starts on the same folder and clock. The stop has to come before the damage,
 * since a running relay could still write to the file or answer from pages it has in memory.
 */
import { open } from "node:fs/promises";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { expect, test } from "vitest";
import { hours, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { Line } from "#test/plain/plain-line.ts";
import { startRelay } from "#test/relay.ts";

/** Overwrites the first page of a table or an index. */
async function damage(folder: string, name: string): Promise<void> {
  const path = join(folder, "relay.db");
  const db = new Sqlite(path);
  const pageSize = Number(db.pragma("page_size", { simple: true }));
  const page = db.prepare("SELECT rootpage FROM sqlite_master WHERE name = ?").pluck().get(name);
  db.close();
  const file = await open(path, "r+");
  // SQLite numbers its pages from 1, so with pages of 4096 bytes root page 3 starts at byte 8192.
  // No b-tree page may begin with 0xff, so reading this one fails as malformed.
  await file.write(Buffer.alloc(pageSize, 0xff), 0, pageSize, (Number(page) - 1) * pageSize);
  await file.close();
}

test.each(["sqlite_autoindex_tokens_1", "devices", "envelopes_of_device"])(
  "where the page of %s is damaged, who needs it is refused, and the relay goes on",
  async (name) => {
    const clock = new TestClock();
    const folder = await emptyFolder();
    const first = await startRelay({ clock, folder });
    const a = await new PlainDevice(first.url).signUp();
    await first.stop();
    await damage(folder, name);

    const logged: string[] = [];
    const relay = await startRelay({ clock, folder, log: (what, error) => logged.push(`${what}: ${error}`) });
    a.relay = relay.url;
    const path = `socket/websocket?token=${a.token}`;
    // A fault in the token lookup refuses the upgrade with a 500 and leaves no line, whereas one
    // during the join closes the open socket without a reply. So the line is optional below, and
    // the test waits for the close instead of the push.
    const line = await Line.open(`${relay.url}/${path}`, `queue:${a.account.id}`).catch(() => undefined);
    void line?.push("phx_join", { device_id: a.id, device_token: a.deviceToken });
    await line?.closed;
    expect(logged.join()).toContain("malformed");
    const lane = await new PlainDevice(relay.url).lane();
    expect(lane.joining.status).toBe("ok");
  },
);

test("a damaged page costs those who need it an error, and neither a start nor what others write meanwhile", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const first = await startRelay({ clock, folder });
  const a = await new PlainDevice(first.url).signUp();
  expect((await a.call("POST /api/blobs", new Uint8Array(9))).status).toBe(201);
  await first.stop();
  for (const name of ["sqlite_autoindex_tokens_1", "files_of_blobs", "sqlite_sequence"])
    await damage(folder, name);

  const { store, url } = await startRelay({ clock, folder, log: () => {} });
  a.relay = url;
  // The fault comes before the body has.
  expect((await a.call("POST /api/blobs", new Uint8Array(1_000_000))).status).toBe(500);
  expect((await new PlainDevice(url).call("GET /api/health")).status).toBe(200);
  // The value is random, so that the two writes don't collide. The failing read stands between
  // them, and onDisk must still resolve afterwards.
  const write = () => store.run("INSERT INTO gone_accounts VALUES (hex(randomblob(9)), NULL)");
  write();
  expect(() => store.get("SELECT 1 FROM tokens WHERE digest = x'00'")).toThrow("malformed");
  write();
  await store.onDisk();
});

test("a damaged page keeps nothing else from being swept", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const first = await startRelay({ clock, folder });
  const a = await new PlainDevice(first.url).signUp();
  await (await a.lane()).push("sealed:send", { to: a.account.id, ciphertext: "x" });
  await first.stop();
  for (const name of ["blobs_by_end", "links_by_end"]) await damage(folder, name);
  const logged: string[] = [];
  const relay = await startRelay({ clock, folder, log: (what) => logged.push(what) });
  // 721 hours are thirty days and one hour. The two damaged indexes account for the two logged
  // failures, and the letter must be gone all the same.
  await clock.jump(hours(721));
  expect(relay.store.get("SELECT count(*) AS n FROM letters")).toEqual({ n: 0 });
  expect(logged).toEqual(["sweep", "sweep"]);
});
