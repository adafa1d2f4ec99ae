/*
 * Speaks to a running relay over HTTP as a device would, with signed calls for the operations and
 * sealed links for the bytes. A caller holds one key pair and goes from start to the links of the
 * parts, sends each part, and hands the tags it got back to done. The helper that starts a relay
 * shares its test clock with its callers, so that hours and years pass at once, and lets a test
 * look into the folder of parts. The last two tests start their relays themselves, to kill one and
 * to stop the other in the middle of an upload.
 */
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { hours, minutes, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { startRelayProgram } from "#test/relay-program.ts";

/**
 * Both names keep to the pattern that start demands, fourteen digits and eight hex digits. They
 * differ because a name that already has a whole backup is refused.
 */
const name = "20260105093000-1a2b3c4d.vlmb";
const other = "20260105093007-1a2b3c4d.vlmb";
const partSize = 8 << 20;

interface Reply {
  status: number;
  said: Record<string, unknown>;
}

/** Somebody with a key of their own, who may also lie. */
class Caller {
  /**
   * A new pair for each instance, so a second Caller is a stranger to the first even in the same
   * region.
   */
  readonly #keys = ed25519Pair();

  /**
   * The address can be changed because a relay that is started again may have another one. The
   * time is a function, since the clock moves on between calls.
   */
  constructor(
    public relay: string,
    private readonly now: () => number,
    readonly region = "eu",
  ) {}

  /**
   * The three options each spoil one thing: at shifts the time inside the signed text, changed
   * alters the body after it was signed, and signed puts another operation under the signature
   * than the one that is called.
   */
  async call(
    operation: string,
    fields: object = {},
    { at = this.now(), changed = (text: string) => text, signed = operation } = {},
  ): Promise<Reply> {
    const text = JSON.stringify({ pub: b64u(this.#keys.pub), ts: Math.floor(at / 1000), ...fields });
    const signature = ed25519Sign(utf8(`velmura/cloud/v1|/v1/${signed}|${text}`), this.#keys.secret);
    const answer = await fetch(`${this.relay}/cloud/${this.region}/v1/${operation}`, {
      method: "POST",
      body: changed(text),
      headers: { "x-vlm-sig": b64u(signature) },
    });
    return { status: answer.status, said: await answer.json() };
  }

  async start(size: number, as = name) {
    const { said, status } = await this.call("start", { name: as, size });
    return { status, said, upload: { name: as, upload_id: said.upload_id } };
  }

  /**
   * Asks for 64 links, the most that one call gives. A refused call has no parts in its answer and
   * ends as an empty list, which is why callers take the first link with a fallback.
   */
  async links(upload: object, from = 1): Promise<string[]> {
    const { said } = await this.call("parts", { ...upload, size: 0, from, count: 64 });
    return ((said.parts ?? []) as { url: string }[]).map(({ url }) => this.linkTo(url));
  }

  /**
   * The relay gives links relative to the region. The slash at the end of the base matters:
   * without it, "files/…" would take the place of "eu" instead of following it.
   */
  linkTo(url: unknown): string {
    return new URL(String(url), `${this.relay}/cloud/${this.region}/`).href;
  }

  /**
   * The body is read to its end so that the connection is let go. The tag keeps its quotes,
   * because done compares it with them.
   */
  async put(link: string, body: Uint8Array<ArrayBuffer>) {
    const answer = await fetch(link, { method: "PUT", body });
    await answer.arrayBuffer();
    return { status: answer.status, etag: answer.headers.get("etag") ?? "" };
  }

  /**
   * The number of parts already sent picks the next slice. With 8 MiB and 5 bytes, the first link
   * gets bytes 0 to 8388607 and the second gets the last 5.
   */
  async store(body: Uint8Array<ArrayBuffer>, as = name): Promise<Reply> {
    const { upload } = await this.start(body.length, as);
    const parts: { n: number; etag: string }[] = [];
    for (const link of await this.links(upload)) {
      const part = body.subarray(parts.length * partSize, (parts.length + 1) * partSize);
      parts.push({ n: parts.length + 1, etag: (await this.put(link, part)).etag });
    }
    return this.call("done", { ...upload, parts });
  }
}

async function cloud(limits = {}) {
  const { clock, relay } = await relayAlone(limits);
  const caller = (region?: string) => new Caller(relay.url, () => clock.now(), region);
  const files = () => readdir(join(relay.cloud.files.folder));
  return { caller, clock, files, relay };
}

test("only the key that brought something sees, fetches or deletes it, and only in its region", async () => {
  const { caller, clock, files } = await cloud();
  const owner = caller();
  const stranger = caller();
  // Five bytes more than one part, so that the download has to join two files in the right order.
  const body = new Uint8Array(partSize + 5).fill(7);
  expect((await owner.store(body)).status).toBe(200);
  expect((await owner.call("profile", { data: "c2VhbGVk" })).status).toBe(200);
  expect((await owner.call("list")).said).toEqual({ items: [{ name, size: body.length }], chains: true });
  const { said } = await owner.call("get", { name });
  const link = owner.linkTo(said.url);
  expect(Buffer.compare(Buffer.from(await (await fetch(link)).arrayBuffer()), body)).toBe(0);

  expect((await stranger.call("list")).said.items).toEqual([]);
  for (const [operation, fields] of [
    ["get", { name }],
    ["del", { name }],
    ["profile_get", {}],
  ] as const)
    expect((await stranger.call(operation, fields)).status).toBe(404);
  // A stranger's wipe succeeds, as it has nothing to delete. The owner's things are out of its
  // reach, because the delete goes by region and key.
  expect((await stranger.call("wipe")).status).toBe(200);
  const begun = await owner.start(5, other);
  expect((await stranger.call("parts", { ...begun.upload, from: 1, count: 1 })).status).toBe(404);
  expect((await stranger.call("abort", begun.upload)).status).toBe(404);

  // What was heard on the way is of no use: changed, for another call, or later.
  const forged = [
    { changed: (text: string) => text.replace("ts", "tt") },
    { signed: "list" },
    { at: clock.now() - minutes(6) },
    { at: clock.now() + minutes(6) },
  ];
  // One after the other, and all as wipe from the owner's own key: had one gone through, the
  // upload begun above would be gone and would give no links below. Six minutes is just past the
  // five that clocks may differ, and those two have a good signature, so they fail as stale.
  const answers = [];
  for (const how of forged) answers.push(await owner.call("wipe", {}, how));
  expect(answers.map(({ said, status }) => [status, said.error])).toEqual([
    [401, "bad_signature"],
    [401, "bad_signature"],
    [401, "stale"],
    [401, "stale"],
  ]);
  // The operation is looked up in a Map, so "constructor" finds nothing inherited. Both paths are
  // refused before the signature is looked at, so an empty body will do.
  for (const path of ["cloud/us/v1/list", "cloud/eu/v1/constructor"])
    expect((await fetch(`${owner.relay}/${path}`, { method: "POST", body: "{}" })).status).toBe(404);

  // Links say what they are good for, and for how long.
  const [part = ""] = await owner.links(begun.upload);
  // A download turned into an upload, a changed seal, and another part number. The seal is 32
  // bytes in 43 characters, so its last character carries only four bits and can't be "_": the
  // second guess differs from the real link every time.
  const guesses = [
    link.replace(/\.0\.(?=\d{13})/, ".1."),
    part.replace(/.$/, "_"),
    part.replace(/\.1\.(?=\d{13})/, ".2."),
  ];
  for (const guess of guesses) expect((await owner.put(guess, new Uint8Array(5))).status).toBe(403);
  // The seal is good here, but a link for a part takes PUT alone.
  expect((await fetch(part)).status).toBe(403);
  await clock.skip(hours(1));
  expect((await fetch(link)).status).toBe(403);
  // Over a slow line, the last of many parts has its turn much later.
  await clock.skip(hours(20));
  // The part's link is 21 hours old and good for 24. Taking the part also renews the upload, so
  // that it outlives the next five hours, after which the first link is 26 hours old and the later
  // one only 5.
  expect((await owner.put(part, new Uint8Array(5))).status).toBe(200);
  const [later = ""] = await owner.links(begun.upload);
  await clock.skip(hours(5));
  expect((await owner.put(part, new Uint8Array(5))).status).toBe(403);
  expect((await owner.put(later, new Uint8Array(5))).status).toBe(200);

  expect((await owner.call("wipe")).status).toBe(200);
  await expect.poll(files).toEqual([]);
  expect((await owner.call("profile_get")).status).toBe(404);
});

test("a backup is there once all of it is, and what was given up leaves nothing", async () => {
  const { caller, clock, files } = await cloud();
  const owner = caller();
  const { said, upload } = await owner.start(partSize + 5);
  expect(said).toMatchObject({ part_size: partSize, parts: 2 });
  const [first = "", second = ""] = await owner.links(upload);
  // The second part must have exactly the 5 bytes that are left after the first.
  expect((await owner.put(second, new Uint8Array(6))).status).toBe(400);
  const tags = [await owner.put(first, new Uint8Array(partSize)), await owner.put(second, new Uint8Array(5))];
  // The same link may be used twice. The new file replaces the old one, so the tag from the first
  // time is no longer good.
  const again = await owner.put(second, new Uint8Array(5).fill(1));
  const parts = (...etags: string[]) => etags.map((etag, index) => ({ n: index + 1, etag }));
  const [one = "", two = ""] = tags.map(({ etag }) => etag);
  // No tags, one too few, and the outdated tag of the second part. None of these ends the upload,
  // so the right list still can.
  for (const wrong of [[], parts(one), parts(one, two)])
    expect((await owner.call("done", { ...upload, parts: wrong })).status).toBe(400);
  expect((await owner.call("list")).said.items).toEqual([]);
  expect((await owner.call("done", { ...upload, parts: parts(one, again.etag) })).status).toBe(200);
  // Neither a late word about the upload nor a late part changes it.
  expect((await owner.call("abort", upload)).status).toBe(404);
  expect((await owner.put(second, new Uint8Array(5))).status).toBe(403);
  expect((await owner.start(5)).said.error).toBe("exists");
  // One file for each part: the one that was replaced has gone too.
  await expect.poll(async () => (await files()).length).toBe(2);

  // An upload ends by being given up or by a day without any word of it. Either way only the two
  // files of the whole backup stay.
  for (const end of [(given: object) => owner.call("abort", given), () => clock.skip(hours(25))]) {
    const left = await owner.start(5, other);
    await owner.put((await owner.links(left.upload))[0] ?? "", new Uint8Array(5));
    await end(left.upload);
    await expect.poll(async () => (await files()).length).toBe(2);
  }
});

test("what nobody has asked for in two years goes, and nothing of people who still come", async () => {
  const { caller, clock, files } = await cloud();
  const present = caller();
  const gone = caller();
  for (const owner of [present, gone]) {
    await owner.store(new Uint8Array(5));
    await owner.call("profile", { data: "c2VhbGVk" });
  }
  await clock.jump(hours(24 * 700));
  // This one call renews both the backup and the profile of its key. Forty days later they have
  // been idle for 40 days, while those of the other key have reached 740, past the 730 that are
  // allowed.
  expect((await present.call("list")).said.items).toHaveLength(1);
  expect(await files()).toHaveLength(2);
  await clock.jump(hours(24 * 40));
  await clock.skip(hours(1));
  await expect.poll(files).toHaveLength(1);
  expect([(await present.call("get", { name })).status, (await present.call("profile_get")).status]).toEqual([
    200, 200,
  ]);
  expect([(await gone.call("get", { name })).status, (await gone.call("profile_get")).status]).toEqual([
    404, 404,
  ]);
});

test("nobody fills the disk or the relay's time without end", async () => {
  const { caller, relay } = await cloud({
    cloudBackupBytes: 100,
    cloudBytesEach: 150,
    cloudCallsPerMinute: 150,
    cloudWritesPerMinute: 45,
  });
  const owner = caller();
  const apart = "20260105093000-00000000.vlmb";
  // The sizes meet one limit after another: 101 is over the 100 of a single backup, 90 fits, and a
  // second 90 would make 180 of the 150 for one key. The first upload is too fresh to be dropped
  // for it.
  expect((await owner.start(101, apart)).status).toBe(413);
  expect((await owner.start(90, apart)).status).toBe(200);
  expect((await owner.start(90, apart)).status).toBe(507);
  expect((await owner.start(5, "../../x")).status).toBe(400);
  expect((await owner.call("profile", { data: "x".repeat(20_000) })).status).toBe(400);
  // The running relay reads its limits anew for each call. With 90 and 5 the key is still below
  // its 150, so this refusal comes from the disk's own reckoning.
  relay.limits.backupsSpareBytes = Number.MAX_SAFE_INTEGER;
  expect((await owner.start(5, apart)).status).toBe(507);
  // Tells whether the relay says 429 within 150 calls. The calls made above count too, so the
  // limit of 150 for the key is passed.
  const flood = async (send: () => Promise<Reply>) => {
    for (let count = 0; count < 150; count++) if ((await send()).status === 429) return true;
    return false;
  };
  // Each start comes from a new key, but writes are counted by address. They are counted before
  // room is looked for, so those refused for lack of it count as well.
  expect(await flood(() => owner.call("list"))).toBe(true);
  // Another key is no way around it.
  expect(await flood(() => caller().start(0))).toBe(true);
});

test("an upload that a computer has left off when it was switched off takes no room from its next one", async () => {
  const { caller, clock } = await cloud({ cloudBytesEach: 150 });
  const owner = caller();
  const [link = ""] = await owner.links((await owner.start(90)).upload);
  // The part at minute 14 renews the upload. At minute 28 it has been quiet for 14 minutes and
  // still holds its 90 bytes, and at minute 30 for 16, which is over the 15 allowed, so it makes
  // way.
  await clock.skip(minutes(14));
  expect((await owner.put(link, new Uint8Array(90))).status).toBe(200);
  await clock.skip(minutes(14));
  expect((await owner.start(90, other)).status).toBe(507);
  await clock.skip(minutes(2));
  expect((await owner.start(90, other)).status).toBe(200);
});

test("a relay that is killed between two parts has no half of a backup, and takes the rest", {
  timeout: 90_000,
}, async () => {
  await loadSodium();
  const folder = await emptyFolder();
  let { url, relay } = await startRelayProgram(folder);
  // Reads the variable when the test ends, so it kills the relay that was started last.
  onTestFinished(() => void relay.kill("SIGKILL"));
  const owner = new Caller(url, Date.now);
  expect((await owner.store(new Uint8Array(5), other)).status).toBe(200);
  const { upload } = await owner.start(partSize + 5);
  const first = await owner.put((await owner.links(upload))[0] ?? "", new Uint8Array(partSize));
  // The tag has been received by now, and the relay gives it only once the part is on disk. The
  // kill leaves no time to write anything more.
  relay.kill("SIGKILL");
  await once(relay, "exit");
  ({ url, relay } = await startRelayProgram(folder));
  owner.relay = url;
  expect((await owner.call("list")).said.items).toEqual([{ name: other, size: 5 }]);
  // Asks from part 2 on, so the first link is that of the missing part. The tag of part 1 from
  // before the kill has to be good still.
  const second = await owner.put((await owner.links(upload, 2))[0] ?? "", new Uint8Array(5));
  const parts = [first, second].map(({ etag }, index) => ({ n: index + 1, etag }));
  expect((await owner.call("done", { ...upload, parts })).status).toBe(200);
});

test("a part that comes while the relay stops is kept as a whole or not at all", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const relay = await startRelay({ clock, folder });
  const owner = new Caller(relay.url, () => clock.now());
  const [link = ""] = await owner.links((await owner.start(partSize)).upload);
  const files = () => readdir(relay.cloud.files.folder);
  // Not awaited, as the relay must stop while the part is on its way. The connection may break
  // then, and either outcome is fine.
  const put = owner.put(link, new Uint8Array(partSize)).catch(() => {});
  // Looks every millisecond, to catch the file as soon as it is there.
  await expect.poll(files, { interval: 1 }).toHaveLength(1);
  await relay.stop();
  await put;
  // Read before the next relay starts, so that nothing it does at its start can hide a leftover. A
  // file without a row fails the comparison, and so does a row without a file.
  const left = await files();
  const { cloud } = await startRelay({ clock, folder });
  expect(cloud.store.all("SELECT file FROM parts")).toEqual(left.map((file) => ({ file })));
});
