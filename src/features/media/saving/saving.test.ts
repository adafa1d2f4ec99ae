/*
 * Takes received media through saving, opening, sharing and copying in a whole app, then checks
 * what lies in the user's folders, what the user was told and which plain copies remain. All tests
 * but the one about a group start from `receiver`, in which `a` sends and `b` receives. They set
 * up the simulated desktop first, then receive a message and pass it with `here` to the action.
 * How the desktop answers, by a chosen folder or an installed opener, must be settled before the
 * action that asks for it.
 */
import { readdir, readFile, stat, truncate } from "node:fs/promises";
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock, digestOf, noise, receiveMedia, uploaded, uploadedInParts } from "#test/media.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { UserHome } from "#test/user-home.ts";
import { Place } from "#ui/over/place.ts";
import {
  downloadDocumentToDevice,
  exportSealedMediaToDevice,
  exportTextToDevice,
  openDocument,
} from "./documents.ts";
import {
  copyMediaToClipboard,
  downloadSealedMedia,
  saveSealedMediaToGallery,
  shareMediaMessage,
  shareMediaMessages,
} from "./media-actions.ts";

/** `b` receives. It has no sharing sheet: what that would be given is saved, and noted in `shared`. */
async function receiver() {
  const both = await friends();
  const { a, b } = both;
  const { app } = b;
  const shared: string[] = [];
  // The answer "saved" takes `handOver` in media-actions.ts into the branch that tells "Saved to
  // Downloads". A test can thus check both the names handed out and the notice.
  b.platform.desk.handOver = async (files) => {
    shared.push(...files.map(({ name }) => name));
    return "saved";
  };
  return {
    ...both,
    app,
    shared,
    here: new Place(app),
    desktop: new UserHome(b),
    // `fields` is spread last, so a test's own `kind` replaces "file".
    receive: async (fields: object, bytes = noise(2000)) =>
      receiveMedia(a, b, { kind: "file", ...(await uploaded(a, bytes)), ...fields }),
    // Gives the notice on show, not a history. A test that expects several has to read it after
    // each action.
    told: () => app.snacks.shown && app.program.lang.say(app.snacks.shown.message),
    // Plain copies for other programs lie in this folder, so an empty list means that none was
    // left behind.
    copies: () => readdir(app.storage.dirFor("tmp")),
  };
}

test("a document is saved whole where the user chooses, never over another, and leaves no plain copy", async () => {
  const { a, b, copies, desktop, here, told } = await receiver();
  const bytes = noise(2_500_000);
  const report = await receiveMedia(a, b, {
    kind: "file",
    name: "../../Report.pdf",
    ...(await uploadedInParts(a, bytes)),
  });
  // With no folder named, the dialog ends without a choice. That is no failure, so nothing is
  // saved and nothing told.
  await desktop.picks();
  await downloadDocumentToDevice(here, report);
  expect([told(), await desktop.saved()]).toEqual([undefined, []]);

  await desktop.picks("Work");
  await downloadDocumentToDevice(here, report);
  // The second save of the same document must not replace the first, and so becomes "Report
  // (1).pdf".
  await downloadDocumentToDevice(here, report);
  expect([told(), await copies()]).toEqual(["Saved Report.pdf", []]);
  // The "../../" in the sender's name is gone, so both files stay inside the chosen folder.
  // "Report (1).pdf" comes first because a space sorts before a dot.
  expect(await desktop.saved()).toEqual(["Work/Report (1).pdf", "Work/Report.pdf"]);
  // The digest covers all 2,500,000 bytes, so a part that was lost or put in the wrong place would
  // show.
  expect(digestOf(await desktop.read("Work/Report (1).pdf"))).toBe(digestOf(bytes));
});

test("without a dialog for folders things go to Downloads, and an export counts what it could save", async () => {
  const { b, copies, desktop, here, receive, told } = await receiver();
  // The "ü" takes two bytes in UTF-8, so a text written in another encoding would not read back
  // the same.
  await exportTextToDevice(here, "Plan: Q3", "grün", "Could not export the links.");
  expect([told(), String(await desktop.read("Downloads/Plan_ Q3.txt"))]).toEqual([
    "Saved to Downloads",
    "grün",
  ]);

  const items = [
    await receive({ name: ".." }),
    await receive({ name: "a.txt", sv: false }),
    await receive({ name: "b.txt" }),
  ];
  // Noise over the sealed file of "b.txt" makes it impossible to unseal, so this item fails while
  // the export goes on.
  await b.platform.files.write(items[2]?.mediaPath ?? "", noise(100));
  await exportSealedMediaToDevice(here, items);
  // Of three items, "a.txt" may not be saved and isn't counted, which leaves 2. "b.txt" is
  // damaged, which leaves 1 saved. The folder still holds 2 files, because the exported text from
  // above is one of them.
  expect([told(), (await desktop.saved()).length, await copies()]).toEqual(["Saved 1 of 2 files", 2, []]);
});

test("a program that a document is opened with can't save into the copy, which goes with the lock", async () => {
  const { desktop, here, receive } = await receiver();
  await desktop.installOpener();
  await openDocument(here, await receive({ name: "Letter.docx" }));
  const [copy = ""] = await desktop.opened();
  // 0o222 masks the write permission of owner, group and others, so 0 means that none of them has
  // it.
  expect((await stat(copy)).mode & 0o222).toBe(0);
});

test("a document goes to the sharing sheet where no program takes it, and its name is never a command", async () => {
  const { copies, desktop, here, receive, shared, told } = await receiver();
  const bytes = noise(100);
  const report = await receive({ name: "-a $(touch b); c.pdf" }, bytes);
  // No opener is installed yet, so the document goes to the sharing sheet, under its name
  // unchanged.
  await openDocument(here, report);
  expect([shared, told(), await copies()]).toEqual([["-a $(touch b); c.pdf"], "Saved to Downloads", []]);

  await desktop.installOpener();
  await openDocument(here, report);
  const [copy = ""] = await desktop.opened();
  // The check covers just the end of the path, which leaves open how the front of the name is made
  // harmless. The digest shows that the opener got the right content.
  expect([copy.endsWith("c.pdf"), digestOf(await readFile(copy))]).toEqual([true, digestOf(bytes)]);
});

test("a file too large for memory is saved when it is shared, whatever size its sender names", async () => {
  const { app, b, desktop, here, receive, shared, told } = await receiver();
  const plain = await app.storage.newScratchFile("plain");
  const mediaPath = app.storage.sealedBlobPath("files", "large");
  // 65 << 20 is 68,157,440 bytes, just over the 67,108,864 that media-actions.ts hands over from
  // memory. `truncate` lengthens the file without the test having to build that many bytes.
  await truncate(plain, 65 << 20);
  const mediaKey = await b.platform.jobs.sealFile({ plain, sealed: mediaPath });
  // The message was received with 2,000 bytes and now points to the large file. `shareSealedMedia`
  // goes by the size of the sealed file on disk, so it downloads this one. `shared` stays empty,
  // since `handOver` returns early when it gets no files.
  await shareMediaMessage(here, { ...(await receive({ name: "All.zip" })), mediaPath, mediaKey });
  expect([shared, told(), await desktop.saved()]).toEqual([[], "Saved to Downloads", ["Downloads/All.zip"]]);
});

test("whoever shares several files learns where they went, and how many couldn't be", async () => {
  const { b, copies, here, receive, shared, told } = await receiver();
  // `shareMediaMessages` hands over addresses instead of bytes. Here a path serves as its own
  // address.
  b.platform.files.addressOf = async (path) => path;
  const files = [await receive({ name: "a.pdf" }), await receive({ name: "b.pdf" })];
  // The damaged file yields no plain copy and is skipped: 2 messages less 1 handed over leaves the
  // 1 in the notice.
  await b.platform.files.write(files[0]?.mediaPath ?? "", noise(100));
  await shareMediaMessages(here, files, "");
  const both = "Saved to Downloads · 1 of the 2 files could not be shared.";
  expect([shared, told(), await copies()]).toEqual([["b.pdf"], both, []]);
});

test("what may not be saved, is view-once or was unsent leaves by no way", async () => {
  const { app, atB, copies, desktop, here, receive, shared } = await receiver();
  await desktop.installOpener();
  // A copied picture would be noted in `shared` too, so that one list shows whether anything left
  // by sharing or by the clipboard.
  app.program.platform.desk.copyPicture = async () => void shared.push("clipboard");
  const photo = { kind: "image", name: "a.png" };
  const picture = png(4, 3);
  const unsent = await receive(photo, picture);
  // Copied before the deletion, so it keeps its fields whatever becomes of the original. It acts
  // as a message that a view still holds after it is gone.
  const stale: Message = { ...unsent };
  await app.messages.deleteForMe(atB, unsent);
  await app.messages.commitPendingDelete();
  const ways = [
    saveSealedMediaToGallery,
    downloadSealedMedia,
    downloadDocumentToDevice,
    openDocument,
    shareMediaMessage,
    copyMediaToClipboard,
  ];
  // Three messages go through six ways, one after another. A single check at the end is enough,
  // because nothing at all may have come out.
  for (const message of [
    await receive({ ...photo, sv: false }, picture),
    await receive({ ...photo, vo: true }, picture),
    stale,
  ])
    for (const way of ways) await way(here, message);
  expect([await desktop.saved(), await desktop.opened(), shared, await copies()]).toEqual([[], [], [], []]);
});

test("a full disk is told as a failure, and leaves nothing behind", async () => {
  const { a, b, copies, desktop, here, receive, told } = await receiver();
  const photo = await receive({ kind: "image", name: "a.png" });
  const large = await receiveMedia(a, b, {
    kind: "file",
    name: "a.zip",
    ...(await uploadedInParts(a, noise(1_500_000))),
  });
  // The disk fills up after both messages have arrived, since receiving them needs room as well.
  b.disk.fill();
  const said = [];
  for (const message of [photo, large])
    for (const way of [saveSealedMediaToGallery, downloadDocumentToDevice, openDocument]) {
      // The notice is read right after each way, before the next one replaces it. That gives six
      // entries: the three failures for the photo, then the same three for the large file.
      await way(here, message);
      said.push(told());
    }
  const failures = [
    "Could not save this to your gallery.",
    "Could not save this file.",
    "Could not open this file.",
  ];
  expect(said).toEqual([...failures, ...failures]);
  expect([await desktop.saved(), await copies()]).toEqual([[], []]);
});

test("the lock closes the dialog for folders, and takes the copy that another program was given", async () => {
  const { app, b, copies, desktop, here, receive } = await receiver();
  const report = await receive({ name: "a.pdf" });
  await armLock(b);
  await desktop.installOpener();
  await openDocument(here, report);
  await desktop.hesitates();
  // Not awaited here, because the user hesitates and the dialog stays open. It is the lock that
  // ends it, with `undefined`.
  const choosing = app.media.saving.chooseFolder();
  await app.appLock.lockNow();
  // Once locked, a download yields nothing either, and the copy that the opener was given is gone.
  expect([await choosing, await app.media.saving.downloadMediaCopy(report), await copies()]).toEqual([
    undefined,
    undefined,
    [],
  ]);
});

test("whoever comes back to an export that the lock has cut off reads how many files they have", async () => {
  const { app, b, desktop, here, receive, told } = await receiver();
  const items: Message[] = [];
  // Twelve files of 500,000 bytes keep the export busy long enough for the lock to fall in the
  // middle of it.
  for (let at = 0; at < 12; at++) items.push(await receive({ name: `${at}.pdf` }, noise(500_000)));
  await armLock(b);
  await desktop.picks("Work");
  const exporting = exportSealedMediaToDevice(here, items);
  // Looks every millisecond for the first saved file, so that the lock comes after the export has
  // begun to save and before it is through.
  await expect.poll(async () => (await desktop.saved()).length, { interval: 1 }).toBeGreaterThan(0);
  expect(app.lifecycle.holdsUnkept).toBe(true);
  // The user is away from the view when the lock comes, and the count must reach them all the
  // same.
  here.closed = true;
  await app.appLock.lockNow();
  await exporting;
  const { length } = await desktop.saved();
  expect(length).toBeLessThan(12);
  // How many files get through differs from run to run, so the notice is compared with what the
  // folder really holds.
  expect(told()).toBe(`Saved ${length} of 12 files`);
});

test("the copy that another program was given goes with its message and its chat", async () => {
  const { a, app, atA, atB, b, copies, desktop, here, receive } = await receiver();
  await desktop.installOpener();
  const opened = async (name: string, more = {}) => {
    const message = await receive({ name, ...more });
    await openDocument(here, message);
    return message;
  };
  // Takes the number off the front of a copy's name, so that "12_kept.pdf" would read "kept.pdf".
  // Sorting makes the result independent of the order in which the folder is read.
  const left = async () => (await copies()).map((name) => name.replace(/^\d+_/, "")).sort();
  await opened("kept.pdf");
  await opened("timed.pdf", { ttl: 60 });
  const { wireId } = await opened("unsent.pdf");
  await a.app.controls.queue(atA, { op: "unsend", target: wireId });
  // The unsending has to reach `b` before its copies are looked at. No time has been skipped yet,
  // so "timed.pdf" is still there.
  await b.clock.settle();
  expect(await left()).toEqual(["kept.pdf", "timed.pdf"]);
  await b.clock.skip(minutes(2));
  expect(await left()).toEqual(["kept.pdf"]);

  await app.conversations.deleteConversation(atB);
  expect(await left()).toEqual([]);
});

test("leaving the account leaves no copy that another program was given", async () => {
  const { app, copies, desktop, here, receive } = await receiver();
  await desktop.installOpener();
  await openDocument(here, await receive({ name: "a.pdf" }));
  // Closes the app without locking it first, so the copy has to go by this way too.
  await app.close();
  expect(await copies()).toEqual([]);
});

test("a photo, a video or a note shows no name, and so never leaves under that of a program", async () => {
  const { desktop, here, receive, shared } = await receiver();
  // The last case names no kind and so arrives as a "file". Its content type makes it an audio
  // note, which is why it too gets an ending of its own.
  for (const looks of [
    { kind: "image" },
    { kind: "video" },
    { kind: "voice" },
    { contentType: "audio/ogg" },
  ]) {
    const message = await receive({ ...looks, name: "run.bat" });
    await shareMediaMessage(here, message);
    await downloadSealedMedia(here, message);
  }
  const names = ["run.bat.jpg", "run.bat.mp4", "run.bat.m4a", "run.bat.ogg"];
  // `shared` keeps the order of sending, while the saved files are listed by name, where ".m4a"
  // comes before ".mp4". Hence the sorted copy.
  expect([shared, await desktop.saved()]).toEqual([
    names,
    names.toSorted().map((name) => `Downloads/${name}`),
  ]);
});

test("a sound keeps the name that the user has given it, and stays a sound", async () => {
  const { app, atB, desktop, here, receive } = await receiver();
  for (const came of [{ kind: "voice" }, { name: "REC_0042.wav" }]) {
    const sound = await receive(came);
    // The new name has no extension, so the ending must come from the sound itself: ".m4a" for the
    // voice message, ".wav" for the file.
    await app.media.files.renameMedia(atB, sound, "Talk with Ann");
    await downloadSealedMedia(here, sound);
  }
  expect(await desktop.saved()).toEqual(["Downloads/Talk with Ann.m4a", "Downloads/Talk with Ann.wav"]);
});

test("a stranger can't fill the downloads by putting the user into a group", async () => {
  const [a, b] = await phones(2, { registered: true });
  await b.app.settings.set("saveToGallery", true);
  const gid = await makeGroup(a, [b]);
  const send = async (name: string) => {
    await a.app.media.sending.sendImage(groupChat(a, gid), png(4, 3), "image/png", name);
    await b.clock.settle();
  };
  await send("stranger.png");
  // From here on `a` is a contact of `b`, which is all that sets the second picture apart from the
  // first.
  await b.app.contacts.addContact("", "", idOf(a));
  await send("friend.png");
  // Both pictures did arrive in the group. The first is therefore missing from the downloads
  // because it wasn't saved, not because it was never received.
  expect(groupChat(b, gid).messages.filter(({ mediaKey }) => mediaKey)).toHaveLength(2);
  expect(await new UserHome(b).saved()).toEqual(["Downloads/friend.png"]);
});

test("arrivals reach the downloads only where the user wants it, the sender allows it and no system would run them", async () => {
  const { a, app, desktop, receive } = await receiver();
  const arrive = (name: string, more = {}) => receive({ kind: "image", name, ...more });
  await arrive("off.jpg");
  await app.settings.set("saveToGallery", true);
  await arrive("on.jpg");
  await arrive(".run.desktop");
  await arrive("film.mp4", { kind: "video" });
  // Documents keep their names, so one is saved by itself when its last extension is a known one.
  // "Plan.pdf .lnk" ends in "lnk" and stays out, as do the other three after "Report.pdf".
  for (const name of ["Report.pdf", "run.exe", "folder.scf", "Plan.pdf .lnk", "page.html"])
    await arrive(name, { kind: "file" });
  await arrive("once.jpg", { vo: true });
  await arrive("kept.jpg", { sv: false });

  await app.protection.protectedByMe.put(idOf(a), true);
  await arrive("protected.jpg");
  // Taken back before the chat's own setting is tried, so that "not-here.jpg" is held back by that
  // setting alone.
  await app.protection.protectedByMe.put(idOf(a), false);
  await app.chatSettings.setSaveToGalleryFor(idOf(a), false);
  await arrive("not-here.jpg");
  // ".run.desktop" came as an image and is saved as "_run.desktop.jpg", neither hidden nor a
  // program. Capitals sort before "_", and "_" before small letters.
  expect(await desktop.saved()).toEqual(
    ["Report.pdf", "_run.desktop.jpg", "film.mp4", "on.jpg"].map((name) => `Downloads/${name}`),
  );
});
