/*
 * Checks what a player gets from the addresses that `mediaPlayable` gives out. Each test links two
 * phones, has one send media to the other, and fetches the address through a small server that
 * looks it up in the receiver's streams. Bodies are compared by their digests. In between, the
 * tests cut the wire, have the relay refuse, delete the chat or lock the app, so that an answer
 * shows where its bytes came from and when an address ends.
 */
import { expect, test } from "vitest";
import { serveRange } from "#host/byte-ranges.ts";
import type { MediaStreams } from "#platform/node/net/media-streams.ts";
import { chatOf, friends } from "#test/friends.ts";
import {
  armLock,
  digestOf,
  filesAt,
  friendsOnMobileData,
  inMidDownload,
  noise,
  receiveMedia,
  sendBody,
  uploaded,
  uploadedInParts,
} from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { serve } from "#test/servers/server.ts";

const chunk = 1 << 20;

/** Asks for addresses as a player in this phone's window would. */
async function playerOf({ platform }: Phone) {
  const streams = platform.streams as MediaStreams;
  const { url } = await serve((request, response) => {
    // A failure while serving breaks the connection, so the fetch below rejects and doesn't wait
    // for the rest of a body.
    serveRange(streams.at(request.url ?? ""), request, response).catch(() => response.destroy());
  });
  return async (address = "", range?: string, method = "GET") => {
    // An absolute address, such as the `blob:` one of a small sound, overrides the base URL, so
    // the server above isn't asked for it.
    const answer = await fetch(new URL(address, url), { method, headers: range ? { range } : {} });
    const { headers, status } = answer;
    const body = digestOf(new Uint8Array(await answer.arrayBuffer()));
    return { status, body, type: headers.get("content-type"), range: headers.get("content-range") };
  };
}

test("a video in parts plays and seeks before it is downloaded, and never as a page", async () => {
  const { a, b } = await friendsOnMobileData();
  const film = noise(3_000_000);
  const video = await receiveMedia(a, b, {
    kind: "video",
    contentType: "text/html",
    ...(await uploadedInParts(a, film)),
  });
  const { stream } = b.app.media;
  const ask = await playerOf(b);
  const address = await stream.mediaPlayable(video);
  // Both ends of a range count, but `subarray` leaves its end out: 1048570 to 1048580 are 11
  // bytes, hence `chunk + 5`. They lie on both sides of the 1 MiB mark.
  expect(await ask(address, `bytes=${chunk - 6}-${chunk + 4}`)).toEqual({
    status: 206,
    body: digestOf(film.subarray(chunk - 6, chunk + 5)),
    type: "application/octet-stream",
    range: `bytes ${chunk - 6}-${chunk + 4}/3000000`,
  });
  expect(await ask(address, "bytes=-500")).toMatchObject({ body: digestOf(film.subarray(-500)) });
  expect(await ask(address)).toMatchObject({ status: 200, body: digestOf(film), range: null });
  // The last byte is number 2999999, so this range starts just past the end.
  expect(await ask(address, "bytes=3000000-")).toMatchObject({ status: 416, range: "bytes */3000000" });
  expect([(await ask(address, undefined, "PUT")).status, await filesAt(b)]).toEqual([404, []]);

  const second = await stream.mediaPlayable(video);
  await stream.releasePlayable(address);
  // From here on the relay has no bytes to give. The released address is unknown, HEAD needs no
  // body, and the second address still exists but can't be filled.
  b.relay.test.answer("/api/b", 404);
  const asked = [ask(address), ask(second, "bytes=0-", "HEAD"), ask(second)];
  expect((await Promise.all(asked)).map(({ status }) => status)).toEqual([404, 206, 502]);
});

test("a stream reads the part file while it grows, and the whole one once it is renamed", async () => {
  const { a, b } = await friends();
  const film = noise(11_000_000);
  const media = { kind: "video", ...(await uploadedInParts(a, film)) };
  // Set up before the film is sent, or the download could be over before anything cuts it.
  const stopped = inMidDownload(b, () => b.wire.cut());
  await sendBody(a, b, { mid: "film", media });
  const ask = await playerOf(b);
  const address = await b.app.media.stream.mediaPlayable(await stopped);
  expect(await ask(address, "bytes=0-99")).toMatchObject({
    body: digestOf(film.subarray(0, 100)),
    type: "video/mp4",
  });
  b.wire.mend();
  await b.clock.skip(30_000);
  // The download had time to finish; with the wire cut again, the whole film can only come from
  // the disk, under the address given out before.
  b.wire.cut();
  expect(await ask(address)).toMatchObject({ body: digestOf(film) });
  await b.app.conversations.deleteConversation(chatOf(b, a));
  expect(await ask(address, "bytes=-1")).toMatchObject({ status: 404 });
});

test("no address and no plain copy outlives the lock", async () => {
  const { a, b } = await friends();
  await armLock(b);
  const { files, stream } = b.app.media;
  const video = await receiveMedia(a, b, { kind: "video", ...(await uploadedInParts(a, noise(99))) });
  const note = await receiveMedia(a, b, {
    kind: "voice",
    contentType: "image/svg+xml",
    ...(await uploaded(a, noise(99))),
  });
  // Listed before `mediaTmpPlain` writes its copy, so the last check fails if that copy is still
  // there after the lock.
  const sealed = await filesAt(b);
  const ask = await playerOf(b);
  const streamed = await stream.mediaPlayable(video);
  const inMemory = await stream.mediaPlayable(note);
  await files.mediaTmpPlain(video);
  expect(await ask(inMemory)).toMatchObject({ status: 200, type: "application/octet-stream" });

  await b.app.appLock.lockNow();
  expect((await ask(streamed)).status).toBe(404);
  // This sound is small and not in parts, so its address was a blob URL. Once that is revoked, the
  // fetch itself fails and there is no status to read.
  await expect(ask(inMemory)).rejects.toThrow();
  const late = [
    await stream.mediaPlayable(video),
    await files.mediaTmpPlain(video),
    await files.mediaBytes(note),
  ];
  expect([late, await filesAt(b)]).toEqual([[undefined, undefined, undefined], sealed]);
});
