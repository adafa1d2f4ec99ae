/*
 * Runs simulated phones against a test relay and checks that media reaches its reader whole and
 * once, or visibly fails, whatever goes wrong between sealing and arrival. The film tests mostly
 * follow one path: `filmUntil` starts a send and returns in the middle of it, the test then
 * disturbs the wire, disk, lock, app or relay, moves the phone's clock on, and `expectFilmOnce`
 * compares what both sides are left with. Faults that must hit a certain step have to be set up
 * before that step can run, so the order of the lines within a test matters.
 */
import { open } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import type { AppState } from "#core/hall.ts";
import type { Videos } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, trio, writtenAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { digestOf, filesAt } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { noise, plainFile, sendFile, sendLarge, sendPicture, sendVideo } from "#test/send-media.ts";

/** Three parts. */
const film = noise(9 << 20);

/**
 * Polled until it holds, so it has to describe a state that lasts for a while and not a passing
 * event.
 */
type Moment = (app: AppState, message: Message) => boolean;

/**
 * Progress is exactly 0 during sealing, but an upload that starts from nothing also sets it to 0.
 * `sealing` is therefore only reliable because `filmUntil` polls from the very start of the send.
 * Without a transfer the progress is undefined, which counts neither as `sealing` nor, through `??
 * 0`, as `uploading`.
 */
const moments = {
  sealing: ({ media }, message) => media.transfers.progressOf(message) === 0,
  sealed: (_, { mediaKey }) => mediaKey !== undefined,
  uploading: ({ media }, message) => (media.transfers.progressOf(message) ?? 0) > 0,
  uploaded: (_, { blobId }) => blobId !== undefined,
} satisfies Record<string, Moment>;

/** Begins to send the film, and settles at that moment of its way. */
async function filmUntil(a: Phone, chat: Conversation, moment: keyof typeof moments): Promise<Message> {
  const { app } = a;
  // Searched anew at each poll, since the message joins the chat only after the send has begun.
  // Asking for `mediaSize` passes over texts.
  const found = () => chat.messages.find((message) => message.mediaSize && moments[moment](app, message));
  const path = await plainFile(a, film);
  // Not awaited: the test wants to step in while the film is still on its way.
  void app.media.sending.sendLargeItem(chat, path, "video/mp4", "Film.mp4", true);
  await app.until(() => found() !== undefined);
  return found() as Message;
}

/**
 * Looks from both ends: the reader has stored one video with the same bytes, and the sender has an
 * empty outbox and a single file. A second message, a stuck item or a left-over file would each
 * fail here.
 */
async function expectFilmOnce(b: Phone, a: Phone): Promise<void> {
  const got = (await storedAt(b, a)).filter(({ mediaKind }) => mediaKind === "video");
  expect(got).toHaveLength(1);
  const bytes = await b.app.media.files.mediaBytes(got[0] as Message);
  // When the bytes are missing, `&&` hands on undefined, which isn't 0 either, so a lost file
  // fails the same line as a damaged one.
  expect(bytes && Buffer.compare(bytes, film)).toBe(0);
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
  expect(await filesAt(a)).toHaveLength(1);
}

async function withLock({ app: { appLock } }: Phone): Promise<void> {
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
}

// The film and the photo go through separate lanes of `Uploads`, so the withheld reply blocks just
// the film's. The reaction refers to the film and must not overtake it, hence it is looked for
// only once the film is there.
test("a file that stands still holds up neither a text nor a photo, but what is said about it waits", async () => {
  const { a, b, atA, atB } = await friends();
  a.relay.test.withholdReply("/api/blobs/v2");
  const large = await sendLarge(a, b, { bytes: film, isVideo: true });
  await a.app.messages.react(atA, large, "👍");
  await say(a, b, "it's coming");
  await sendPicture(a, b);
  expect(atB.messages.map(({ mediaKind }) => mediaKind)).toEqual(["none", "image"]);
  await a.clock.skip(seconds(30));
  expect(atB.messages.find(({ mediaKind }) => mediaKind === "video")?.reaction).toBe("👍");
});

// The names are also the methods called on the wire below. Without `as const` they would be plain
// strings, which can't index it.
test.for(["cut", "swallow"] as const)(
  "an upload in parts outlives a wire that is %s for a minute",
  async (how) => {
    const { a, b, atA } = await friends();
    await filmUntil(a, atA, "uploading");
    a.wire[how]();
    await a.clock.skip(minutes(1));
    a.wire.mend();
    await a.clock.skip(minutes(1));
    await expectFilmOnce(b, a);
  },
);

// A kill loses the extras, which `Uploads` holds in memory, so even an uploaded film passes
// through `Upload.run` again. What was stored by then decides which steps that run can skip.
test.for(["sealed", "uploading", "uploaded"] as const)(
  "a film that is %s at a kill arrives once",
  async (moment) => {
    const { a, b, atA } = await friends();
    await filmUntil(a, atA, moment);
    await a.kill();
    await a.start();
    await a.clock.skip(seconds(20));
    await expectFilmOnce(b, a);
  },
);

test("a film whose sealing was killed shows as not sent, also offline, and leaves no file", async () => {
  const { a, b, atA } = await friends();
  await filmUntil(a, atA, "sealing");
  await a.kill();
  // Cut before the start, so that the verdict on the film can't depend on the relay.
  a.wire.cut();
  await a.start();
  const [message] = chatOf(a, b).messages as [Message];
  expect([message.mediaGone, a.app.outbox.outboxStuck(message), await filesAt(a)]).toEqual([true, true, []]);
  a.wire.mend();
  await say(a, b, "sorry");
  await a.clock.skip(minutes(1));
  // `toMatchObject` also compares the length of arrays, so this proves that the film did not
  // follow the text.
  expect(await storedAt(b, a)).toMatchObject([{ text: "sorry" }]);
});

test.for(["sealing", "uploading"] as const)(
  "the lock stops a film that is %s, and it goes on afterwards",
  async (moment) => {
    const { a, b, atA } = await friends();
    await withLock(a);
    await filmUntil(a, atA, moment);
    await a.app.appLock.lockNow();
    await a.clock.skip(minutes(5));
    // An aborted signal makes `#try` return before `#failed` can log, and an upload cut short
    // never reaches `#logDone`. Either line would mean that the lock didn't stop the work.
    expect(a.log.join()).not.toMatch(/upload_(ok|fail)/);
    await a.app.appLock.unlock();
    await a.clock.skip(seconds(20));
    await expectFilmOnce(b, a);
  },
);

const takings: Record<string, (app: AppState, chat: Conversation, message: Message) => Promise<void>> = {
  unsend: ({ messages }, chat, message) => messages.unsend(chat, message),
  deleteForMe: ({ messages }, chat, message) => messages.deleteForMe(chat, message),
  deleteForThem: ({ messages }, chat, message) => messages.deleteForThem(chat, message),
  clearChat: ({ conversations }, chat) => conversations.clearChat(chat),
  deleteConversation: ({ conversations }, chat) => conversations.deleteConversation(chat),
};

// While an upload runs, `#try` looks again at changes of the app and aborts once the message is
// gone or its item has left the outbox. Both moments get fresh friends, so nothing is carried over
// from the first round.
test.for(Object.entries(takings))(
  "a film never leaves after %s, while it is sealed or uploaded",
  async ([how, take]) => {
    for (const moment of ["sealing", "uploading"] as const) {
      const { a, b, atA } = await friends();
      const message = await filmUntil(a, atA, moment);
      // A busy machine could send the rest before the deletion has begun.
      a.wire.swallow();
      await take(a.app, atA, message);
      a.wire.mend();
      await a.clock.skip(minutes(1));
      expect(await storedAt(b, a)).toEqual([]);
      expect(a.log.join()).not.toMatch(/upload_(ok|fail)|seal_fail/);
      // Deleting for the other side alone leaves the sender's own copy in place.
      expect(await filesAt(a)).toHaveLength(how === "deleteForThem" ? 1 : 0);
      expect(await a.app.messageStore.loadOutbox()).toEqual([]);
      // A begun upload is noted by chat and wire id. `onProgress` returns early after an abort,
      // since a late call would otherwise write the note back.
      expect(a.app.rows.begunUploads.all.size).toBe(0);
    }
  },
);

// In the test before, the film's file is gone a minute after `deleteForMe`. Here the undo comes
// after two seconds and must still find all that the upload needs to go on.
test("a film whose deletion is undone still arrives", async () => {
  const { a, b, atA } = await friends();
  await a.app.messages.deleteForMe(atA, await filmUntil(a, atA, "uploading"));
  await a.clock.skip(seconds(2));
  await a.app.messages.undoDeleteForMe();
  await a.clock.skip(seconds(2));
  await expectFilmOnce(b, a);
});

test("a disk that fills during an upload costs no second upload", async () => {
  const { a, b, atA } = await friends();
  await filmUntil(a, atA, "uploading");
  a.disk.fill();
  await a.clock.skip(minutes(2));
  a.disk.free();
  await a.clock.skip(minutes(2));
  await expectFilmOnce(b, a);
  // `upload_ok` is logged only in the branch that really uploads. Tries that merely repeat the
  // storing of the blob id add no line, so one line means one upload.
  expect(a.log.filter((line) => line.includes("upload_ok"))).toHaveLength(1);
});

test("a disk that fills while a film is sealed tells the user, and keeps no half of it", async () => {
  const { a, atA } = await friends();
  const message = await filmUntil(a, atA, "sealing");
  a.disk.fill();
  await a.clock.settle();
  expect(a.app.media.sending.takeSendNotice()).toContain('"Film.mp4" could not be sent');
  expect([message.mediaGone, a.app.outbox.outboxStuck(message), await filesAt(a)]).toEqual([true, true, []]);
});

test("an upload that the relay keeps failing is given up after an hour, until the user tries again", async () => {
  const { a, b, atA, atB } = await friends();
  a.relay.test.answer("/api/blobs", 500);
  const photo = await sendPicture(a, b);
  await a.clock.skip(minutes(5));
  expect(a.app.outbox.outboxStuck(photo)).toBe(false);
  await a.clock.skip(hours(1));
  expect(a.app.outbox.outboxStuck(photo)).toBe(true);
  // The retried photo meets one more failure. It still has to arrive, so the user's retry must
  // begin a new count and not continue the one that ran out.
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  await a.app.outbox.retryStuck(atA, photo);
  await a.clock.skip(minutes(3));
  expect(atB.messages).toHaveLength(1);
});

// A full relay isn't counted as a failure, so the photo never becomes stuck. The rest between
// tries is a quarter of the time since the relay was first full: after 60 minutes it is 15, and
// from 4 hours on it stays at the longest, one hour. That keeps the tries few, and the last hour
// of the test long enough for another.
test("a photo waits as long as a text for whoever runs the relay to make room", async () => {
  const { a, b, atB } = await friends();
  const { limits } = a.relay.test;
  const usual = limits.filesSpareBytes;
  limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  const photo = await sendPicture(a, b);
  await a.clock.skip(hours(5));
  expect(a.app.outbox.outboxStuck(photo)).toBe(false);
  // Each try brings the relay the whole file.
  const tries = a.log.filter((line) => line.includes("upload_fail"));
  expect(tries.length).toBeLessThan(40);
  limits.filesSpareBytes = usual;
  await a.clock.skip(hours(1));
  expect(atB.messages).toHaveLength(1);
});

test("a file that the relay calls too large shows as not sent at once, with the relay's limit", async () => {
  const { a, b } = await friends();
  a.relay.test.limits.mediaBytes = 3_000_000;
  const message = await sendLarge(a, b);
  expect(a.app.outbox.outboxStuck(message)).toBe(true);
  expect(a.app.media.sending.takeSendNotice()).toBe(
    '"All.zip" is too large for this relay. It takes up to 3MB.',
  );
});

// This answer names no limit, so `maxBytes` is undefined and the notice ends without the sentence
// about it. Ten minutes with one log line show that the refusal is final.
test("a photo that is too large for something on the way goes up once, and the user reads why it wasn't sent", async () => {
  const { a, b } = await friends();
  a.relay.test.answer("/api/blobs", 413);
  const photo = await sendPicture(a, b);
  await a.clock.skip(minutes(10));
  expect(a.app.outbox.outboxStuck(photo)).toBe(true);
  expect(a.app.media.sending.takeSendNotice()).toBe('"photo.png" is too large for this relay.');
  expect(a.log.filter((line) => line.includes("upload_fail"))).toHaveLength(1);
});

// Each text has the outbox look through its items again. The photo is in `#resting` and is passed
// over until the timer of the transfers clears that set.
test("a photo that failed waits for its next try, however much else is written meanwhile", async () => {
  const { a, b, atB } = await friends();
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  await sendPicture(a, b);
  for (const text of ["one", "two", "three"]) await say(a, b, text);
  expect(atB.messages).toHaveLength(3);
  await a.clock.skip(seconds(6));
  expect(atB.messages).toHaveLength(4);
});

const breaks: Record<string, readonly [(phone: Phone) => unknown, (phone: Phone) => unknown]> = {
  "a cut": [({ wire }) => wire.cut(), ({ wire }) => wire.mend()],
  "the lock": [({ app }) => app.appLock.lockNow(), ({ app }) => app.appLock.unlock()],
  "a kill": [
    async (phone) => {
      // The order counts: with the wire cut no further part goes up, then the note of the begun
      // upload is saved, and only then is the app killed. The wire is mended for the start that
      // follows.
      phone.wire.cut();
      await phone.app.rows.saved();
      await phone.kill();
      phone.wire.mend();
    },
    (phone) => phone.start(),
  ],
};

test.for(Object.keys(breaks))("after %s, only the missing parts of a film go up", async (how) => {
  const { a, b, atA } = await friends();
  const [stop, goOn] = breaks[how] ?? [];
  if (how === "the lock") await withLock(a);
  await filmUntil(a, atA, "uploading");
  await stop?.(a);
  await a.clock.skip(seconds(30));
  // Cleared between stop and resumption, so that the paths read below belong to the second go
  // alone.
  a.relay.test.asked.clear();
  await goOn?.(a);
  await a.clock.skip(minutes(1));
  await expectFilmOnce(b, a);
  const parts = [...a.relay.test.asked].flatMap((path) => /parts\/(\d)$/.exec(path)?.[1] ?? []);
  // Part 2 is left out on purpose, as it may or may not have gone up before the stop. Part 1 must
  // not be asked for again, and part 3 must be.
  expect([parts.includes("1"), parts.includes("3")]).toEqual([false, true]);
});

test("a film whose parts the relay has forgotten by the next start arrives all the same", async () => {
  const { a, b, atA } = await friends();
  await filmUntil(a, atA, "uploading");
  await breaks["a kill"]?.[0](a);
  await a.clock.jump(hours(49));
  await a.start();
  await a.clock.skip(minutes(1));
  await expectFilmOnce(b, a);
});

test("a film that the relay had whole at a kill, and couldn't say so, doesn't go up again", async () => {
  const { a, b, atA } = await friends();
  await filmUntil(a, atA, "uploading");
  // `onProgress` sets the progress and notes the begun upload in one synchronous go. Once
  // `uploading` holds, the note with the upload's id is therefore there.
  const [begun] = a.app.rows.begunUploads.get(atA.contact.id)?.values() ?? [];
  const path = `/api/blobs/v2/${begun?.at?.upload}`;
  a.relay.test.withholdReply(`${path}/complete`);
  await vi.waitUntil(() => a.relay.test.asked.has(`${path}/complete`));
  await breaks["a kill"]?.[0](a);
  a.relay.test.asked.clear();
  await a.start();
  await a.clock.skip(minutes(1));
  await expectFilmOnce(b, a);
  expect([...a.relay.test.asked].filter((asked) => asked.includes("/parts/"))).toEqual([]);
});

test("a film of which a part gets through now and then isn't given up", async () => {
  const { a, b, atA } = await friends();
  const message = await filmUntil(a, atA, "uploading");
  const [begun] = a.app.rows.begunUploads.get(atA.contact.id)?.values() ?? [];
  const parts = `/api/blobs/v2/${begun?.at?.upload}/parts`;
  // In the first round parts 2 and 3 both keep failing. In the second, part 2 fails once and then
  // passes, which has `notSent` forget the earlier failures. The rounds add up to 80 minutes, but
  // neither alone lasts the hour after which an upload is given up.
  for (const missing of [2, 3]) {
    for (const part of [2, 3])
      a.relay.test.answer(`${parts}/${part}`, 503, {}, { times: part < missing ? 1 : 99 });
    await a.clock.skip(minutes(40));
  }
  expect(a.app.outbox.outboxStuck(message)).toBe(false);
  a.relay.test.answer(`${parts}/3`, 503, {}, { times: 1 });
  await a.clock.skip(minutes(5));
  await expectFilmOnce(b, a);
});

test("a film whose file was damaged here isn't sent without end", async () => {
  const { a, atA } = await friends();
  a.wire.cut();
  const message = await filmUntil(a, atA, "sealed");
  const file = await open(message.mediaPath ?? "", "r+");
  // Overwrites 100 bytes in place, 5 MiB into the file and so within the second of its three
  // parts; `r+` keeps the rest and the length. This film also fails for 80 minutes, but unlike the
  // one above it ends up stuck.
  await file.write(noise(100), 0, 100, 5 << 20);
  await file.close();
  a.wire.mend();
  await a.clock.skip(minutes(80));
  expect(a.app.outbox.outboxStuck(message)).toBe(true);
});

test("a file that no longer fits one request is sealed anew in parts", async () => {
  const { a, b, atB } = await friends();
  // Cut first, so that the file is sealed in one piece under the old limit but not yet uploaded.
  // The film's 9,437,184 bytes then exceed the new limit of 5,000,000, and `#toPartsIfTooLarge`
  // seals it anew.
  a.wire.cut();
  await a.clock.settle();
  await sendFile(a, b, { bytes: film });
  a.relay.test.limits.oneRequestBytes = 5_000_000;
  a.wire.mend();
  await a.clock.skip(minutes(1));
  const got = await b.app.media.files.mediaBytes(atB.messages[0] as Message);
  expect(got && Buffer.compare(got, film)).toBe(0);
  expect(await filesAt(a)).toEqual([expect.stringMatching(/^local_.*_p\.pdf\.enc$/)]);
});

// The relay deletes a file once the number of accounts given at its upload have it. With the old
// number, b and the new member could use it up before c is back, so `#uploadForAll` uploads again
// when the group has grown.
test("a member who is added during an upload doesn't use up the copy of one who is offline", async () => {
  const { a, b, c, gid } = await trio();
  const d = await a.beside();
  await d.register();
  await d.app.contacts.addContact("", "", idOf(a));
  c.wire.cut();
  await filmUntil(a, groupChat(a, gid), "uploading");
  // The next part waits for the clock, and then the same upload goes on.
  a.wire.cut();
  await a.clock.settle();
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  a.wire.mend();
  await a.clock.skip(minutes(1));
  c.wire.mend();
  await a.clock.skip(minutes(1));
  for (const member of [b, c, d]) {
    const [got] = (await writtenAt(member, gid)) as [Message];
    expect(digestOf(await member.app.media.files.mediaBytes(got))).toBe(digestOf(film));
  }
  expect(a.log.join()).not.toContain("upload_fail");
});

test.for(["the wire", "a kill", "the receipt"] as const)(
  "a photo whose answer was lost with %s reaches a device that was linked since, though the relay has deleted its file",
  async (how) => {
    const { a, b, atB } = await friends();
    await say(a, b, "hello");
    if (how !== "the receipt") a.relay.test.withholdReply("sealed:send");
    // Takes the id as it is now. A later try sets `message.blobId` anew once the relay no longer
    // has the file.
    const { blobId } = await sendPicture(a, b);
    expect(atB.messages).toHaveLength(2);
    if (how === "the receipt") {
      a.relay.test.drop(idOf(a), 1);
      await a.clock.skip(seconds(10));
    }
    if (how === "a kill") await a.kill();
    const tablet = await b.another();
    if (how === "a kill") await a.start();
    await a.clock.skip(minutes(2));
    const [got] = (await storedAt(tablet, a)).filter(({ mediaKind }) => mediaKind === "image");
    expect(await tablet.app.media.files.mediaBytes(got as Message)).toBeDefined();
    // A different id shows that the file went up again for the tablet, and the length of 2 that
    // b's first device didn't store the photo twice.
    expect([got?.blobId === blobId, await storedAt(b, a)]).toMatchObject([false, { length: 2 }]);
  },
);

test("files that the relay refuses for now aren't looked for without end, and arrive later", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const { limits } = a.relay.test;
  const { envelopesPerMinute } = limits;
  limits.envelopesPerMinute = 0;
  for (let count = 0; count < 3; count++) await sendPicture(a, b);
  await a.clock.skip(minutes(2));
  // `#looks` grants an item one look in 15 seconds, so about 8 in two minutes and 24 for the three
  // photos.
  expect(a.log.filter((line) => line.includes("outbox_waits")).length).toBeLessThan(40);
  limits.envelopesPerMinute = envelopesPerMinute;
  await a.clock.skip(minutes(2));
  expect((await storedAt(b, a)).filter(({ mediaKind }) => mediaKind === "image")).toHaveLength(3);
});

test("a photo whose upload takes longer than its own time still arrives", async () => {
  const { a, b, atB } = await friends();
  const release = a.relay.test.holdRequests("/api/blobs");
  await sendPicture(a, b, { msgTtlSec: 10 });
  await a.clock.skip(seconds(25));
  release();
  await a.clock.settle();
  // The 10 seconds run from the arrival, not from the sending 25 seconds earlier.
  expect(atB.messages[0]?.expiresAt).toBe(b.clock.now() + seconds(10));
});

test("the time that an item needs to get ready isn't taken from its reader's timer", async () => {
  // Never settles, so the video can leave only once the sender stops waiting for its poster.
  const poster: Videos["poster"] = () => new Promise(() => {});
  const { a, b, atB } = await friends({ parts: { videos: { poster } as Videos } });
  await sendVideo(a, b, { msgTtlSec: 30 });
  expect(atB.messages).toEqual([]);
  await a.clock.skip(seconds(10));
  expect(atB.messages[0]?.expiresAt).toBe(b.clock.now() + seconds(30));
});

test("a photo waits for a friend who is away, also when its sender moves to new words meanwhile", async () => {
  const { a, b } = await friends();
  const pin = "246813";
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.clock.skip(minutes(1));
  b.wire.cut();
  await a.clock.settle();
  await sendPicture(a, b);
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  await a.restart();
  await a.clock.skip(minutes(2));
  b.wire.mend();
  await a.clock.skip(minutes(2));
  const [got] = (await storedAt(b, a)).filter(({ mediaKind }) => mediaKind === "image");
  // Opens the file itself: the message could be stored at b even if the relay no longer had what
  // it points to.
  expect(await b.app.media.files.mediaBytes(got as Message)).toBeDefined();
});
