/*
 * Runs the roads for attaching without a window, from files that are chosen, dropped, pasted or
 * captured to the messages in both chats. `user` makes two friends and replaces the file chooser,
 * the clipboard and the scaling of pictures. A test sets the choice, starts a road and answers the
 * pages that the road puts on `app.pages.stack`. A road waits for these answers, so it is started
 * first and awaited last. Messages, the notice shown and the folder for temporary files then tell
 * how it ended.
 */
import { readdir } from "node:fs/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { Review, videoFile } from "#features/media/camera/review.ts";
import { chosenFile } from "#platform/chosen-file.ts";
import type { ChosenFile, Desk, Pictures, WaitingFiles } from "#platform/platform.ts";
import type { Message } from "#records/message.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { armLock } from "#test/media.ts";
import { putUnderRules } from "#test/orgs.ts";
import type { Phone } from "#test/phone.ts";
import { bmp, png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { sendFile, sendPicture, sendVoice } from "#test/send-media.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { Visit } from "../../visit.ts";
import type { Captioned, CaptionSheetProps } from "./caption-sheet.tsx";
import { attachFileFromDevice } from "./device-files.ts";
import { attachFromDevice } from "./device-media.ts";
import {
  attachCamera,
  attachFile,
  attachGif,
  Gates,
  pasteMedia,
  sendCaptured,
  sendDropped,
} from "./roads.ts";

/**
 * Without bytes the content is the name itself, so `file("not.jpg")` is a picture by name alone.
 * Without a type, name and content are all there is to judge it by.
 */
const file = (name: string, bytes: Uint8Array = utf8(name), type = "") =>
  chosenFile(new File([bytes as BlobPart], name, { type }));
const photo = (name = "photo.png") => file(name, png(4, 3));
const plain = (caption = ""): Captioned => ({ caption, viewOnce: false });
/** With this limit at the relay, an item of more than 130,368 bytes goes in parts. */
const oneRequestBytes = 200_000;
/**
 * One byte over the limit, the smallest file that takes the way in parts.
 */
const large = (name: string) => file(name, new Uint8Array(130_369));

/** A user without a window, in a chat whose last message is the friend's. Their answers go to the page on top. */
async function user() {
  vi.stubGlobal("document", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  // `chooseFiles` reads this variable when it is called, so a road gets the latest choice.
  // `copied` is one array that tests push to, and must not be replaced.
  let chosen: ChosenFile[] = [];
  const copied: WaitingFiles["files"][number][] = [];
  const desk = {
    chooseFiles: async () => chosen,
    // The casts hide that the rest of the desk isn't there: a road that called another of its
    // methods would throw.
    clipboardFiles: async () => ({ files: copied, folders: 0 }),
  } as Partial<Desk> as Desk;
  const pictures = {
    // Whatever is scaled comes back as the same tiny picture, so tests in this file can judge the
    // name, type and order of photos but not their pixels.
    scaled: async () => ({ bytes: png(2, 2), width: 2, height: 2 }),
  } as Partial<Pictures> as Pictures;
  const { a, b } = await friends({ parts: { desk, pictures } });
  Object.assign(a.relay.test.limits, { oneRequestBytes, mediaBytes: 1_024_065_536 });
  await a.restart();
  await say(b, a, "Well?");
  // Taken from the phone after the restart and not before, so that the tests hold the app that is
  // running.
  const { app, clock } = a;
  const visit = new Visit(app, chatOf(a, b));
  const gates = new Gates(new Place(app), visit);
  /** The review of a video is passed as it is. */
  async function asked(): Promise<CaptionSheetProps> {
    // Waits for the page on top and returns its props without closing it. A video review is closed
    // with what its own Send gives, and the search goes on with the page that follows. A test that
    // wants to answer the review itself must read the stack directly.
    const { close, props } = await vi.waitUntil(() => app.pages.stack.at(-1), 30_000);
    if (!("review" in props)) return props as CaptionSheetProps;
    close(await (props.review as Review).send(false));
    return asked();
  }
  return {
    a,
    app,
    asked,
    b,
    copied,
    gates,
    pictures,
    visit,
    oneShot: visit.draft.oneShot,
    question: visit.conversation.messages[0] as Message,
    choose(...files: ChosenFile[]) {
      chosen = files;
    },
    /** Gives what was asked. */
    async answer(road: Promise<unknown>, ...answers: (Captioned | boolean | undefined)[]) {
      // Each answer waits for a page, keeps its props and closes it; undefined means that the user
      // cancels. With fewer answers than the road has pages, `await road` would never end. The
      // clock is settled last, so that the sending which the road has started gets done as well.
      const all = [];
      for (const given of answers) {
        all.push(await asked());
        app.pages.stack.at(-1)?.close(given);
      }
      await road;
      await clock.settle();
      return all;
    },
    sent: () => chatOf(a, b).messages.filter(({ mine }) => mine),
    // The first part of a notice is its pattern and the others are the values. `reduce` starts
    // with the pattern, so the part at 1 fills {0}: "Send {0}?" and "film.mp4" would give "Send
    // film.mp4?". Without a notice the result is undefined.
    told: () =>
      app.snacks.shown &&
      partsOf(app.snacks.shown.message).reduce((text, slot, at) =>
        `${text}`.replace(`{${at - 1}}`, `${slot}`),
      ),
    tmp: () => readdir(app.storage.dirFor("tmp")),
  };
}

test("picked photos take all that is armed, once; what can't be shown goes before them, as a file", async () => {
  const { answer, choose, gates, oneShot, sent } = await user();
  oneShot.arm({ msgTtlSec: 30 });
  // The HEIC file holds nothing but its name and can't be shown. The GIF has no extension and is
  // known by its content.
  choose(photo("a.png"), file("b.heic"), file("blink", sample("blink.gif")));
  // Two sheets come, first that of the file and then that of the photos, and the answers must
  // stand in the same order.
  const [others, photos] = await answer(attachFromDevice(gates), plain(), {
    caption: "Look",
    viewOnce: true,
  });
  expect([others?.warning, photos?.warning]).toEqual([
    expect.stringContaining("timer doesn’t apply"),
    undefined,
  ]);
  // The file takes neither the timer nor view-once, which is why its sheet warned. Both photos
  // take them, while the caption goes on the first alone.
  expect(
    sent().map((one) => [one.mediaName, one.contentType, one.text, one.viewOnce, one.expiresAt !== 0]),
  ).toEqual([
    ["b.heic", "application/octet-stream", "", false, false],
    ["a.jpg", "image/jpeg", "Look", true, true],
    ["blink", "image/gif", "", true, true],
  ]);
  expect(oneShot.isArmed).toBe(false);
});

test("a picked photo that can't be read any more doesn't keep the others back", async () => {
  const { answer, choose, gates, sent, told } = await user();
  // Like a file that was moved after the choice: name and size are known, but reading fails.
  const moved = { ...photo("moved.png"), read: () => Promise.reject(new Error("gone")) };
  choose(photo("a.png"), moved, photo("b.png"));
  await answer(attachFromDevice(gates), plain());
  expect([sent().map(({ mediaName }) => mediaName), told()]).toEqual([
    ["a.jpg", "b.jpg"],
    "Could not attach media",
  ]);
});

test.each([
  ["photo", attachFromDevice, photo()],
  ["document", attachFileFromDevice, file("b.pdf")],
])("where one %s of several fails, the caption has gone with the others", async (kind, attach, one) => {
  const { answer, choose, gates, sent, visit } = await user();
  // A photo is looked at before its caption is asked for.
  let looks = kind === "photo" ? 2 : 0;
  const read = (...part: number[]) => (looks-- > 0 ? one.read(...part) : Promise.reject(new Error("gone")));
  choose(one, { ...one, read });
  await answer(attach(gates), plain("Look"));
  // The words went with the first item, so the field must stay empty. They come back to it only
  // when nothing took them along.
  expect([sent().map(({ text }) => text), visit.draft.text]).toEqual([["Look"], ""]);
});

test("a choice of large photos doesn't fill the memory while its caption is written", async () => {
  const { a, app, asked, choose, gates, pictures } = await user();
  // Each scaled photo counts 20 MB, so all nine at once would be 180 MB. Fewer than five may have
  // been scaled while the sheet is still open.
  const large = { bytes: new Uint8Array(20_000_000), width: 2048, height: 1536 };
  const scaled = vi.spyOn(pictures, "scaled").mockResolvedValue(large);
  choose(...Array.from({ length: 9 }, () => photo()));
  const road = attachFromDevice(gates);
  await asked();
  // Gives any scaling ahead the time to run, or the count below would be low for the wrong reason.
  await a.clock.settle();
  expect(scaled.mock.calls.length).toBeLessThan(5);
  app.pages.stack.at(-1)?.close();
  await road;
});

test("dropped photos can be seen once, and odd files go before them with one caption, only the first as the reply", async () => {
  const { answer, app, b, a, gates, oneShot, question, sent, tmp, told } = await user();
  oneShot.arm({ replyTo: question, viewOnce: true });
  // Apart from the first, which is a GIF under a wrong name, these are odd ones: a text named as a
  // picture, a picture of 81 million pixels, an empty video, and a file in parts whose name has
  // more than 600 characters, with slashes in it.
  const files = [
    file("moving.png", sample("blink.gif")),
    file("not.jpg"),
    file("bomb.png", png(9000, 9000)),
    file("empty.mp4", new Uint8Array()),
    large(`${"ü/".repeat(300)}.zip`),
  ];
  const [rest] = await answer(sendDropped(gates, { files, folders: 1 }), plain("All"), {
    caption: "Look",
    viewOnce: true,
  });
  expect(told()).toBe("Folders cannot be sent — drop the files inside them");
  expect([rest?.count, rest?.warning]).toEqual([4, expect.stringContaining("View once doesn’t")]);
  const facts = (one: Message) => [one.contentType, one.text, one.replyToText, one.viewOnce];
  // The four odd files share one caption, and the reply goes to the first of all five. View-once
  // has waited for the GIF, the only one here that can take it.
  expect(sent().map(facts)).toEqual([
    ["image/jpeg", "All", "Well?", false],
    ["image/png", "All", undefined, false],
    ["video/mp4", "All", undefined, false],
    ["application/zip", "All", undefined, false],
    ["image/gif", "Look", undefined, true],
  ]);
  const atB = chatOf(b, a).messages.filter(({ mine }) => !mine);
  // The empty file and the one with the long name must also have been fetched at the friend's.
  expect(atB.map((one) => b.app.media.downloads.stateOf(one))).toEqual(Array(5).fill("local"));
  expect([oneShot.armed.viewOnce, app.media.handovers.underWayIn(chatOf(a, b)), await tmp()]).toEqual([
    false,
    [],
    [],
  ]);
});

test("whoever cancels one of several dropped files is asked about no other, and nothing more goes", async () => {
  const { answer, app, gates, sent } = await user();
  const files = [photo(), file("a.pdf"), file("clip.mp4")];
  const drop = () => sendDropped(new Gates(gates.here, gates.visit), { files, folders: 0 });
  const atReview = drop();
  // Read from the stack directly, because `asked` would send the review on instead of leaving it
  // to be cancelled.
  const review = await vi.waitUntil(() => app.pages.stack.at(-1), 30_000);
  review.close(undefined);
  await atReview;
  // Here the review is passed, and the caption sheet after it is cancelled.
  await answer(drop(), undefined);
  expect([sent(), app.pages.stack]).toEqual([[], []]);
  // The film goes with the first answer. The cancel at the next sheet ends the whole drop, so the
  // third file isn't asked about.
  await answer(drop(), plain("The film"), undefined);
  expect([sent(), app.pages.stack]).toMatchObject([[{ text: "The film" }], []]);
});

test("view-once from the camera or the sheet is armed by Send alone", async () => {
  const { answer, gates, oneShot, sent } = await user();
  const captured = { file: photo(), isVideo: false, viewOnce: true };
  // The sheet opens with the view-once of the camera, but after a cancel nothing may be armed for
  // the next message.
  const [sheet] = await answer(sendCaptured(gates, captured), undefined);
  expect([sheet?.viewOnce, oneShot.isArmed, sent()]).toEqual([true, false, []]);
  oneShot.arm({ viewOnce: true });
  // The sheet has the last word: view-once was armed and also set by the camera, yet the answer
  // says false, and so it goes. What was armed is used up by it.
  await answer(sendCaptured(new Gates(gates.here, gates.visit), captured), plain());
  expect([sent(), oneShot.isArmed]).toMatchObject([[{ mediaName: "photo.jpg", viewOnce: false }], false]);
});

test("what the camera has taken comes back until it has gone", async () => {
  const { a, app, asked, gates, sent, told } = await user();
  const answerWith = async (given: unknown) => {
    await asked();
    app.pages.stack.at(-1)?.close(given);
  };
  // Not awaited until the end, since this one road lasts through all the answers below.
  const road = attachCamera(gates);
  const film = Review.ofVideo(app.program.platform, videoFile(new Blob(["film"])));
  await answerWith(await film.send(false));
  // Beside the caption, and then Send on a full disk.
  await answerWith(undefined);
  // The capture has come back after the cancel. `asked` passes its review once more, so the
  // caption sheet is on top again when the disk fills up.
  await asked();
  a.disk.fill();
  await answerWith(plain());
  // Send has failed and the capture is there again; only now can the notice and the empty chat be
  // checked.
  await asked();
  expect([sent(), told()]).toEqual([[], "The disk is full. Make some room and try again."]);
  a.disk.free();
  await answerWith(plain("At last"));
  await road;
  expect([sent(), app.pages.stack]).toMatchObject([[{ mediaKind: "video", text: "At last" }], []]);
});

test("a capture whose caption the lock has closed doesn't come back behind it", async () => {
  const { a, app, asked, gates } = await user();
  const film = Review.ofVideo(app.program.platform, videoFile(new Blob(["film"])));
  const road = attachCamera(gates);
  await asked();
  app.pages.stack.at(-1)?.close(await film.send(false));
  await asked();
  // The lock is started but not awaited, because the page has to be closed while it is still at
  // work.
  const locked = lock(a);
  await vi.waitUntil(() => app.appLock.locked);
  // As the window does, while the chats are still being closed.
  app.pages.closeLayer("main");
  // Closing the caption without an answer would normally bring the capture back, as the test
  // before shows. Behind a lock it must not, so the stack stays empty.
  await Promise.all([locked, road]);
  expect(app.pages.stack).toEqual([]);
});

test("a large video that wouldn't vanish goes only when the user agrees", async () => {
  const { answer, choose, gates, oneShot, sent } = await user();
  // The name has no extension, so the type alone says that this is a video. Its size is one byte
  // over the limit.
  choose(file("film", new Uint8Array(130_369), "video/webm"));
  oneShot.arm({ viewOnce: true });
  // This page is a question with yes or no, and so it is closed with a boolean and not with a
  // caption.
  await answer(attachFromDevice(gates), false);
  expect(sent()).toEqual([]);
  await answer(attachFromDevice(new Gates(gates.here, gates.visit)), true);
  // The video went without view-once, so that was not used up and stays armed for the next
  // message.
  expect([sent(), oneShot.armed.viewOnce]).toMatchObject([
    [{ contentType: "video/webm", viewOnce: false }],
    true,
  ]);
});

test("what is too large is refused by its size, without being read", async () => {
  const { answer, choose, gates, sent, told } = await user();
  // Only the stated size is huge, the content is a few bytes. Were it read, it would pass, so the
  // refusal must come from `size`.
  const huge = { ...file("huge.mp4"), size: 1_500_000_000 };
  choose(huge, file("small.txt"));
  await answer(attachFileFromDevice(gates), plain());
  expect([told(), sent().length]).toEqual(["Files up to 1 GB can be sent — this one is 1500.0 MB.", 1]);
  // The border itself still fits, and one byte more is too large. The notice rounds 130,369 bytes
  // to 0.1 MB.
  expect([gates.tooLargeLen(130_368), gates.tooLargeLen(130_369)]).toEqual([false, true]);
  expect(told()).toBe("This one is 0.1 MB. Send a file this large with Attach.");
});

test("the caption of a file that is refused after Send is back in the field", async () => {
  const { answer, choose, gates, sent, visit } = await user();
  choose({ ...file("huge.zip"), size: 1_500_000_000 });
  // No other file could take the caption along, so it returns to the draft and isn't lost.
  await answer(attachFileFromDevice(gates), plain("Look"));
  expect([sent(), visit.draft.text]).toEqual([[], "Look"]);
});

test("a pasted BMP becomes a PNG, and a paste that brings nothing usable says so", async () => {
  const { answer, copied, gates, sent, told } = await user();
  const paste = (one: ChosenFile) => pasteMedia(gates, { files: [one], folders: 0 });
  await answer(paste(file("Scan.BMP", bmp(2, 2))), plain());
  // A name without an extension isn't kept: this one becomes "pasted.png", while "Scan.BMP" only
  // changes its ending.
  await answer(paste(file("clip", bmp(2, 2), "image/bmp")), plain());
  expect(sent().map((one) => `${one.mediaName} ${one.contentType}`)).toEqual([
    "Scan.png image/png",
    "pasted.png image/png",
  ]);
  // No page opens for these failures, so the road is awaited directly, without `answer`.
  await paste(file("torn.bmp"));
  expect(told()).toBe("Could not read the pasted picture");
  await paste({ ...file("moved.txt"), read: () => Promise.reject(new Error("gone")) });
  expect(told()).toBe("Could not paste that");
  // Without files of its own the road asks the desk for the clipboard, which is still empty here.
  await pasteMedia(gates);
  expect(told()).toBe("Nothing to paste — copy a photo or a file first");
  // `open` fails when it is called, and its error would lead to another notice than the one about
  // the size. This shows that the size is judged first.
  const open = () => Promise.reject(new Error("it was copied to the window all the same"));
  copied.push({ name: "film.mkv", size: 2_000_000_000, open });
  await pasteMedia(gates);
  expect(told()).toBe("Files up to 1 GB can be sent — this one is 2000.0 MB.");
});

test.each([
  ["photo", photo()],
  ["video", file("clip.mp4")],
  ["large video", large("film.mp4")],
])(
  "a %s that meets a full disk is told, leaves nothing, and all that was armed stays so",
  async (kind, one) => {
    const { a, answer, app, choose, gates, oneShot, sent, tmp, told } = await user();
    choose(one);
    // This is kept apart from what `oneShot` holds, so a failed sending has two places to leave
    // untouched.
    app.outgoing.armNoSave = true;
    oneShot.arm({ msgTtlSec: 30 });
    a.disk.fill();
    // The large video brings a yes-or-no question because a timer is armed; the two others bring a
    // caption sheet.
    await answer(attachFromDevice(gates), kind === "large video" ? true : plain());
    a.disk.free();
    expect(told()).toMatch(/disk is full|could not be sent/);
    expect([sent(), await tmp(), app.outgoing.armNoSave, oneShot.armed.msgTtlSec]).toEqual([
      [],
      [],
      true,
      30,
    ]);
  },
);

test("what was an answer and met a full disk is still one at the next try", async () => {
  const { a, answer, gates, oneShot, question, sent } = await user();
  oneShot.arm({ replyTo: question });
  const paste = () => answer(pasteMedia(gates, { files: [photo()], folders: 0 }), plain());
  a.disk.fill();
  await paste();
  a.disk.free();
  await paste();
  await paste();
  // Of three tries the first fails and keeps the reply, the second uses it, and the third goes
  // without one.
  expect(sent().map(({ replyToText }) => replyToText)).toEqual(["Well?", undefined]);
});

/**
 * Sets the PIN and locks in one go, for tests whose road starts before any lock is set up. Where
 * the lock must fall at an exact moment, the test sets the PIN earlier and calls `lockNow` itself.
 */
async function lock({ app }: Phone): Promise<void> {
  await app.appLock.setAppPin("482917");
  await app.appLock.setAppLockEnabled(true);
  await app.appLock.lockNow();
}

test("Send in a sheet whose chat was deleted sends nothing", async () => {
  const { a, app, asked, b, choose, gates, tmp, visit } = await user();
  choose(file("clip.mp4"), photo());
  const road = attachFromDevice(gates);
  await asked();
  await app.conversations.deleteConversation(visit.conversation);
  // Opens a new chat with the same person, into which the old sheet could wrongly send.
  await say(b, a, "Still there?");
  app.pages.stack.at(-1)?.close(plain());
  await road;
  // The single message is the friend's new one.
  expect([chatOf(a, b).messages.length, app.pages.stack, await tmp()]).toEqual([1, [], []]);
});

/** A file whose copy stands still halfway, until `goOn`. */
function slowly(one: ChosenFile) {
  let goOn = () => {};
  // The function given to a promise runs at once, so `goOn` is already the real one when it is
  // returned below.
  const waited = new Promise<void>((resolve) => (goOn = resolve));
  async function* stream() {
    // These first bytes make the progress more than zero. Tests wait for that to know that the
    // copy has begun and now stands still.
    yield await one.read(0, 5);
    await waited;
    yield await one.read(5);
  }
  return { file: { ...one, content: { stream } as unknown as Blob }, goOn };
}

test("a copy that the lock interrupts leaves no plain bytes behind it, and goes after it as it was sent", async () => {
  const { a, app, b, choose, gates, sent, tmp, visit } = await user();
  const { file: film, goOn } = slowly(large("film.mp4"));
  choose(film);
  app.outgoing.armNoSave = true;
  // A large video without timer or view-once brings no page, so nothing needs to be answered here.
  const road = attachFromDevice(gates);
  await vi.waitUntil(() => app.media.handovers.underWayIn(visit.conversation)[0]?.progress, 30_000);
  // A message sent during the copy must not take the protection that was armed for the video: it
  // has 0 and the video has 7 in the list below.
  await say(a, b, "Meanwhile");
  visit.leave();
  await lock(a);
  goOn();
  // Checked while the app is still locked: the half copy has to go now and not after the
  // unlocking.
  await expect.poll(tmp).toEqual([]);
  await app.appLock.unlock();
  await road;
  await a.clock.settle();
  // The size at the friend's equals that of the whole film, so what went after the lock wasn't the
  // half copy.
  expect([
    sent().map(({ perms }) => perms),
    chatOf(b, a).messages.find(({ mediaKind }) => mediaKind === "video")?.mediaSize,
  ]).toEqual([[0, 7], film.size]);
  expect(await tmp()).toEqual([]);
});

test("files that were sent together all go, as protected as the first, past a broken one, a change of chat and the lock", async () => {
  const { a, app, asked, b, choose, gates, told, visit } = await user();
  const { file: zip, goOn } = slowly(large("a.zip"));
  // The first file stands still halfway, so the chat is left and the lock falls while three others
  // wait behind it.
  choose(
    zip,
    { ...file("moved.txt"), read: () => Promise.reject(new Error("gone")) },
    file("b.txt"),
    large("c.zip"),
  );
  app.outgoing.armNoSave = true;
  const road = attachFileFromDevice(gates);
  await asked().then(() => app.pages.stack.at(-1)?.close(plain()));
  await vi.waitUntil(() => app.media.handovers.underWayIn(visit.conversation)[0]?.progress, 30_000);
  visit.leave();
  await lock(a);
  goOn();
  await app.appLock.unlock();
  await road;
  await a.clock.settle();
  const arrived = chatOf(b, a).messages.filter(({ mine }) => !mine);
  // What was armed once holds for all files of this Send. They are sorted because those in parts
  // may arrive later than the small one.
  expect(arrived.map(({ mediaName, perms }) => `${mediaName} ${perms}`).sort()).toEqual([
    "a.zip 7",
    "b.txt 7",
    "c.zip 7",
  ]);
  expect(told()).toBe("Could not attach files");
});

test("whoever leaves while a large video is copied learns that the next one stayed behind", async () => {
  const { app, choose, gates, sent, told, visit } = await user();
  const { file: film, goOn } = slowly(large("first.mp4"));
  choose(film, large("second.mp4"));
  const road = attachFromDevice(gates);
  await vi.waitUntil(() => app.media.handovers.underWayIn(visit.conversation)[0]?.progress, 30_000);
  // The first video is already being copied and still goes. The second hadn't been taken up yet,
  // so it stays behind, unlike documents that one Send has covered together.
  visit.leave();
  goOn();
  await road;
  expect([sent().length, told()]).toEqual([1, "You left the chat, so the remaining items were not sent."]);
});

test("whoever is led away from the caption of some files learns that the photos stayed behind", async () => {
  const { asked, gates, sent, told, visit } = await user();
  const road = sendDropped(gates, { files: [photo(), file("a.pdf")], folders: 0 });
  await asked();
  visit.leave();
  // Closed without an answer, as when the user is led elsewhere. The notice must come although not
  // one item has gone.
  visit.app.pages.stack.at(-1)?.close();
  await road;
  expect([sent(), told()]).toEqual([[], "You left the chat, so the remaining items were not sent."]);
});

test("a GIF that is chosen after a notice has led to another chat doesn't go to the first one", async () => {
  const { choose, gates, sent, visit } = await user();
  choose(file("blink.gif", sample("blink.gif")));
  const road = attachGif(gates);
  // Runs before the road can go on from its first wait, so the visit is already over when the
  // chosen GIF comes back.
  visit.leave();
  await road;
  expect(sent()).toEqual([]);
});

test("a copy whose chat is deleted doesn't go into the next chat with that person, nor do the files behind it", async () => {
  const { a, app, asked, b, choose, gates, sent, tmp, told, visit } = await user();
  const { file: zip, goOn } = slowly(large("a.zip"));
  choose(zip, file("b.txt"));
  const road = attachFileFromDevice(gates);
  await asked().then(() => app.pages.stack.at(-1)?.close(plain()));
  await vi.waitUntil(() => app.media.handovers.underWayIn(visit.conversation)[0]?.progress, 30_000);
  // Leaving a chat lets its files go on, but deleting it must stop them. The friend's next message
  // then opens a new chat, the one that `sent` looks at.
  await app.conversations.deleteConversation(visit.conversation);
  await say(b, a, "Still there?");
  goOn();
  await road;
  // Nothing was sent, the copy is gone, and no notice is shown.
  expect([sent(), await tmp(), told()]).toEqual([[], [], undefined]);
});

test.each([
  ["video", file("clip.mp4")],
  ["large video", large("film.mp4")],
])("the plain copy of a %s doesn't wait behind a lock that comes while it is sealed", async (kind, one) => {
  const { a, app, asked, b, choose, gates, tmp, visit } = await user();
  await app.appLock.setAppPin("482917");
  await app.appLock.setAppLockEnabled(true);
  choose(one);
  const isCopying = () => app.media.handovers.underWayIn(visit.conversation).length > 0;
  // Set up before the road starts, so that it sees the copy begin and end. The lock falls as soon
  // as no handover is under way any more, which is why the PIN is already set.
  const locked = app
    .until(isCopying)
    .then(() => app.until(() => !isCopying()))
    .then(() => app.appLock.lockNow());
  const road = attachFromDevice(gates);
  // Only the small video has a sheet here; the large one goes without.
  if (kind === "video") await asked().then(() => app.pages.stack.at(-1)?.close(plain()));
  await locked;
  await expect.poll(tmp).toEqual([]);
  await app.appLock.unlock();
  await road;
  await a.clock.settle();
  expect(chatOf(b, a).messages.map(({ mediaSize }) => mediaSize)).toContain(one.size);
});

test("in a chat with a timer, the user learns first that a document or a large video will stay", async () => {
  const { answer, app, choose, gates, visit } = await user();
  await app.disappearing.setDisappearing(visit.conversation, 3600);
  const asked = [];
  // All three take the road for documents and are cancelled. The document gets a warning on its
  // sheet, the large video a question of its own, and the photo neither.
  for (const one of [file("a.pdf"), large("film.mp4"), photo()]) {
    choose(one);
    const road = attachFileFromDevice(new Gates(gates.here, visit));
    asked.push(...(await answer(road, undefined)));
  }
  expect(asked).toMatchObject([
    { warning: expect.stringContaining("won’t disappear") },
    { title: ["Send {0}?", "film.mp4"] },
    { warning: undefined },
  ]);
});

test("what is picked from Data goes anew, kind by kind, and leaves no plain copy", async () => {
  const { a, app, asked, b, gates, sent, tmp } = await user();
  const pdf = utf8("%PDF minutes");
  const note = sample("note.m4a");
  await sendPicture(b, a, { bytes: png(9, 9) });
  await sendFile(b, a, { bytes: pdf });
  await sendVoice(b, a, { bytes: note });
  // Brings Data up to date with the three messages, or there would be nothing to pick.
  await app.media.data.catchUp();
  const road = attachFile(gates);
  // The answers follow the pages: where to pick from, which items, then a caption for the file and
  // one for the picture. The voice note has no sheet, so it arrives without words.
  for (const answer of ["data", app.media.data.items, plain("the minutes"), plain("the sea")]) {
    await asked();
    app.pages.stack.at(-1)?.close(answer);
  }
  await road;
  await a.clock.settle();
  // At the friend's, the last messages from the user, as many as were sent.
  const arrived = chatOf(b, a)
    .messages.filter(({ mine }) => !mine)
    .slice(-sent().length);
  expect(arrived.map(({ mediaKind, text }) => `${mediaKind} ${text}`)).toEqual([
    "voice ",
    "file the minutes",
    "image the sea",
  ]);
  const contents = await Promise.all(arrived.map((one) => b.app.media.files.mediaBytes(one)));
  expect(contents).toEqual([note, pdf, png(9, 9)].map((bytes) => new Uint8Array(bytes)));
  expect(await tmp()).toEqual([]);
});

test("an organisation that forbids forwarding out also keeps what is in Data from outsiders", async () => {
  const { a, app, asked, gates, told } = await user();
  await putUnderRules(a, { forward_out: false });
  // Not awaited, as the outcome is judged from the notice and the stack; settling the clock gives
  // the road time to reach its refusal.
  void attachFile(gates);
  await asked();
  app.pages.stack.at(-1)?.close("data");
  await a.clock.settle();
  expect([app.pages.stack, told()]).toEqual([[], "No forwarding outside the organisation"]);
});

test.each([
  ["documents", ["a.pdf", "b.pdf"]],
  ["photos", ["a.png", "b.png"]],
])("%s from Data go on after a lock that closes right after Send", async (_, names) => {
  const { a, app, asked, b, gates } = await user();
  // The name decides how an item is sent, as a file or as a picture. Both have the same content.
  for (const name of names)
    await (name.endsWith("pdf") ? sendFile : sendPicture)(b, a, { bytes: png(9, 9), name });
  await app.media.data.catchUp();
  await armLock(a);
  const road = attachFile(gates);
  for (const answer of ["data", app.media.data.items, plain("again")]) {
    await asked();
    app.pages.stack.at(-1)?.close(answer);
  }
  // Locks right after the last page is closed, before the sending can have ended. `isBusy` must
  // stay true behind the lock, and turn false only when all has gone.
  await app.appLock.lockNow();
  expect(app.media.handovers.isBusy).toBe(true);
  await app.appLock.unlock();
  await road;
  await a.clock.settle();
  const arrived = chatOf(b, a).messages.filter(({ mine }) => !mine);
  expect(arrived.map(({ mediaName }) => mediaName).sort()).toEqual(names);
  expect(app.media.handovers.isBusy).toBe(false);
});

test("what was just sent outlives a change of account", async () => {
  const { a, app, asked, b, choose, gates } = await user();
  choose(large("film.bin"));
  const road = attachFileFromDevice(gates);
  await asked();
  app.pages.stack.at(-1)?.close(plain());
  // Waits until the file has been handed over, so that the account changes in the middle of the
  // work.
  await app.until(() => app.media.handovers.isBusy);
  await app.accounts.addAccountFromSignedIn();
  await road;
  // `a.app` is read anew because the phone may run another app after the change, while `app` still
  // knows the slot of the first account.
  await a.app.accounts.switchToAccount(app.slot);
  await a.clock.settle();
  expect(chatOf(a, b).messages.at(-1)?.mediaName).toBe("film.bin");
});

test("the caption of what a full disk refuses is back in the field", async () => {
  const { a, answer, choose, gates, sent, visit } = await user();
  // Four ways in, each with words of its own, so that a caption left over from an earlier round
  // can't pass for the right one.
  const roads: [words: string, road: () => Promise<unknown>][] = [
    ["a document", () => attachFileFromDevice(gates)],
    ["photos", () => attachFromDevice(gates)],
    ["pasted", () => pasteMedia(gates, { files: [photo()], folders: 0 })],
    ["taken", () => sendCaptured(gates, { file: photo(), isVideo: false, viewOnce: false })],
  ];
  a.disk.fill();
  for (const [words, road] of roads) {
    // Matters for the first two roads; the others bring their own photo.
    choose(words === "photos" ? photo() : file("Report.pdf"));
    await answer(road(), plain(words));
    expect(visit.draft.text).toBe(words);
    // Empties the field, so that the next caption can be seen to come back by itself.
    visit.draft.type("");
  }
  expect(sent()).toEqual([]);
});
