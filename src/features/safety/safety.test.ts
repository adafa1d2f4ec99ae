/*
 * Runs whole phones against a test relay to check how pictures, videos and texts are judged: what
 * arrives is covered, the sender is asked first, and the judging model is fetched, kept or
 * refused. `guarded` gives two friends whose model is in use; other tests start without one to see
 * what happens then. A picture's width decides its score: 150 is veiled and 149 isn't, 100 makes
 * the sender's phone ask and 99 doesn't, 800 breaks a group's rule and 799 doesn't. Clocks are
 * moved and wires cut to reach waits and failures.
 */
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { noise, receiveMedia, uploaded } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishSafetyModel, WidthRunner } from "#test/safety-model.ts";
import { batchPicture, sendPicture, sendVideo } from "#test/send-media.ts";

/** Two friends whose guards are ready. */
async function guarded() {
  // One runner serves both phones, so its count of pictures, and a spy set on it, see the work of
  // both.
  const runner = new WidthRunner();
  const two = await friends({ build: { publisherKey }, parts: { safetyRunner: runner } });
  await publishSafetyModel(two.a.relay);
  for (const { program } of [two.a, two.b]) await program.mediaGuard.ensure();
  return { ...two, runner };
}

const filesOf = ({ folder }: Phone) => readdir(folder, { recursive: true });

test("a photo at the bar is veiled, isn't scored again after a restart, and takes its verdict along", async () => {
  const { a, b, runner } = await guarded();
  for (const width of [150, 149]) await sendPicture(a, b, { bytes: png(width, 10) });
  // The verdict has to be awaited first, because `mediaVeil` answers at once and can't wait for a
  // score.
  const veils = async (accountId?: string) => {
    const photos = await storedAt(b, a);
    for (const photo of photos) await b.app.safety.verdicts.ensureMediaVerdict(photo);
    return photos.map((photo) => b.app.safety.verdicts.mediaVeil(accountId, photo));
  };
  expect(await veils()).toEqual(["sensitive", "none"]);

  const notebook = await b.app.reruv.createFocus("Notes");
  for (const photo of await storedAt(b, a))
    await b.app.reruv.addToFocus(notebook?.contact.id ?? "", chatOf(b, a), photo);
  // No `ensureMediaVerdict` here: the copies must be veiled by the verdicts that were filed along
  // with them.
  const filed = notebook?.messages.map((entry) => b.app.safety.verdicts.mediaVeil(undefined, entry));
  expect(filed).toEqual(["sensitive", "none"]);

  // The same count after the restart shows that the verdicts were read back and not worked out
  // again.
  const scored = runner.pictures;
  await b.kill();
  await b.start();
  expect([await veils(), runner.pictures]).toEqual([["sensitive", "none"], scored]);
  const sender = a.app.relayAccountId ?? "";
  // Muting lifts the veil only where the sender's account is named. Asked without one, the same
  // photo stays veiled.
  await b.app.chatSettings.muteSafetyChat(sender);
  expect([await veils(sender), await veils()]).toEqual([
    ["none", "none"],
    ["sensitive", "none"],
  ]);

  await publishSafetyModel(b.relay, { version: 2 });
  // A day is 86,400,000 ms, so this is 1 ms past it, and the newer pack is taken. Its version
  // makes both old verdicts stale: each photo is scored once more, hence `scored + 2`.
  await b.clock.jump(86_400_001);
  await b.program.mediaGuard.ensure();
  expect([await veils(), runner.pictures]).toEqual([["sensitive", "none"], scored + 2]);

  await b.app.conversations.deleteConversation(chatOf(b, a));
  expect((await filesOf(b)).filter((name) => name.includes("verdict"))).toEqual([]);
});

test("a harmless poster doesn't clear a video, whatever size its sender claims and though the lock cuts its check", async () => {
  const { a, b, runner } = await guarded();
  // Off while the video comes, so that it has no verdict yet when the check below begins.
  await b.app.settings.set("safetyMediaBlur", false);
  await sendVideo(a, b);
  const [video] = (await storedAt(b, a)) as [Message];
  const { appLock, media, safety, settings } = b.app;
  await media.posters.keepPoster(video, png(10, 10));
  // 400 << 20 is 419,430,400 bytes. Such a claim must not leave the harmless poster to speak for
  // the video.
  video.mediaSize = 400 << 20;
  await settings.set("safetyMediaBlur", true);

  // Locks the app in the middle of the scan and lets the scan fail. If this first try left a
  // "none" behind, the second one, after the unlocking, would have nothing to do and the video
  // would stay uncovered.
  runner.whileScanning = async () => {
    await appLock.close();
    throw new Error("its address has ended");
  };
  await safety.verdicts.ensureMediaVerdict(video);
  runner.whileScanning = async () => {};
  await appLock.unlock();
  await safety.verdicts.ensureMediaVerdict(video);
  expect(safety.verdicts.mediaVeil(undefined, video)).toBe("sensitive");
});

test("an explicit poster is veiled before its video is here, and also when it comes late", async () => {
  const { a, b } = await guarded();
  const blob = await uploaded(a, noise(2000));
  // Holds back the video's own bytes, so `mediaPath` stays undefined and only a poster can be
  // judged.
  b.relay.test.holdRequests(`/api/b/${blob.blobId}`);
  const video = await receiveMedia(a, b, { kind: "video", ...blob });
  const { media, safety } = b.app;
  const veil = async () => {
    await safety.verdicts.ensureMediaVerdict(video);
    return safety.verdicts.mediaVeil(undefined, video);
  };
  // With nothing to judge the veil is "none", but that must not settle the matter: the poster kept
  // next still has to be scored.
  expect([video.mediaPath, await veil()]).toEqual([undefined, "none"]);
  await media.posters.keepPoster(video, png(150, 10));
  expect(await veil()).toBe("sensitive");
});

test("a pack that can't be trusted never replaces the one in use", async () => {
  const { a } = await guarded();
  const installed = () => readFile(join(a.folder, "support/safety/model.vlmpack"));
  const good = await installed();
  const altered = async () => {
    const file = join(
      a.relay.published.folder,
      "downloads/packs/safety",
      await publishSafetyModel(a.relay, { version: 2 }),
    );
    // Reversed bytes keep the file's length, so a look at its size alone wouldn't notice the
    // change.
    await writeFile(file, (await readFile(file)).reverse());
  };
  const wrong = { freq: 0.01, amp: 1, expect: 0.9, tol: 0.001 };
  // Each pack claims version 2, so it can't be turned down merely for being no newer than the
  // installed 1. In turn: altered bytes, a path that leads out of the pack, tests the model
  // doesn't pass, a blur bar of 0, and a signature by another key than `publisherKey`.
  for (const publish of [
    altered,
    () => publishSafetyModel(a.relay, { version: 2, load: "../model" }),
    () => publishSafetyModel(a.relay, { version: 2, selftest: [wrong, wrong] }),
    () => publishSafetyModel(a.relay, { version: 2, thresholds: { blur: 0, nudge: 0.5, block: 0.5 } }),
    () => publishSafetyModel(a.relay, { version: 2 }, ed25519Pair()),
  ]) {
    await publish();
    await a.clock.jump(86_400_001);
    await a.program.mediaGuard.ensure();
    expect(a.program.mediaGuard).toMatchObject({ state: "ready", pack: { version: 1 } });
    expect(await installed()).toEqual(good);
  }
  // Without this the test would also pass if no pack had been looked at. It is "at least" five
  // because one round may log more than one failure.
  expect(
    a.log.filter((line) => /refresh_failed|load_failed|selftest_failed/.test(line)).length,
  ).toBeGreaterThanOrEqual(5);
});

test("a model that fails its tests here isn't fetched at every unlocking", async () => {
  const { a } = await friends({ build: { publisherKey }, parts: { safetyRunner: new WidthRunner() } });
  const wrong = { freq: 0.01, amp: 1, expect: 0.9, tol: 0.001 };
  await publishSafetyModel(a.relay, { selftest: [wrong, wrong] });
  const downloads = async () => {
    await a.program.mediaGuard.ensure();
    return a.log.filter((line) => line.includes("downloaded")).length;
  };
  // The count runs over the whole log, so a second 1 means that the second `ensure` downloaded
  // nothing.
  expect([await downloads(), await downloads()]).toEqual([1, 1]);
  // Left there, files that were damaged on the disk would be tried again for ever.
  expect((await filesOf(a)).filter((name) => name.endsWith("model.json"))).toEqual([]);
  // The clock isn't moved, so the earlier failure may hold back only the pack that failed, not a
  // newer one.
  await publishSafetyModel(a.relay, { version: 2 });
  await downloads();
  expect(a.program.mediaGuard.state).toBe("ready");
});

test("a window that was opened without a network has a model as soon as there is one", async () => {
  const { a } = await guarded();
  await rm(join(a.folder, "support/safety"), { recursive: true });
  await a.kill();
  a.wire.cut();
  await a.start();
  expect(a.program.mediaGuard.pack).toBeUndefined();
  a.wire.mend();
  // Nothing here calls `ensure`: the phone has to look again by itself once the wire is back.
  await a.clock.skip(minutes(5));
  expect(a.program.mediaGuard.state).toBe("ready");
});

test("a model whose download broke is fetched an hour later on a line that stays up, and not before", async () => {
  const { a } = await friends({ build: { publisherKey }, parts: { safetyRunner: new WidthRunner() } });
  const pack = await publishSafetyModel(a.relay);
  // Held so that the cut falls within the download. The wire must be cut before `release`, or the
  // pack would simply arrive.
  const release = a.relay.test.holdRequests(`/downloads/packs/safety/${pack}`);
  await a.restart();
  a.wire.cut();
  release();
  await a.clock.settle();
  a.wire.mend();
  await a.clock.skip(minutes(50));
  // After 50 minutes the line is up but the model is still missing; 20 more make 70, past the
  // hour. Both sides of the hour are needed to show the wait and its end.
  expect([a.app.connection.channelJoined, a.program.mediaGuard.state]).toEqual([true, "unavailable"]);
  await a.clock.skip(minutes(20));
  expect(a.program.mediaGuard.state).toBe("ready");
});

test("a photo isn't held up for good by a newer model that never loads", async () => {
  const { a, atA, b, runner } = await guarded();
  // It looks for a newer model too, with the same runner.
  await b.kill();
  await publishSafetyModel(a.relay, { version: 2 });
  // Only the next load hangs; later ones reach the real method.
  const load = vi.spyOn(runner, "load").mockReturnValueOnce(new Promise(() => {}));
  await a.clock.jump(86_400_001);
  void a.program.mediaGuard.ensure();
  // The photo must be sent while the load is already hanging, or the test would prove nothing.
  await vi.waitUntil(() => load.mock.calls.length > 0);
  const sent = a.app.media.sending.sendImage(atA, png(10, 10), "image/png", "photo.png");
  // The send may wait for the load, but for no more than these two minutes.
  await a.clock.jump(120_000);
  expect(await sent).toBeDefined();
  expect(a.program.mediaGuard.pack?.version).toBe(1);
});

test("neither a photo that is sent nor those in sight are held up by all that have just come", async () => {
  const { a, b, runner } = await guarded();
  const { safety, settings } = b.app;
  // With this off, `mediaMayGo` lets photos to a friend go unscored, so the shared runner's calls
  // are those of `b`.
  await a.app.settings.set("safetySenderNudge", false);
  const come = async (...widths: number[]) => {
    for (const width of widths) await sendPicture(a, b, { bytes: png(width, 10) });
  };
  // Without a verdict, as after a new model.
  await settings.set("safetyMediaBlur", false);
  await come(1, 2, 3);
  await settings.set("safetyMediaBlur", true);
  let goOn = (_score: number) => {};
  const first = new Promise<number>((resolve) => {
    goOn = resolve;
  });
  // The first score stays open until `goOn`, so that everything after it has to queue.
  const judge = vi.spyOn(runner, "scoreImageBytes").mockReturnValueOnce(first);
  await come(4, 5);
  // The messages are 1 to 5 by width, and the slice leaves out the last: 1, 2, 3 and 4 are in
  // sight, 5 isn't.
  for (const photo of chatOf(b, a).messages.slice(-5, -1)) {
    void safety.verdicts.ensureMediaVerdict(photo);
    await b.clock.settle();
  }
  await come(6);
  // Its caption was written quickly.
  void b.app.safety.sendCheck.judgeAhead(png(9, 10));
  const sent = b.app.media.sending.sendImage(chatOf(b, a), png(9, 10), "image/png", "photo.png");
  await b.clock.settle();
  // Must come before `sent` is awaited, since that photo waits behind the open score.
  goOn(0);
  await sent;
  await b.clock.settle();
  const widths = judge.mock.calls.map(([picture]) => readPictureHeader(picture)?.width);
  // 4 was already running and 1 follows it. Then the photo being sent, 9, passes the rest, and of
  // those in sight the one asked for last goes first: 3 before 2. The newcomers 5 and 6 aren't
  // among these five.
  expect(widths.slice(0, 5)).toEqual([4, 1, 9, 3, 2]);
});

test("a photo isn't held up by an update host that doesn't answer", async () => {
  const { a, atA } = await friends({ parts: { safetyRunner: new WidthRunner() } });
  expect(a.program.mediaGuard.detail).toBe("The safety model could not be downloaded yet");
  a.wire.swallow();
  void a.program.mediaGuard.ensure();
  // The clock stands still, so the send can't be waiting for a time limit. Even a width of 900
  // goes, because without a pack nothing is judged.
  expect(await a.app.media.sending.sendImage(atA, png(900, 10), "image/png", "photo.png")).toBeDefined();
});

test("the sender is asked first, and a group's rule refuses a photo in an album too", async () => {
  const { a, b, atA } = await guarded();
  const { groups, media, outgoing, safety } = a.app;
  // One answer for each photo of width 100. A third question, as for the 99, would fail the test.
  const answers = [false, true];
  safety.sendCheck.attend(async () => answers.shift() ?? expect.unreachable("asked once too often"));
  const send = (width: number) =>
    media.sending.sendImage(atA, png(width, 10), "image/png", "photo.png", { perms: "armed" });
  outgoing.armNoSave = true;
  expect([await send(100), atA.messages]).toEqual([undefined, []]);
  // The arming outlives the photo that was kept back, is used up by the one that goes (7), and is
  // gone for the next (0).
  expect([await send(100), await send(99)]).toMatchObject([{ perms: 7 }, { perms: 0 }]);

  const chat = groupChat(a, await makeGroup(a, [b]));
  await groups.admin.groupSetNoExplicitMedia(chat, true);
  await a.app.settings.set("safetySenderNudge", false);
  outgoing.armNoSave = true;
  // One photo of 800 holds back the harmless one too, since an album goes as a whole or not at
  // all.
  await media.albums.sendMediaBatch(chat, [png(10, 10), png(800, 10)].map(batchPicture), "", {
    perms: "armed",
  });
  expect(media.sending.takeSendNotice()).toBe("This group does not allow explicit photos or videos.");
  expect(chat.messages.filter(({ mediaKind }) => mediaKind === "image")).toEqual([]);
  // The 7 shows that the refused album didn't use up the arming.
  expect(await sendPicture(a, chat, { bytes: png(799, 10) })).toMatchObject({ perms: 7 });
});

test("nothing goes unasked because a chat is closed or the lock comes during the check", async () => {
  const { a, atA } = await guarded();
  const { appLock, safety } = a.app;
  const mayGo = (meanwhile: () => unknown) => {
    // Runs `meanwhile` while the item is being read, which is after `mediaMayGo` has picked whom
    // to ask.
    const readBytes = async () => {
      await meanwhile();
      return png(500, 10);
    };
    return safety.sendCheck.mediaMayGo(atA, [{ readBytes }]);
  };
  const leaveChat = safety.sendCheck.attend(async () => false);
  const leaveChatAbove = safety.sendCheck.attend(async () => true);
  // The latest asker is the one used, so this one's "yes" would count if it were still there.
  leaveChatAbove();
  // In the first call the closed chat still answers "no". In the second nobody is left to ask,
  // which alone would let the photo go; the lock has to be looked at before that.
  expect([await mayGo(leaveChat), await mayGo(() => appLock.close())]).toEqual([false, false]);
});

test("an abusive text is covered, also where it is quoted, and its notice has no text", async () => {
  const { a, b, atB } = await friends();
  b.screen.allowed = true;
  await b.app.settings.set("showMessagePreviews", true);
  await say(a, b, "w0rthless");
  const text = atB.messages.at(-1) as Message;
  // Previews are on, so only the verdict on "w0rthless", read as "worthless", can have kept the
  // text out.
  expect(b.screen.texts).toEqual([expect.stringMatching(/: New message$/)]);
  const { texts } = b.app.safety;
  const { accountId } = atB.contact;
  const covers = () => [
    texts.shouldBlurAbusive(accountId, text),
    texts.shouldBlurQuote(accountId, text.text, text),
  ];
  // Without the answered message, the quoted words are judged by themselves.
  expect([...covers(), texts.shouldBlurQuote(accountId, text.text, undefined)]).toEqual([true, true, true]);
  // Revealing goes by the message's id, so a quote that knows its message is uncovered with it.
  texts.revealFlagged(text.id);
  expect(covers()).toEqual([false, false]);
});
