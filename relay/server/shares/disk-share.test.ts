/*
 * Checks who is refused room on the disk, and that a refusal harms neither other lines nor what
 * comes later. A share is a fraction of the free space, so the tests divide a number of bytes by
 * what statfs reports. A reserve of MAX_SAFE_INTEGER acts as a full disk, since no disk has that
 * much free. Callers pick their line through a forwarded address. Without room an HTTP call gets
 * 507, whereas a sealed lane is closed unanswered.
 */
import { statfsSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { mediaChunksOf } from "#crypto/media/media-key.ts";
import { TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { PublicUser } from "#test/zidure/public-user.ts";

test("a line that has taken its share of the disk leaves the others theirs, and uploads count when they begin", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const { bavail, bsize } = statfsSync(relay.zidure.folder);
  // Ten megabytes a day for each line.
  relay.limits.diskShare = 10_000_000 / (bavail * bsize);
  const from = (address: string) => ({ "x-forwarded-for": address });
  const send = async (address: string) =>
    (await a.call("POST /api/blobs", new Uint8Array(4_000_000), from(address))).status;
  const begin = async (address: string) => {
    // This only announces a file and sends none of its content, yet the full size has to count at
    // once.
    const film = { ct: "video/mp4", size: 4_000_000, n: 4, root: "x" };
    return (await a.call("POST /api/blobs/v2", film, from(address))).status;
  };
  // These three addresses share their first 64 bits and count as one line: 4 and 4 million bytes
  // fit into ten million, and another 4 would make twelve.
  expect([await send("2001:db8::1"), await begin("2001:db8::2"), await begin("2001:db8::3")]).toEqual([
    201, 201, 507,
  ]);
  expect([await send("2001:db8:0:1::1"), await send("192.0.2.7")]).toEqual([201, 201]);
});

test("somebody who has a whole network of lines leaves others room on the disk", async () => {
  const { device, relay } = await relayAlone({ mediaBytes: Number.MAX_SAFE_INTEGER, filesSpareBytes: 0 });
  const a = await device().signUp();
  const { bavail, bsize } = statfsSync(relay.zidure.folder);
  const begin = async (address: string, part: number) => {
    const size = Math.floor(part * bavail * bsize);
    const film = { ct: "video/mp4", size, n: mediaChunksOf(size), root: "x" };
    return (await a.call("POST /api/blobs/v2", film, { "x-forwarded-for": address })).status;
  };
  // Both parts together are 0.97 of the free space, so the disk itself would hold them. The second
  // is refused because its line shares the first 48 bits with the one that took 0.85. The next
  // address differs within those bits and gets the same 0.12.
  expect([await begin("2001:db8::1", 0.85), await begin("2001:db8:0:1::1", 0.12)]).toEqual([201, 507]);
  expect(await begin("2001:db8:1::1", 0.12)).toBe(201);
});

test("on a full disk a message gets no answer, so that it is sent again, and what needs no room goes on", async () => {
  const { device, relay } = await relayAlone({ messagesSpareBytes: Number.MAX_SAFE_INTEGER });
  const a = await device().signUp();
  const line = await a.connect();
  const lane = await a.lane();
  const say = (more = {}) => lane.push("sealed:send", { to: a.account.id, ciphertext: "x", ...more });
  expect((await say({ ephemeral: true })).status).toBe("ok");
  await line.hears("message:new");
  const answered = say();
  // A reply would win the race with an object and fail here. Undefined means that the lane closed
  // first, which is what makes a client send again.
  expect(await Promise.race([answered, lane.closed])).toBeUndefined();
  relay.limits.messagesSpareBytes = 0;
  expect((await (await a.lane()).push("sealed:send", { to: a.account.id, ciphertext: "x" })).status).toBe(
    "ok",
  );
  relay.limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  expect((await a.call("POST /api/blobs", new Uint8Array(1))).status).toBe(507);
  expect((await device().call("POST /api/register", device().bundle())).status).toBe(507);
});

test("whoever runs the relay is told that its disk has no room for messages", async () => {
  const clock = new TestClock();
  const remind = vi.fn();
  const limits = { messagesSpareBytes: Number.MAX_SAFE_INTEGER };
  const relay = await startRelay({ clock, folder: await emptyFolder(), limits, remind });
  relay.look();
  expect(remind).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/nobody can send anything/));
});

test("nobody gets the first half of a batch that found no room for the rest, or loses what comes next", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const line = await a.connect();
  const { bavail, bsize } = statfsSync(relay.zidure.folder);
  // A thousand bytes for each line.
  relay.limits.diskShare = 1000 / (bavail * bsize);
  const to = a.account.id;
  const lane = await device("192.0.2.1").lane();
  const items = [
    { to, ciphertext: "half" },
    { to, ciphertext: "x".repeat(5000) },
  ];
  // Not awaited, since no reply comes. The first item would fit into the thousand bytes and the
  // second doesn't, so both have to be undone.
  void lane.push("sealed:send_batch", { items });
  await lane.closed;
  await (await device("192.0.2.2").lane()).push("sealed:send", { to, ciphertext: "next" });
  // The list must hold exactly one message, so a delivered "half" would fail this as surely as a
  // lost "next".
  expect(await line.hears("message:new")).toMatchObject([{ ciphertext: "next" }]);
});

test("long posts and reports take of the share of their line", async () => {
  const { clock, device, relay } = await relayAlone();
  const ana = new PublicUser(await device("192.0.2.1").signUp(), () => clock.now());
  await ana.create("ana");
  const { bavail, bsize } = statfsSync(relay.zidure.folder);
  // Half a megabyte for each line.
  relay.limits.diskShare = 500_000 / (bavail * bsize);
  // Nine combining accents of two bytes each and the letter make 19 bytes that read as one
  // character. The body is thus 19,990 characters long but 379,810 bytes: one post fits into half
  // a megabyte, two don't.
  const body = `a${"\u0301".repeat(9)}`.repeat(19_990);
  const statuses = [];
  for (let post = 0; post < 2; post++)
    statuses.push((await ana.post(ana.id, { body, form: "chapter" })).status);
  expect(statuses).toEqual([201, 507]);

  const eve = new PublicUser(await device("192.0.2.2").signUp(), () => clock.now());
  const { id } = (await ana.thread(ana.id))[0] ?? {};
  const report = { reason: "spam", note: "x".repeat(300_000) };
  const reports = [];
  // The reporter has a line of her own, so the posts above take nothing from it. Her first note of
  // 300,000 bytes fits, and the second would make 600,000.
  for (const path of ["/report", `/posts/${id}/report`])
    reports.push((await eve.in(ana.id, `POST ${path}`, report)).status);
  expect(reports).toEqual([200, 507]);
});

test("whoever says of a file that they have it takes of the share of their line, and the last one always may", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const upload = (holders: number) => a.call(`POST /api/blobs?holders=${holders}`, new Uint8Array(1));
  const { body: shared } = await upload(2);
  const { body: endless } = await upload(1_000_000);
  const { body: all } = await upload(3);
  const got = async ({ id }: { id: string }, mark: string) =>
    (await device("192.0.2.1").call(`POST /api/b/${id}/got`, { a: mark, d: "d", n: 1 })).status;
  expect(await got(shared, "one")).toBe(200);
  for (const mark of ["one", "two", "three"]) expect(await got(all, mark)).toBe(200);
  relay.limits.messagesSpareBytes = Number.MAX_SAFE_INTEGER;
  // One of a million holders needs room to be remembered and gets 507. The second of two is the
  // last, so the call succeeds on a full disk and the file goes at once, which is why the repeated
  // call finds nothing.
  expect([await got(endless, "one"), await got(shared, "two"), await got(shared, "two")]).toEqual([
    507, 200, 404,
  ]);
  // Everybody has this one already, and it stays for another week.
  expect(await got(all, "four")).toBe(507);
});
