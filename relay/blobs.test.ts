/*
 * Checks how blobs travel and how long they last. The first test sends a sealed file through the
 * app's own client and reads it back whole, in a range and as text. The second speaks to the relay
 * directly, as the owner and as a stranger without a token, and moves the clock to see when blobs
 * go.
 */
import { expect, test } from "vitest";
import { decodeMediaKey, mediaChunkSize } from "../src/crypto/media-key.ts";
import { randomBytes } from "../src/crypto/primitives.ts";
import { CountedBlobs } from "../src/net/counted-blobs.ts";
import { until } from "../src/net/exchange.ts";
import { RelayBlobs } from "../src/net/relay-blobs.ts";
import { hours } from "../test/clock.ts";
import { phones } from "../test/phone.ts";
import { PlainDevice } from "../test/plain-device.ts";
import { relayAlone } from "../test/relay.ts";

/**
 * The length of four sealed chunks, each 16 bytes longer than its plain one. The range below is
 * laid across this boundary.
 */
const part = 4 * (mediaChunkSize + 16);

test("a large file comes back as it went, whole or in ranges", async () => {
  const [phone] = await phones(1);
  const { files, clock, jobs } = phone.platform;
  const { token } = await new PlainDevice(phone.relay.url, undefined, () => clock.now()).signUp();
  const client = until(phone.app.ended, phone.program.http);
  const blobs = new RelayBlobs(phone.relay.url, { client, clock, files, counted: new CountedBlobs() });
  const [plain, sealed, back] = ["plain", "sealed", "back"].map((name) => `${files.documents}/${name}`) as [
    string,
    string,
    string,
  ];
  await files.write(plain, randomBytes(60_000));
  // With the first write this makes 91 pieces of 60,000 bytes, 5,460,000 in all, written bit by
  // bit.
  for (let piece = 0; piece < 90; piece++) await files.append(plain, randomBytes(60_000));
  const key = decodeMediaKey(await jobs.sealFile({ plain, sealed }));
  if (!key) throw new Error("no key");

  const id = await blobs.uploadBlobV2(token, { path: sealed, key }, () => {});
  const bytes = await files.read(sealed);
  await blobs.downloadBlobV2(id, back, () => {}, bytes.length);
  expect(Buffer.compare(await files.read(back), bytes)).toBe(0);
  // The range includes its last byte and slice doesn't, hence part + 1 beside part + 2. Four bytes
  // come back, two from either side of the boundary.
  expect(await blobs.fetchRange(id, part - 2, part + 1)).toEqual(bytes.slice(part - 2, part + 2));
  expect((await blobs.downloadBlob(token, id)).ciphertext).toHaveLength(bytes.length);

  // The bytes are the same, but the root they are checked against is not.
  const wrong = { ...key, root: randomBytes(32) };
  const damaged = blobs.uploadBlobV2(token, { path: sealed, key: wrong }, () => {});
  await expect(damaged).rejects.toThrow("bad_root");
  phone.relay.test.limits.mediaBytes = 1000;
  await expect(blobs.uploadBlobV2(token, { path: sealed, key }, () => {})).rejects.toMatchObject({
    maxBytes: 1000,
  });
});

test("a blob is read by whoever knows its whole name, and goes when all have it or after its time", async () => {
  const { device, clock } = await relayAlone({ oneRequestBytes: 100 });
  const [a, stranger] = [await device().signUp(), device()];
  const upload = async (query: string) =>
    (await a.call(`POST /api/blobs?content_type=image/png${query}`, new Uint8Array([1, 2, 3, 4]))).body.id;
  const [shared, open] = [await upload("&holders=2"), await upload("")];

  const read = await stranger.call(`GET /api/b/${shared}`);
  expect([...read.body]).toEqual([1, 2, 3, 4]);
  expect([read.headers.get("x-content-type"), read.headers.get("x-vlm-count")]).toEqual(["image/png", "1"]);
  const ranged = await stranger.call(`GET /api/b/${shared}`, undefined, { range: "bytes=1-2" });
  expect([ranged.status, ...ranged.body]).toEqual([206, 2, 3]);
  // Four bytes end at offset 3, so a range from 4 has nothing to give.
  const outside = await stranger.call(`GET /api/b/${shared}`, undefined, { range: "bytes=4-9" });
  expect(outside.status).toBe(416);
  // The part before the dot isn't enough to read the blob.
  expect((await stranger.call(`GET /api/b/${shared.split(".")[0]}.x`)).status).toBe(404);
  expect((await stranger.call(`GET /api/blobs/${shared}`)).status).toBe(401);
  expect((await a.call(`GET /api/blobs/${shared}`)).body).toEqual({
    ciphertext: "AQIDBA==",
    content_type: "image/png",
  });

  const has = async (marks: { a: string; d: string; n: number }) => {
    await stranger.call(`POST /api/b/${shared}/got`, marks);
    return (await stranger.call(`GET /api/b/${shared}`)).status;
  };
  // Account one has its only device. Account two says it has two, so its phone leaves it
  // unfinished, and the phone's second call adds nothing. The laptop completes the second of two
  // holders, and the blob goes.
  expect(await has({ a: "one", d: "its phone", n: 1 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its laptop", n: 2 })).toBe(404);

  // Reading puts off the end: the blob is still there after 600 days because it was read on day
  // 300. Then 366 days without a read are too many.
  await clock.jump(hours(24 * 300));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(200);
  await clock.jump(hours(24 * 300));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(200);
  await clock.jump(hours(24 * 366));
  expect((await stranger.call(`GET /api/b/${open}`)).status).toBe(404);

  expect((await a.call("POST /api/blobs", new Uint8Array(101))).body).toEqual({
    error: "too_large",
    max_bytes: 100,
  });
  expect((await stranger.call("POST /api/blobs", new Uint8Array(1))).status).toBe(401);
});
