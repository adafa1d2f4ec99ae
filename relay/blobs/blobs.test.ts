import { expect, test } from "vitest";
import { mediaChunkSize } from "#crypto/media/media-key.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";

test("a large file is there once all of it has come undamaged", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const sealedChunk = mediaChunkSize + 16;
  const bytes = new Uint8Array(4 * sealedChunk + 26).fill(7, -30);
  const digests = [0, 1, 2, 3, 4].map((chunk) =>
    sha256(bytes.subarray(chunk * sealedChunk, (chunk + 1) * sealedChunk)),
  );
  const file = { ct: "video/mp4", size: 4 * mediaChunkSize + 10, n: 5, root: b64u(sha256(...digests)) };
  const { upload, part_size: size, parts, cap } = (await a.call("POST /api/blobs/v2", file)).body;
  const put = async (part: number, body: Uint8Array) =>
    (await a.call(`PUT /api/blobs/v2/${upload}/parts/${part}`, body)).status;
  const complete = () => a.call(`POST /api/blobs/v2/${upload}/complete`, { cap });

  expect(parts).toBe(2);
  expect([await put(1, bytes.subarray(1, size)), await put(3, bytes.subarray(size))]).toEqual([422, 404]);
  expect(await put(1.5, bytes.subarray(size / 2, size * 1.5))).toBe(404);
  expect([await put(1, bytes.subarray(0, size)), (await complete()).body.error]).toEqual([200, "bad_root"]);
  expect([await put(2, new Uint8Array(26)), (await complete()).body.error]).toEqual([200, "bad_root"]);
  expect((await a.call(`GET /api/b/${cap}`)).status).toBe(404);
  expect([await put(2, bytes.subarray(size)), (await complete()).body]).toEqual([200, { id: cap }]);
  const over = await a.call(`GET /api/b/${cap}`, undefined, { range: `bytes=${size - 5}-${size}` });
  expect([...over.body]).toEqual([0, 7, 7, 7, 7, 7]);

  relay.test.limits.mediaBytes = 1000;
  expect((await a.call("POST /api/blobs/v2", file)).body).toEqual({ error: "too_large", max_bytes: 1000 });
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
  const outside = await stranger.call(`GET /api/b/${shared}`, undefined, { range: "bytes=4-9" });
  expect(outside.status).toBe(416);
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
  expect(await has({ a: "one", d: "its phone", n: 1 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its phone", n: 2 })).toBe(200);
  expect(await has({ a: "two", d: "its laptop", n: 2 })).toBe(404);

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
  expect((await a.call("POST /api/blobs?content_type=a%0d%0ab", new Uint8Array(1))).body.error).toBe(
    "bad_type",
  );
});
