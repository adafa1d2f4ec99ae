/*
 * Runs the relay client's blob calls against local HTTP servers whose answers the tests script,
 * and compares the requests that arrived with those expected. `relayThat` points an app at such a
 * server; the handler then takes its next answer from variables that the test changes between
 * calls, so the order of calls and answers matters. Calls that may wait before another try are
 * started first and awaited only after the test clock has been moved on. The last sealed-file test
 * uses the relay that comes with the test phones instead, to take a real file all the way there
 * and back.
 */
import type { RequestListener, ServerResponse } from "node:http";
import { buffer, json } from "node:stream/consumers";
import { expect, test } from "vitest";
import { decodeMediaKey, type MediaV2Key } from "#crypto/media/media-key.ts";
import type { BegunUpload } from "#records/media/begun-upload.ts";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { serve } from "#test/servers/server.ts";
import { RelayTooLarge } from "./relay-errors.ts";

/**
 * Starts a server with the given handler and an app that is signed in to it. The saved token "t"
 * is what shows up as "Bearer t" in the expected requests. `path` is only a name: no file is there
 * until a test or a download writes one.
 */
async function relayThat(answer: RequestListener) {
  const [{ app, clock, platform, program }] = await phones(1);
  await app.secureStore.token.save("t");
  app.connection.relayUrl = (await serve(answer)).url;
  const { files } = platform;
  return { clock, files, relay: app.relay, counted: program.countedBlobs, path: `${files.documents}/file` };
}

/**
 * Without a body it sends `{}`, which is why that text turns up at the end of some expected error
 * messages.
 */
function reply(response: ServerResponse, status: number, body: object = {}): void {
  response.writeHead(status).end(JSON.stringify(body));
}

test("a small blob goes up as it is, or as text to a relay that wants that", async () => {
  const seen: unknown[] = [];
  // One answer for each request, in order. The 400 makes the first upload go again as JSON, which
  // gets the 201. The 507 must not cause a second try: that would use up the 413 and end in
  // another error than the one expected.
  const statuses = [400, 201, 507, 413];
  const { relay } = await relayThat(async (request, response) => {
    const { url, headers } = request;
    const isText = headers["content-type"]?.startsWith("application/json");
    seen.push([url, headers.authorization, isText ? await json(request) : [...(await buffer(request))]]);
    reply(response, statuses.shift() ?? 500, { id: "new" });
  });
  expect(await relay.uploadBlob("image/png", new Uint8Array([1, 2]), { holders: 3 })).toBe("new");
  expect(seen).toEqual([
    ["/api/blobs?content_type=image%2Fpng&holders=3", "Bearer t", [1, 2]],
    ["/api/blobs", "Bearer t", { content_type: "image/png", ciphertext: "AQI=", holders: 3 }],
  ]);
  const refused = relay.uploadBlob("image/png", new Uint8Array(1));
  await expect(refused).rejects.toThrow('uploadBlob failed (507): {"id":"new"}');
  await expect(relay.uploadBlob("image/png", new Uint8Array(1))).rejects.toBeInstanceOf(RelayTooLarge);
});

test("a large file goes up in parts, and a part that failed goes up again", async () => {
  const seen: unknown[] = [];
  let statuses: (number | "broken" | "elsewhere")[] = [];
  let holders: number | undefined;
  const { relay, clock, files, path } = await relayThat(async (request, response) => {
    const { method, url = "" } = request;
    const body = await buffer(request);
    seen.push([`${method} ${url}`, method === "PUT" ? body.toString() : JSON.parse(body.toString())]);
    // Only beginning an upload and sending a part use up a scripted answer; completing gets 201.
    // When the list has run out, the status is 200, so a test scripts no more than it needs.
    const status = method === "PUT" || url.endsWith("/v2") ? statuses.shift() : 201;
    if (status === "broken") response.destroy();
    else if (status === "elsewhere") response.writeHead(404).end("page not found");
    else
      reply(response, status ?? 200, {
        ...(url.endsWith("/v2") && { upload: "../u", part_size: 4, parts: 3, cap: "c", max_bytes: 8 }),
        ...(url.endsWith("/complete") && { id: "id.cap" }),
        ...(status === 404 && { error: "not_found" }),
      });
  });
  await files.write(path, Buffer.from("123456789"));
  const progress: number[] = [];
  // Shared by the uploads below, which is how one call goes on where an earlier one stopped.
  // Setting `at` to undefined makes the next call begin a new upload; setting `sent` to 1 makes it
  // go on with part 2.
  const begun: BegunUpload = { sent: 0 };
  const upload = async (...answers: typeof statuses) => {
    seen.length = 0;
    statuses = answers;
    // The root's two bytes are expected as "__4": base64 in its URL-safe alphabet, without
    // padding.
    const key = { size: 9, n: 1, root: new Uint8Array([255, 254]) };
    const done = relay.uploadBlobV2(
      { path, key, holders },
      (fraction) => progress.push(fraction),
      undefined,
      begun,
    );
    // The error becomes a plain value at once, so a call that fails while the clock is still being
    // moved doesn't count as an unhandled rejection.
    const outcome = done.catch((error: Error) => error);
    await clock.skip(seconds(12));
    return outcome;
  };
  // 201 begins the upload and 200 takes part 1. Part 2 then meets 429, a cut connection and 500
  // before its 200, so it is sent four times. Part 3 gets the default 200.
  expect(await upload(201, 200, 429, "broken", 500, 200)).toBe("id.cap");
  const [first, second, third] = [1, 2, 3].map((part) => `PUT /api/blobs/v2/..%2Fu/parts/${part}`);
  expect(seen).toEqual([
    ["POST /api/blobs/v2", { ct: "application/octet-stream", size: 9, n: 1, root: "__4" }],
    [first, "1234"],
    ...Array(4).fill([second, "5678"]),
    [third, "9"],
    ["POST /api/blobs/v2/..%2Fu/complete", { cap: "c" }],
  ]);
  // With parts of 4 bytes, the 9 bytes go as 4, 4 and 1. Progress is told once for a part that has
  // arrived, not for its failed tries.
  expect(progress).toEqual([4 / 9, 8 / 9, 1]);

  begun.at = undefined;
  expect(await upload(413)).toMatchObject({ message: "too_large", maxBytes: 8 });
  // A 403 is final: part 1 isn't tried again. The upload had been begun by then, so `at` has to be
  // cleared before the next case.
  expect(await upload(201, 403)).toMatchObject({ message: "blob part 1 refused (403): {}" });
  begun.at = undefined;
  expect(await upload(201, 413)).toMatchObject({ message: "too_large" });

  // Keeps what follows the last slash: a part's number, "v2" for a beginning, or "complete".
  const parts = () => seen.map((one) => String((one as unknown[])[0]).replace(/.*[/]/, ""));
  begun.at = undefined;
  // Four failures in a row end the call, but part 1 stays counted in `begun`, so the next call
  // starts with part 2 and sends no "v2".
  expect(await upload(201, 200, 500, 500, 500, 500)).toMatchObject({ message: "blob part 2 failed (500)" });
  expect([await upload(200, 200), parts()]).toEqual(["id.cap", ["2", "3", "complete"]]);
  begun.sent = 1;
  // A 404 without the relay's own "not_found" says nothing about the upload, so it is kept and the
  // next call goes on with it. With "not_found", as in the case after, the upload is gone and
  // everything is sent again from a new beginning.
  expect(await upload("elsewhere")).toMatchObject({ message: "blob part 2 refused (404): page not found" });
  expect([await upload(200, 200), parts()]).toEqual(["id.cap", ["2", "3", "complete"]]);
  begun.sent = 1;
  expect([await upload(404, 201), parts()]).toEqual(["id.cap", ["2", "v2", "1", "2", "3", "complete"]]);
  begun.sent = 1;
  // An upload begun for another number of holders isn't continued, although part 1 had been
  // counted as sent.
  holders = 3;
  expect([await upload(201), parts()]).toEqual(["id.cap", ["v2", "1", "2", "3", "complete"]]);
});

test("a large blob comes down in ranges, and goes on where it was broken off", async () => {
  const range = 5_242_960;
  // Two full ranges and 100 bytes more, so a whole download takes three requests.
  const blob = Buffer.alloc(2 * range + 100, "velmura");
  const asked: string[] = [];
  let misdeed: ((response: ServerResponse) => void) | undefined;
  const { relay, clock, counted, files, path } = await relayThat(({ url, headers }, response) => {
    const [first = 0, last = 0] = (headers.range ?? "").match(/\d+/g)?.map(Number) ?? [];
    asked.push(`${first}-${last}`);
    if (url !== "/api/b/id.cap%2F..") response.writeHead(404).end();
    else if (misdeed) misdeed(response);
    else response.writeHead(206, { "x-vlm-count": "1" }).end(blob.subarray(first, last + 1));
    // A misdeed spoils one request only; the next try gets the true bytes.
    misdeed = undefined;
  });
  const download = async (id = "id.cap/..") => {
    asked.length = 0;
    const done = relay.downloadBlobV2(id, path, () => {}, blob.length);
    const outcome = done.then(
      () => "done",
      (error: Error) => error.message,
    );
    await clock.skip(seconds(12));
    return outcome;
  };
  const isWhole = async () => Buffer.compare(await files.read(path), blob) === 0;
  const ranges = [`0-${range - 1}`, `${range}-${2 * range - 1}`, `${2 * range}-${blob.length - 1}`];

  // Promises a full range but cuts the line after 1000 bytes. The range is then asked for again
  // from byte 0, so its piece was not kept.
  misdeed = (response) => {
    response.writeHead(206, { "content-length": range });
    response.write(blob.subarray(0, 1000), () => response.destroy());
  };
  expect([await download(), asked]).toEqual(["done", [ranges[0], ...ranges]]);
  // Taking the count also clears it, hence true and then false.
  expect([await isWhole(), counted.takeCounted("id.cap/.."), counted.takeCounted("id.cap/..")]).toEqual([
    true,
    true,
    false,
  ]);
  expect([await download(), asked]).toEqual(["done", []]);

  // What is already on disk sets the start, even in the middle of a range: 5,242,967 bytes are
  // there, so the next request begins at exactly that offset.
  await files.write(path, blob.subarray(0, range + 7));
  expect([await download(), asked]).toEqual([
    "done",
    [`${range + 7}-${2 * range + 6}`, `${2 * range + 7}-${blob.length - 1}`],
  ]);
  // One byte more than the blob has can't be a beginning of it, so the file is fetched anew from
  // 0.
  await files.append(path, new Uint8Array(1));
  expect([await download(), asked, await isWhole()]).toEqual(["done", ranges, true]);

  await files.remove(path);
  expect(await download("else.cap")).toBe("downloadBlobV2 failed (404)");
  // A range with one byte too many and an empty one are both refused without another try, and
  // nothing of them reaches the file.
  for (const body of [Buffer.alloc(range + 1), ""]) {
    misdeed = (response) => response.writeHead(206).end(body);
    expect([await download(), asked]).toEqual(["downloadBlobV2 failed (bad range length)", [ranges[0]]]);
    expect((await files.stat(path))?.size ?? 0).toBe(0);
  }
});

test("a blob is read with the right that its id holds, or else with the account's", async () => {
  const seen: unknown[] = [];
  // Bytes 100 to 104 are five, both ends included. The first answer has four, so the range is
  // asked for a second time.
  const ranges = ["1234", "12345"];
  const { relay, clock } = await relayThat(({ method, url, headers }, response) => {
    // The token goes first here, so a request by "id.cap" that carried it would show up in place
    // of the range or of undefined.
    seen.push([`${method} ${url}`, headers.authorization ?? headers.range]);
    if (headers.range) response.writeHead(206).end(ranges.shift());
    else if (headers.authorization) reply(response, 200, { ciphertext: "AQI=", content_type: "image/png" });
    else response.writeHead(200, { "x-content-type": "image/gif" }).end("ab");
  });
  const old = await relay.downloadBlob("../me");
  expect(old).toEqual({ ciphertext: new Uint8Array([1, 2]), contentType: "image/png" });
  const { ciphertext, contentType } = await relay.downloadBlob("id.cap");
  expect([contentType, ...ciphertext]).toEqual(["image/gif", 97, 98]);
  const part = relay.fetchRange("id.cap", 100, 104);
  await clock.skip(seconds(1));
  expect(await part).toHaveLength(5);
  await relay.blobHeld("id.cap", "a", "d", 2);
  // Nothing follows the dot, so there is no right to show and no request is sent.
  await relay.blobHeld("id.", "a", "d", 2);
  expect(seen).toEqual([
    ["GET /api/blobs/..%2Fme", "Bearer t"],
    ["GET /api/b/id.cap", undefined],
    ["GET /api/b/id.cap", "bytes=100-104"],
    ["GET /api/b/id.cap", "bytes=100-104"],
    ["POST /api/b/id.cap/got", undefined],
  ]);
  // "../me" could be encoded into one harmless segment, but ".." alone stays as it is when
  // encoded, so `pathOf` throws.
  await expect(relay.downloadBlob("..")).rejects.toThrow("can't be part of a path");
});

test("a file that the line has cut off goes on where it was", async () => {
  const ranges: unknown[] = [];
  const { files, path, relay } = await relayThat(async ({ headers: { range } }, response) => {
    ranges.push(range);
    if (range === "bytes=4-") return reply(response, 416);
    if (range) return response.writeHead(206).end("cd");
    response.writeHead(200, { "content-length": 4 }).write("ab");
    // Waits until both bytes are on disk before cutting the line; otherwise the cut could overtake
    // them and the next request wouldn't start at 2.
    while ((await files.stat(path))?.size !== 2) await new Promise(setImmediate);
    return response.destroy();
  });
  const save = () => relay.saveBlob("id.cap", path, 4);
  await expect(save()).rejects.toMatchObject({ code: "reset" });
  await save();
  // The file has its 4 bytes by now. The 416 to "bytes=4-" means that nothing is left, so the call
  // succeeds.
  await save();
  expect(Buffer.from(await files.read(path)).toString()).toBe("abcd");
  expect(ranges).toEqual([undefined, "bytes=2-", "bytes=4-"]);
});

test("the page of a company's filter passes for no blob", async () => {
  const { relay, path } = await relayThat((_, response) => {
    response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end("<h1>Blocked</h1>");
  });
  for (const id of ["id.cap", "id"]) {
    await expect(relay.downloadBlob(id)).rejects.toMatchObject({ code: "answered" });
    await expect(relay.saveBlob(id, path, 1000)).rejects.toMatchObject({ code: "answered" });
  }
});

test("a film in the place of a picture isn't taken into memory", async () => {
  const { clock, relay } = await relayThat(({ headers }, response) => {
    // The announced length is all there is to judge by: the body never ends, so a client that read
    // on would hang here.
    response.writeHead(headers.range ? 206 : 200, { "content-length": 2_000_000_000 }).write("film");
  });
  await expect(relay.downloadBlob("id.cap")).rejects.toMatchObject({ code: "too-long" });
  const part = relay.fetchRange("id.cap", 0, 9).catch((error) => error.message);
  await clock.skip(seconds(3));
  expect(await part).toBe("fetchRange failed (206)");
});

test("a sealed file travels through the relay", async () => {
  const [{ app, platform, program, relay }] = await phones(1);
  const { files, jobs, clock } = platform;
  const { token } = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  await app.secureStore.token.save(token);
  const [plain, sealed, arrived, opened] = ["plain", "sealed", "arrived", "opened"].map(
    (name) => `${files.documents}/${name}`,
  ) as [string, string, string, string];
  // More than the 5,242,960 bytes of one download request, so the sealed file comes down in
  // several ranges.
  await files.write(plain, Buffer.alloc(6_000_000, "velmura"));
  const text = await jobs.sealFile({ plain, sealed });
  // The upload needs the decoded key, while `openFile` takes the key as the text that `sealFile`
  // gave.
  const key = decodeMediaKey(text) as MediaV2Key;

  const id = await app.relay.uploadBlobV2({ path: sealed, key, holders: 2 }, () => {});
  await app.relay.downloadBlobV2(id, arrived, () => {}, (await files.stat(sealed))?.size ?? 0);
  await jobs.openFile({ sealed: arrived, plain: opened, key: text });
  expect(Buffer.compare(await files.read(opened), await files.read(plain))).toBe(0);
  expect(program.countedBlobs.takeCounted(id)).toBe(true);
  await app.relay.blobHeld(id, "a", "d", 1);

  const small = await app.relay.uploadBlob("image/png", new Uint8Array([1, 2]));
  expect(await app.relay.downloadBlob(small)).toEqual({
    ciphertext: new Uint8Array([1, 2]),
    contentType: "image/png",
  });
});
