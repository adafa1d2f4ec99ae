/*
 * Runs whole phones against a test relay, with a disk and clock the tests control, and checks
 * which background each device ends with and which files, notices and refusals remain. A picture
 * is known by its width: it is set on one phone and read back from the sealed file on another. The
 * browser's scaling is faked, so real image work plays no part. Deliveries and retries run on the
 * test clock, so checks on the other side often follow a settle or skip.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { Pictures } from "#platform/platform.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { sendBody, uploaded } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { jpegHeader, png } from "#test/pictures.ts";
import { noise } from "#test/send-media.ts";

/** A browser that keeps nothing of a picture but its width, by which the tests tell them apart. */
const pictures: Pictures = {
  cropped: () => Promise.reject(new Error("not needed")),
  painted: () => Promise.reject(new Error("not needed")),
  fromHeic: () => Promise.reject(new Error("not needed")),
  frames: async () => [],
  gif: async () => undefined,
  thumbnail: () => Promise.reject(new Error("not needed")),
  async scaled(picture) {
    const width = readPictureHeader(picture)?.width ?? 0;
    return { bytes: jpegHeader(width, 9), width, height: 9 };
  },
};
const withBrowser = { parts: { pictures } };

async function set(phone: Phone, other: Phone, width?: number): Promise<string | undefined> {
  const bytes = width === undefined ? undefined : png(width, 9);
  return phone.app.media.chatPictures.setChatPicture(chatOf(phone, other), bytes);
}

/**
 * Goes through the row to the sealed file, so a number also proves that the file is there and that
 * its key opens it.
 */
async function widthAt(phone: Phone, other: Phone): Promise<number | undefined> {
  const picture = phone.app.media.chatPictures.chatPictureOf(chatOf(phone, other));
  const bytes = picture && (await phone.app.storage.readSealed(picture.path, picture.key));
  return bytes && readPictureHeader(bytes)?.width;
}

function filesAt({ app }: Phone): Promise<string[]> {
  return readdir(app.storage.dirFor("profile"));
}

test("both sides and the user's other device follow the latest picture, and keep no older one", async () => {
  const { a, b, atA } = await friends(withBrowser);
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  await say(a, b, "a new look?");
  const shown = async () => {
    await a.clock.skip(seconds(1));
    return [await widthAt(a, b), await widthAt(b, a), await widthAt(tablet, b)];
  };
  await set(a, b, 10);
  expect(await shown()).toEqual([10, 10, 10]);
  // In the same millisecond.
  await Promise.all([set(a, b, 20), set(b, a, 30)]);
  // Which of 20 and 30 wins is left open; one distinct value means that all three devices agree.
  expect(new Set(await shown()).size).toBe(1);
  expect(await filesAt(b)).toHaveLength(1);
  await set(b, a);
  expect(await shown()).toEqual([undefined, undefined, undefined]);
  expect([await filesAt(a), await filesAt(b)]).toEqual([[], []]);
  // The dot in the pattern demands some text before "removed", so a notice without the peer's name
  // would fail.
  expect([atA.messages.find(({ system }) => system)?.text, atA.messages.at(-1)?.text]).toEqual([
    "You set a chat background for both of you",
    expect.stringMatching(/. removed the chat background$/),
  ]);

  await set(a, b, 40);
  await a.restart();
  expect(await shown()).toEqual([40, 40, 40]);
  // Deleting the chat calls chatDeleted, whose sweep has to take the file as well.
  await a.app.conversations.deleteConversation(chatOf(a, b));
  expect(await filesAt(a)).toEqual([]);
});

test("a picture that can't be sent changes nothing, and says so", async () => {
  const { a, b, atA } = await friends(withBrowser);
  const notSent = "The picture could not be sent. Try again when you are online.";
  await set(a, b, 10);
  expect(await a.app.media.chatPictures.setChatPicture(atA, noise())).toContain("not a picture");
  // The upload comes before #set takes its turn, so this failure leaves rows and files untouched.
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  expect(await set(a, b, 20)).toBe(notSent);
  await a.clock.settle();
  // As it is stored after a move of the data folder.
  const { chatPictures } = a.app.rows;
  const [[chat, picture] = expect.fail()] = chatPictures.all;
  // The row now names another folder than the one #sweep lists. Without resolveMedia there, the
  // sweep after a failed set would delete the picture in use.
  chatPictures.set(chat, { ...picture, path: picture.path.replace(/^.*(?=\/velmura)/, "/elsewhere") });
  await a.app.rows.saved();
  a.disk.fill();
  const isFull = "The disk is full. Make some room and try again.";
  // The removal writes no picture file, so there it is the outbox that must refuse. Either way
  // nothing may have been sent, which is why b is checked for 10 below.
  expect([await set(a, b, 30), await set(a, b)]).toEqual([isFull, isFull]);
  a.disk.free();
  await a.clock.skip(minutes(1));
  expect([await widthAt(a, b), await widthAt(b, a), (await filesAt(a)).length]).toEqual([10, 10, 1]);
});

test("a picture whose download was cut off is fetched a little later, or after the next start", async () => {
  const { a, b } = await friends(withBrowser);
  a.relay.test.answer("/api/b", 503, {}, { times: 1 });
  await set(a, b, 10);
  await a.clock.settle();
  expect(await widthAt(b, a)).toBeUndefined();
  // The awaited row was saved before the download began, so it outlasts the kill and the new start
  // can fetch from it.
  await b.kill();
  await b.start();
  expect(await widthAt(b, a)).toBe(10);
  // Two refusals make the first retry fail too, so it has to schedule another.
  a.relay.test.answer("/api/b", 503, {}, { times: 2 });
  await set(a, b, 20);
  await a.clock.skip(minutes(1));
  expect(await widthAt(b, a)).toBe(20);
});

test("a peer can neither show a picture that is too large to decode, nor keep theirs by dating it ahead", async () => {
  const { a, b } = await friends(withBrowser);
  // Builds the message by hand, past the shrinking and dating in setChatPicture, so that a peer
  // can claim any date and size.
  const tell = async (at: number, bytes: Uint8Array) => {
    await sendBody(a, b, { cbg: { at, ...(await uploaded(a, bytes)) } });
    await a.clock.settle();
    return widthAt(b, a);
  };
  expect(await tell(1, jpegHeader(60_000, 60_000))).toBeUndefined();
  // This is 2 ** 53 - 1, above the schema's limit of 2 ** 52, so the change is dropped unread.
  // Twice the present time passes and shows, yet b's own next choice must still replace it.
  expect(await tell(Number.MAX_SAFE_INTEGER, jpegHeader(10, 9))).toBeUndefined();
  expect(await tell(a.clock.now() * 2, jpegHeader(10, 9))).toBe(10);
  await set(b, a, 20);
  expect(await widthAt(b, a)).toBe(20);
});

test("a stranger's picture is fetched once they are accepted, and nobody's when it is too large", async () => {
  const [a, b] = await phones(2, { ...withBrowser, registered: true });
  await a.app.contacts.addContact("", "", idOf(b));
  await say(a, b, "hello");
  await set(a, b, 10);
  // Neither a start nor a minute of retries may fetch the picture while the chat is only a
  // request.
  await b.restart();
  await b.clock.skip(minutes(1));
  expect(await widthAt(b, a)).toBeUndefined();
  b.app.requests.acceptRequest(chatOf(b, a));
  await b.clock.settle();
  expect(await widthAt(b, a)).toBe(10);

  // Its width of 20 would be fine, but the padding alone fills mostBytes, so the header takes it
  // over. The date one millisecond ahead leaves the size as the reason for refusal.
  const large = concatBytes(jpegHeader(20, 9), new Uint8Array(4 << 20));
  await sendBody(a, b, { cbg: { at: a.clock.now() + 1, ...(await uploaded(a, large)) } });
  await b.clock.skip(minutes(1));
  // One log line after a minute shows that the failure counted as final: the awaited row was
  // dropped and not tried again.
  expect([
    await widthAt(b, a),
    b.log.filter((line) => line.includes("chat_picture_download_fail")).length,
  ]).toEqual([10, 1]);
});

test("a picture that was set while a relay's clock was ahead gives way to the next one", async () => {
  const { a, b } = await friends(withBrowser);
  a.relay.test.clockLead = hours(9);
  await a.clock.skip(minutes(2));
  await say(a, b, "a new look?");
  // Only the first pass runs with the nine hours' lead. So 20 must replace a 10 set under the fast
  // clock, and 30 must then replace 20, on both phones each time.
  for (const [by, width] of [[a, 10] as const, [b, 20] as const, [a, 30] as const]) {
    await set(by, by === a ? b : a, width);
    await a.clock.skip(minutes(2));
    expect([await widthAt(a, b), await widthAt(b, a)]).toEqual([width, width]);
    a.relay.test.clockLead = 0;
    await a.clock.skip(minutes(5));
  }
});
