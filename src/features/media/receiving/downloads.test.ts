/*
 * Follows downloads through trouble: cut wires, kills, locks, full disks, deletions and mobile
 * data. Many tests go through `interrupted`, which lets a film of three ranges begin and acts as
 * soon as the first is on the disk; the test then mends things, moves the simulated clock on and
 * checks state, files and log. Others set the free space or the relay's answers beforehand. The
 * log counts tries and successes, which the final state alone wouldn't show. After a kill or
 * restart, messages have to be looked up again, as the old objects belong to the app that ended.
 */
import { rm } from "node:fs/promises";
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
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

/** Three ranges. */
const film = noise(11_000_000);

/**
 * The receiving phone comes first, then the sender. A step may return a promise.
 */
type Step = (b: Phone, a: Phone, message: Message) => unknown;

/** `a` sends the film, and `act` happens at `b` when its first range is there. */
async function interrupted(act: Step, more = {}) {
  const { a, b } = await friends();
  await armLock(b);
  const media = { kind: "video", ...(await uploadedInParts(a, film)), ...more };
  // The hook has to be in place before the film is sent, or the first range could pass unnoticed.
  // The lock is armed earlier still, so that steps can lock and unlock.
  const acted = inMidDownload(b, (message) => act(b, a, message));
  await sendBody(a, b, { mid: "film", media });
  const message = await acted;
  await b.clock.settle();
  return { a, b, message };
}

// Each row breaks something and then mends it. The two relay rows need no mending, since their
// answers run out after 14. The 403 must count as passing too, or the film would end up as gone.
test.each<[string, Step, Step]>([
  ["a cut wire", (b) => b.wire.cut(), (b) => b.wire.mend()],
  ["a wire that swallows", (b) => b.wire.swallow(), (b) => b.wire.mend()],
  ["a kill", (b) => b.kill(), (b) => b.start().then(() => b.app.appLock.unlock())],
  ["a full disk", (b) => b.disk.fill(), (b) => b.disk.free()],
  ["the lock", (b) => b.app.appLock.lockNow(), (b) => b.app.appLock.unlock()],
  ["a relay in trouble", (b) => b.relay.test.answer("/api/b", 503, {}, { times: 14 }), () => {}],
  ["a filter on the way", (b) => b.relay.test.answer("/api/b", 403, {}, { times: 14 }), () => {}],
])("after %s a download goes on by itself", async (_, fail, mend) => {
  const { a, b, message } = await interrupted(fail);
  await b.clock.skip(seconds(45));
  // Shows that the trouble was real: 45 seconds later the film still hasn't come.
  expect(message.mediaPath).toBeUndefined();
  await mend(b, a, message);
  await b.clock.skip(minutes(3));

  // After a kill the app has new message objects, and the old one would never get its path.
  const [arrived = message] = chatOf(b, a).messages;
  expect(digestOf(await b.app.media.files.mediaBytes(arrived))).toBe(digestOf(film));
  expect(await filesAt(b)).toEqual([expect.stringMatching(/\.enc$/)]);
  // Exactly one line means that the film was finished once and never given up on the way.
  expect(b.log.filter((line) => /download_ok|media_gone/.test(line))).toHaveLength(1);
  expect(b.app.media.transfers.progressOf(arrived)).toBeUndefined();
});

test("the ranges that are on the disk aren't fetched again", async () => {
  const { b, message } = await interrupted((b) => b.wire.cut());
  const { part = "" } = b.app.media.files.downloadPathsOf(message) ?? {};
  // Damage shows that it was kept: the whole then fails its check once, and comes anew.
  const file = await b.platform.files.open(part, "change");
  await file.write(0, noise(64));
  await file.close();
  b.wire.mend();
  await b.clock.skip(minutes(1));
  // Had the first range been fetched again, it would have replaced the noise and nothing would
  // mismatch. A second mismatch would mean that the damaged part was used again.
  expect(b.log.filter((line) => line.includes("root mismatch"))).toHaveLength(1);
  expect(digestOf(await b.app.media.files.mediaBytes(message))).toBe(digestOf(film));
});

/**
 * Gives a step that takes back the film by the `mid` which `interrupted` has set. The mode is left
 * open unless a row names one.
 */
const unsend =
  (mode?: string): Step =>
  (b, a) =>
    sendBody(a, b, { ctl: { op: "unsend", target: "film", mode } });

test.each<[string, Step]>([
  ["its chat is deleted", (b, a) => b.app.conversations.deleteConversation(chatOf(b, a))],
  ["its chat is cleared", (b, a) => b.app.conversations.clearChat(chatOf(b, a))],
  ["it is deleted here", (b, a, message) => b.app.messages.deleteForMe(chatOf(b, a), message)],
  ["it is burnt", (b, a, message) => b.app.messages.burnViewOnce(chatOf(b, a), message)],
  [
    "its time is up",
    async (b) => {
      // Without the cut, the film would be complete long before its 60 seconds are over, and the
      // row would no longer test a deletion in mid-download.
      b.wire.cut();
      await b.clock.skip(seconds(61));
      await b.app.disappearing.sweepExpiredMessages();
      b.wire.mend();
    },
  ],
  ["it is unsent", unsend()],
  ["it is unsent and leaves a mark", unsend("stone")],
])("nothing stays of a download when %s meanwhile, and a viewer can't fetch it again", async (_, remove) => {
  const held: [Conversation, Message][] = [];
  const { b } = await interrupted(
    (b, a, message) => {
      // A copy from before the removal, as a viewer that is still open might hold. Whatever the
      // removal changes in the message itself can't help the check below.
      held.push([chatOf(b, a), { ...message }]);
      return remove(b, a, message);
    },
    { vo: true, ttl: 60 },
  );
  await b.clock.skip(seconds(10));
  // `#try` asks the history before it fetches, so even a message that looks intact gives no file
  // once it is gone from there.
  for (const item of held) expect(await b.app.media.downloads.ensureMediaLocal(...item)).toBeUndefined();
  expect(await filesAt(b)).toEqual([]);
});

test("a film that was whole just before a kill is kept, although the relay no longer has it", async () => {
  const { a, b, atB } = await friends();
  const message = await receiveMedia(a, b, { kind: "video", ...(await uploadedInParts(a, film)) });
  // Puts the row back to how a kill leaves it between the last byte and `keepDownload`: the whole
  // file is there, but no row names it.
  await b.app.messageStore.insertMessage(atB.contact.id, { ...message, mediaPath: undefined });
  // With a 404 for each request, only the file on the disk can save the message.
  b.relay.test.answer("/api/b", 404);
  await b.restart();
  expect((await storedAt(b, a))[0]).toMatchObject({ mediaPath: message.mediaPath, mediaGone: false });
});

test("a deletion that is undone in mid-download leaves the film whole", async () => {
  // The undo comes after the download was interrupted. It has to bring back the file as well as
  // the message, with no tap.
  const { a, b } = await interrupted((b, a, message) => b.app.messages.deleteForMe(chatOf(b, a), message));
  await b.app.messages.undoDeleteForMe();
  await b.clock.settle();
  expect(chatOf(b, a).messages.map((message) => b.app.media.downloads.stateOf(message))).toEqual(["local"]);
});

test("after a start, also items that aren't loaded are fetched", async () => {
  const { a, b, atB } = await friends();
  const { blobId, key } = await uploaded(a, noise(9));
  const photo = { mediaKind: "image", blobId: String(blobId), mediaKey: String(key) } as const;
  // Rows written straight into the store start no download, so all 210 are left to the restart.
  for (let index = 0; index < 210; index++)
    await b.app.messageStore.insertMessage(atB.contact.id, newMessage(`in${index}`, false, "", 5, photo));
  await b.restart();
  // Guards the test itself: if every message were loaded, the check below would say nothing about
  // those that aren't.
  expect(chatOf(b, a).messages.length).toBeLessThan(210);
  expect((await storedAt(b, a)).filter(({ mediaPath }) => !mediaPath)).toEqual([]);
});

test("on mobile data photos wait for a tap, the setting or a free link, and sounds don't", async () => {
  const { a, b, atB, backOnWiFi } = await friendsOnMobileData();
  const { downloads, link } = b.app.media;
  const send = async (more = {}) => receiveMedia(a, b, { ...(await uploaded(a, noise(9))), ...more });
  const states = () => atB.messages.map((message) => downloads.stateOf(message)).join(" ");
  const tapped = await send();
  for (const more of [{}, { kind: "voice" }, { kind: "file", name: "a.mp3" }]) await send(more);
  expect(states()).toBe("held held local local");
  // Two taps at once must share one download. Both get the same path, and the log counts three
  // successes: the voice note, the sound file and this photo once.
  const paths = await Promise.all([1, 2].map(() => downloads.ensureMediaLocal(atB, tapped)));
  expect([states(), paths]).toEqual(["local held local local", [tapped.mediaPath, tapped.mediaPath]]);
  expect(b.log.filter((line) => line.includes("download_ok"))).toHaveLength(3);

  // Switching the setting on fetches the photo that waits. It is switched off again before the
  // next one is sent, so that this one is held.
  await link.setAutoDownloadCellular(true);
  await b.clock.settle();
  await link.setAutoDownloadCellular(false);
  await send();
  expect(states()).toBe("local local local local held");
  backOnWiFi();
  // The connection breaks and returns, now on Wi-Fi, and the last photo comes without a tap.
  b.wire.cut();
  b.wire.mend();
  await b.clock.skip(seconds(30));
  expect(states()).toBe("local local local local local");
});

test("a file that was lost reads as gone and comes back with a tap", async () => {
  const { a, b, atB } = await friends();
  const { downloads, files } = b.app.media;
  const message = await receiveMedia(a, b, await uploaded(a, noise(9)));
  await rm(message.mediaPath ?? "");
  // The order matters: the read comes first and finds the file lost, and only then is the state
  // asked for.
  expect([await files.mediaBytes(message), downloads.stateOf(message)]).toEqual([undefined, "gone"]);
  await downloads.ensureMediaLocal(atB, message);
  expect([(await files.mediaBytes(message))?.length, downloads.stateOf(message)]).toEqual([9, "local"]);
});

test("retries slow down and end, and begin anew when the user comes back", async () => {
  const { a, b } = await friends();
  const blob = await uploaded(a, noise(9));
  // 34 rounds of three tries use up all 102 answers, so the round after them succeeds.
  b.relay.test.answer("/api/b", 503, {}, { times: 34 * 3 });
  const message = await receiveMedia(a, b, blob);
  const rounds = () => b.log.filter((line) => line.includes("download_waits")).length;
  // One number for each round. With a key that isn't v2, the pauses between three tries take 1 + 2
  // = 3 seconds, which leaves waits of 5, 15, 30 and 60 before the later rounds.
  await b.clock.skip(seconds(3 + 8 + 18 + 33 + 63));
  expect(rounds()).toBe(5);
  await b.clock.skip(hours(1.1));
  expect([rounds(), b.app.media.downloads.stateOf(message)]).toEqual([34, "coming"]);
  b.app.lifecycle.onAppResumed();
  // One second is enough, so the return of the user starts a round at once instead of waiting out
  // the last pause.
  await b.clock.skip(seconds(1));
  expect(b.app.media.downloads.stateOf(message)).toBe("local");
});

test("films leave room for words, and come once another program has made some", async () => {
  const { a, b, atB } = await friends();
  const { downloads } = b.app.media;
  const states = () => atB.messages.map((message) => downloads.stateOf(message)).join(" ");
  const small = await uploadedInParts(a, noise(1e6));
  const large = await uploadedInParts(a, noise(3e6));
  b.disk.leave(205e6);
  // Each of the large ones has room, but not both.
  for (const [mid, film] of Object.entries({ one: large, two: large, three: small }))
    await sendBody(a, b, { mid, media: { kind: "video", ...film } });
  await b.clock.settle();
  // The first film leaves 202e6 bytes. The second would leave 199e6 and is refused, while the
  // small one leaves 201e6 and still fits.
  expect(states()).toBe("local noRoom local");
  // As much as was left when the second film was refused, so neither the restart nor ten minutes
  // may change its state.
  b.disk.leave(202e6);
  await b.restart();
  await b.clock.skip(minutes(10));
  const waiting = () => chatOf(b, a).messages.map((message) => b.app.media.downloads.stateOf(message));
  expect(waiting()).toEqual(["local", "noRoom", "local"]);
  b.disk.free();
  await b.clock.skip(seconds(10));
  expect(waiting()).toEqual(["local", "local", "local"]);
});

test("what somebody taps may take the room for words, but for the last of it", async () => {
  const { a, b, atB } = await friends();
  const { downloads } = b.app.media;
  b.disk.leave(20e6);
  const photo = await receiveMedia(a, b, await uploaded(a, noise(9)));
  // A lack of room is thrown, while a message that is gone gives `undefined`, so a caller can tell
  // the two apart.
  await expect(downloads.ensureMediaLocal(atB, photo)).rejects.toMatchObject({ code: "full" });
  expect(downloads.stateOf(photo)).toBe("noRoom");
  // Far less than the films above needed to leave free, but enough for a tap: `take` is told that
  // somebody asked.
  b.disk.leave(21e6);
  expect(await downloads.ensureMediaLocal(atB, photo)).toBe(photo.mediaPath);
});

test.each<[string, Step, Step]>([
  ["it comes", (b) => b.disk.fill(), () => {}],
  [
    "Velmura is closed",
    (b) => b.kill(),
    async (b) => {
      b.disk.leave(100e6);
      await b.start();
      await b.app.appLock.unlock();
    },
  ],
])(
  "a film gives back what it has taken when another program fills the disk while %s",
  async (_, act, then) => {
    const { a, b, message } = await interrupted(act);
    await then(b, a, message);
    await b.clock.skip(seconds(45));
    const states = chatOf(b, a).messages.map((message) => b.app.media.downloads.stateOf(message));
    // Both ways end in `#leaveRoom`: a write that fails on the full disk, and a new start that
    // finds too little room. Either deletes the part that had come.
    expect([await filesAt(b), states]).toEqual([[], ["noRoom"]]);
  },
);

test("a film that has waited for its turn goes by the room that is left then", async () => {
  const { a, b, atB } = await friends();
  const films = await Promise.all([1, 2, 3].map(() => uploadedInParts(a, film)));
  // The space shrinks when the first range is there, while the third film still waits in the lane.
  const fuller = inMidDownload(b, () => b.disk.leave(100e6));
  b.wire.cut();
  for (const [mid, media] of films.entries())
    await sendBody(a, b, { mid: `${mid}`, media: { kind: "video", ...media } });
  b.wire.mend();
  await b.clock.skip(minutes(1));
  await fuller;
  // Room is taken inside `lane.run`, when the turn has come. Had it been judged on arrival, the
  // third film would have been let through.
  expect(b.app.media.downloads.stateOf(atB.messages[2] as Message)).toBe("noRoom");
});
