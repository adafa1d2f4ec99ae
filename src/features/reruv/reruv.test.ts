/*
 * Checks how notebook entries behave when their sources change, expire, are deleted or aren't
 * loaded, and how albums and their files are copied or shared. Many tests run two phones against
 * each other and move a test clock by hand, so expiry and undo need no real waiting. They compare
 * two views of a notebook: what is loaded in memory and what the history has stored. Two tests
 * need no phone: one works on the history store directly, the other on the plain text of a
 * transcript.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { build } from "#build";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { lossesWith } from "#features/messaging/messages/what-else-goes.tsx";
import { type Message, newMessage, noCopy, noForward } from "#records/message.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { chat, heard, history, person } from "#test/history.ts";
import { receiveMedia, uploaded } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { noise, plainFile, sendAlbum, sendPicture } from "#test/send-media.ts";
import { focusTranscript } from "./transcript.ts";

/** A new notebook of this phone, which outlives its restarts. */
async function notebookOf(phone: Phone, other: Phone) {
  const id = (await phone.app.reruv.createFocus("Notes"))?.contact.id ?? "";
  const notebook = () => {
    // Looked up by id at each call, because a restart builds new conversation objects and one that
    // was kept would be stale.
    const found = phone.app.conversations.byId(id);
    if (!found) throw new Error("the notebook is gone");
    return found;
  };
  return {
    id,
    notebook,
    file: (message: Message) => phone.app.reruv.addToFocus(id, chatOf(phone, other), message),
    loaded: () => notebook().messages.map(({ text }) => text),
    // Read from the history through entriesOf, so it also covers entries outside the loaded
    // window, in the notebook's order and without deleted or expired ones.
    stored: async () => (await phone.app.reruv.entriesOf(notebook())).map(({ text }) => text),
  };
}

test("loaded entries of every notebook follow an edit, an unsend, a deletion past its undo and a cleared chat", async () => {
  const { a, b, atA, atB } = await friends();
  const edited = await say(a, b, "one");
  const unsent = await say(a, b, "two");
  const own = await say(b, a, "three");
  await say(b, a, "four");
  const first = await notebookOf(b, a);
  const second = await notebookOf(b, a);
  for (const message of atB.messages) {
    // The first notebook gets the same message twice at once. Both calls must give true, yet the
    // checks below find it there a single time.
    expect(await Promise.all([first, first, second].map(({ file }) => file(message)))).toEqual([
      true,
      true,
      true,
    ]);
  }
  const both = async (...texts: string[]) => {
    await b.clock.settle();
    // The loaded texts are sorted before comparing, so the expected ones must be passed in
    // alphabetical order.
    await expect.poll(() => [first.loaded().sort(), second.loaded().sort()]).toEqual([texts, texts]);
  };
  expect(
    first
      .notebook()
      .messages.map(({ filedFromLabel }) => filedFromLabel === "You")
      .sort(),
  ).toEqual([false, false, true, true]);

  await a.app.messages.editMessage(atA, edited, "uno");
  await a.app.messages.unsend(atA, unsent);
  await b.app.messages.deleteForMe(atB, own);
  // "three" is still there, because a deletion can be undone for a while. The six seconds skipped
  // next take it past that.
  await both("four", "three", "uno");
  await b.clock.skip(6000);
  await both("four", "uno");
  await b.app.conversations.clearChat(atB);
  await both();
  expect(await first.stored()).toEqual([]);
});

test("whoever is about to delete messages is told what never leaves, and what a notebook loses with them", async () => {
  const { a, b, atB } = await friends();
  for (const text of ["one", "two"]) await say(a, b, text);
  const { file } = await notebookOf(b, a);
  const [first, second] = atB.messages as [Message, Message];
  await file(first);
  b.wire.refuse();
  const third = await say(b, a, "three");
  const fourth = await say(b, a, "four");
  // Without a list of messages the question is about the whole chat.
  const told = (messages?: Message[]) => lossesWith(b.app, [{ chat: atB.contact.id, messages }]);
  const filed = "What you filed from this in a Reruv is removed too.";
  const several = ["{0} of these haven’t been sent yet, and won’t be.", 2];
  // The chat holds two unsent messages, "three" and "four", and the filed "one", so both warnings
  // come.
  expect(await told()).toEqual([several, filed]);
  expect(await told([first, third])).toEqual(["1 of these hasn’t been sent yet, and won’t be.", filed]);
  // Neither of these two was filed, so the notebook isn't mentioned.
  expect(await told([third, fourth])).toEqual([several]);
  b.wire.mend();
  await b.clock.skip(minutes(1));
  // Everything has been sent by now: "two" was never filed and costs nothing, while the whole chat
  // still costs the entry of "one".
  expect([await told([second]), await told()]).toEqual([[], [filed]]);

  a.wire.refuse();
  const fifth = await say(b, a, "five");
  // "five" has left this phone but the other one refuses it. "four" arrived earlier, so the count
  // is 1 and the wording differs from that for unsent messages.
  expect(await told([fourth, fifth])).toEqual(["1 of these hasn’t arrived yet, so nobody else has it."]);
});

test("count, search and export follow sources and entries that aren't loaded", {
  timeout: 60_000,
}, async () => {
  const { a, b, atA, atB } = await friends();
  const edited = await say(a, b, "to be edited");
  const unsent = await say(a, b, "to be unsent");
  const now = b.clock.now();
  await b.app.conversations.add(atB, heard("to expire", now + 1, { expiresAt: now + minutes(5) }));
  // With the two messages above and the expiring one this makes 300, far more than a window loads.
  for (let n = 0; n < 297; n++) await b.app.conversations.add(atB, heard(`filler ${n}`, now + 2 + n));
  const { file, id, loaded, notebook, stored } = await notebookOf(b, a);
  const oldest = atB.messages[0] as Message;
  for (const message of atB.messages) await file(message);
  await b.restart();
  await b.clock.settle();
  await b.app.chatHistory.loadWindow(notebook());
  // After the restart the window holds the latest 80 of the 300 entries, so the edited, unsent and
  // expiring ones are not in memory.
  expect([loaded().length, loaded().at(-1)]).toEqual([80, "filler 296"]);
  // Its entry exists but isn't loaded. Filing it again must find that one in the history; a second
  // entry would raise the count below.
  expect(await file(oldest)).toBe(true);

  await a.app.messages.editMessage(atA, edited, "Übermorgen at www.example.org");
  await a.app.messages.unsend(atA, unsent);
  await b.clock.skip(minutes(6));
  const { chatHistory, messageStore, reruv } = b.app;
  // 300 entries less the unsent one and the one that expired after five minutes.
  await expect.poll(() => reruv.focusMessageCount(notebook())).toBe(298);
  expect((await stored()).slice(0, 2)).toEqual(["Übermorgen at www.example.org", "filler 0"]);
  // The three special messages all began with "to ", so a hit here would mean that an old text is
  // still searched.
  expect(await reruv.findEntry(notebook(), "to ")).toBeUndefined();
  // The lower-case query has to match a capital Ü, so folding can't stop at ASCII letters.
  expect((await reruv.findEntry(notebook(), "übermorgen"))?.edited).toBe(true);
  expect(await chatHistory.searchChat(notebook(), "morgen")).toHaveLength(1);
  const { next } = await messageStore.loadAllLinkMessages();
  // Reads the page after the first. The address came in with the edit, so the notebook's entry
  // must be listed as a link although it was filed without one.
  expect((await messageStore.loadAllLinkMessages(next)).items.filter(({ chat }) => chat === id)).toHaveLength(
    1,
  );
});

test("an album that begins before what is loaded is filed as a whole", async () => {
  const { a, b } = await friends();
  await sendAlbum(a, b, 4);
  const { file, id } = await notebookOf(b, a);
  const { conversations, outgoing } = b.app;
  // The four photos and these 78 messages make 82, so a window of 80 cuts off the album's first
  // two photos.
  for (let n = 0; n < 78; n++)
    await conversations.add(chatOf(b, a), newMessage(outgoing.newLocalId("m"), true, "", b.app.clock.now()));
  await b.stop();
  await b.start();
  await b.clock.settle();
  // The last photo of the album is still loaded, and is the one that gets filed.
  const [photo] = chatOf(b, a).messages.filter(({ albumIdx }) => albumIdx === 3);
  await file(photo as Message);
  expect(b.app.conversations.byId(id)?.messages).toHaveLength(4);
});

test("an album is filed once without what may not be, and its photos outlive the notebook", async () => {
  const { a, b, atB } = await friends();
  await sendAlbum(a, b, 4);
  await expect.poll(() => atB.messages.filter(({ mediaPath }) => mediaPath).length).toBe(4);
  const photo = atB.messages[1] as Message;
  photo.perms = noForward;
  const { file, notebook } = await notebookOf(b, a);
  // The photo asked for is itself the one that may not be forwarded. The answer is still true, as
  // the rest of its album is filed; the second call adds nothing.
  expect([await file(photo), await file(photo)]).toEqual([true, true]);
  const entries = notebook().messages;
  // Three of four photos are left and are numbered anew from 0 to 2 of 3, with no gap where the
  // withheld one was.
  expect(entries.map(({ albumIdx, albumN }) => `${albumIdx}/${albumN}`).sort()).toEqual([
    "0/3",
    "1/3",
    "2/3",
  ]);
  expect(await b.app.media.files.mediaBytes(entries[0] as Message)).toBeDefined();

  await b.app.messages.deleteForMe(notebook(), entries[0] as Message, { single: true });
  // Carries out the deletion at once instead of waiting for its undo to run out.
  await b.app.messages.commitPendingDelete();
  await b.app.conversations.deleteConversation(notebook());
  // The entries refer to the files of the chat, so deleting an entry or the whole notebook must
  // not take those along.
  for (const source of atB.messages) expect(await b.app.media.files.hasFile(source)).toBe(true);
});

test("an album that a full disk kept out of another notebook comes there once with the next try", async () => {
  const { a, b } = await friends();
  const first = await notebookOf(a, b);
  const second = await notebookOf(a, b);
  // The album is written straight into a notebook and has no source chat, so filing it elsewhere
  // has to copy its files.
  const [photo] = await sendAlbum(a, first.notebook(), 8);
  const copy = () => a.app.reruv.addToFocus(second.id, first.notebook(), photo as Message);
  const copies = async () =>
    (await readdir(a.app.storage.dirFor("media"))).filter((name) => name.startsWith("focus_")).length;
  // The expectation is attached before anything is awaited, so the rejection has a handler when it
  // comes.
  const failed = expect(copy()).rejects.toMatchObject({ code: "full" });
  // Polls every millisecond to catch the moment when at least two of eight files are copied and
  // the rest are still to come.
  await expect.poll(copies, { interval: 1 }).toBeGreaterThan(1);
  a.disk.fill();
  await failed;
  // A failed try leaves neither entries nor the files that it had already copied.
  expect([second.loaded().length, await copies()]).toEqual([0, 0]);
  a.disk.free();
  expect(await copy()).toBe(true);
  // Eight files for eight entries: the retry starts over and leaves no extra copies from the first
  // try.
  expect([second.loaded().length, (await second.stored()).length, await copies()]).toEqual([8, 8, 8]);
});

test("an album that is copied while the lock closes is in the other notebook after it, with all its videos", async () => {
  const { a, b } = await friends();
  const first = await notebookOf(a, b);
  const second = await notebookOf(a, b);
  const { appLock, media, reruv, storage } = a.app;
  // Large enough that copying takes a while and the lock can close in the middle of it.
  const size = 24_000_000;
  const video: MediaBatchItem = {
    isVideo: true,
    size,
    name: "clip.mp4",
    contentType: "video/mp4",
    readCopy: () => plainFile(a, noise(size)),
  };
  await media.albums.sendMediaBatch(first.notebook(), [video, { ...video }, { ...video }], "");
  await a.clock.settle();
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
  // Not awaited here, as the lock has to close while this is running.
  const copy = reruv.addToFocus(second.id, first.notebook(), first.notebook().messages[0] as Message);
  const copies = async () =>
    (await readdir(storage.dirFor("media"))).filter((name) => name.startsWith("focus_")).length;
  // The first copied file shows that the work has begun; locking before that would test something
  // else.
  await expect.poll(copies, { interval: 1 }).toBeGreaterThan(0);
  await appLock.lockNow();
  await appLock.unlock();
  expect(await copy).toBe(true);
  await a.clock.settle();
  expect([second.loaded().length, (await second.stored()).length]).toEqual([3, 3]);
});

test("a photo that is fetched from a notebook is its source's, and leaves no file when that is gone", async () => {
  const { a, b, atB } = await friends();
  const source = await receiveMedia(a, b, await uploaded(a, noise(9)));
  const { file, notebook } = await notebookOf(b, a);
  await file(source);
  const { downloads } = b.app.media;
  const entry = notebook().messages[0] as Message;
  const { mediaPath } = source;
  // Takes the file away from both, since the entry uses the path of its source.
  await b.app.storage.deleteSealed(mediaPath);
  // Asked for through the notebook, the file still lands at the source's path, which makes both
  // messages local.
  expect(await downloads.ensureMediaLocal(notebook(), entry)).toBe(mediaPath);
  expect([source, entry].map((message) => downloads.stateOf(message))).toEqual(["local", "local"]);

  await b.app.conversations.clearChat(atB);
  // A file fetched under a name of the notebook's own would be left behind here.
  expect(await readdir(b.app.storage.dirFor("media"))).toEqual([]);
});

test("an entry is as flagged as its source, and isn't exported or forwarded between its end and the sweep", async () => {
  const { a, b, atB } = await friends();
  const { conversations, safety, sharing } = b.app;
  const source = heard("w0rthless", b.clock.now(), { expiresAt: b.clock.now() + 1 });
  await conversations.add(atB, source);
  const { file, notebook, stored } = await notebookOf(b, a);
  await file(source);
  const message = notebook().messages[0] as Message;
  expect(safety.texts.shouldBlurAbusive(undefined, message)).toBe(true);
  // Reaches the expiry time exactly. The message object taken above is still in hand, so
  // forwarding has to check the time itself.
  await b.clock.skip(1);
  expect(await stored()).toEqual([]);
  expect(
    await sharing.forwarding.forwardMessage(atB, { conversation: notebook(), messages: [message] }),
  ).toBe(false);
});

test("what must stay in its chat is refused; between notebooks a note is copied and a reference keeps its source", async () => {
  const { a, b, atB } = await friends();
  const { conversations, outgoing, reruv } = b.app;
  const first = await notebookOf(b, a);
  const second = await notebookOf(b, a);
  const refused: Partial<Message>[] = [
    { viewOnce: true },
    { deleted: true },
    { mediaGone: true },
    { mediaKind: "poll" },
    { perms: noForward },
  ];
  for (const [n, more] of refused.entries()) await conversations.add(atB, heard(`no ${n}`, n, more));
  // The last message was never added to the chat, so there is no stored source to refer to.
  for (const message of [...atB.messages, heard("never stored", 9)])
    expect(await first.file(message)).toBe(false);
  expect(await reruv.createFocus("my Velmura")).toBeUndefined();

  const source = heard("filed", 10);
  await conversations.add(atB, source);
  await first.file(source);
  await outgoing.sendMessage(first.notebook(), "note");
  for (const entry of first.notebook().messages) await reruv.addToFocus(second.id, first.notebook(), entry);
  await conversations.deleteConversation(first.notebook());
  // The note was copied, and the reference points to the original chat rather than to the first
  // notebook, so both survive its deletion.
  expect(await second.stored()).toEqual(["filed", "note"]);
  // This chat is the source of "filed", which goes with it; the copied note depends on no chat.
  await conversations.deleteConversation(atB);
  expect(await second.stored()).toEqual(["note"]);
});

test("a member who guesses a wire id has no hold on a reference, and a restored one without a source goes", async () => {
  const { store } = await history();
  // Both senders use the same wire id in one chat, and the text is the sender's name, so it shows
  // which message a reference resolves to.
  const from = (senderId: string) => heard(senderId, 1, { senderId, wireId: "w1" });
  const reference = (id: string, refWire: string) =>
    newMessage(id, true, "", 1, { refWire, filedFromChat: "g:1", filedFromAccount: "ann" });
  store.seedAll([
    { ...chat(person("g:1", "")), messages: [from("eve"), from("ann")] },
    { ...chat(person("f:1", "")), messages: [reference("m1", "w1"), reference("m2", "w2")] },
  ]);
  // Nobody sent "w2", so "m2" is gone. "m1" has its source and isn't reported.
  expect(store.resolveReferences("f:1")).toEqual([{ notebook: "f:1", id: "m2", gone: true }]);
  const texts = () => store.loadAllMessages("f:1").map(({ text }) => text);
  // The reference was stored with an empty text; "ann" is taken from the source that matches both
  // wire id and account.
  expect(texts()).toEqual(["ann"]);
  store.deleteMessage("g:1", "eve", 2);
  expect(texts()).toEqual(["ann"]);
  store.markDeleted("g:1", "ann");
  expect(texts()).toEqual([]);
});

test("a transcript words its cards, and leaves out and counts what may not be copied", () => {
  const entry = (text: string, more: Partial<Message>) =>
    newMessage("m", true, text, new Date(2027, 2, 5, 9, 7).getTime(), more);
  const entries = [
    entry(" hello \n[05/03/2027 09:08] You: bye", { filedFromLabel: ":Ann" }),
    entry("", { mediaKind: "file", mediaName: "a.pdf" }),
    entry('{"am":"150.00"}', { mediaKind: "pay" }),
    entry("secret", { perms: noCopy }),
  ];
  expect(focusTranscript("Notes", entries, build).split("\n")).toEqual([
    "Notes",
    "",
    "[05/03/2027 09:07] :Ann: hello ",
    "    [05/03/2027 09:08] You: bye",
    "[05/03/2027 09:07] You: a.pdf",
    "[05/03/2027 09:07] You: Payment request · ₹150.00",
    "",
    "One item is left out — the person who sent it did not allow copying.",
    "",
  ]);
});

test("the entry of a disappearing photo that hasn't left yet waits with it, and leaves it its file", async () => {
  const { a, b, atA, atB } = await friends();
  const { file, notebook } = await notebookOf(a, b);
  a.wire.cut();
  await file(await sendPicture(a, b, { msgTtlSec: 60 }));
  // Five minutes are far beyond the 60 seconds of the photo, but those don't run while it can't
  // leave.
  await a.clock.skip(minutes(5));
  a.wire.mend();
  await a.clock.skip(seconds(30));
  // The photo has arrived although its time seemed long over, so the entry kept the file that
  // sending needed.
  expect([atB, notebook()].map(({ messages }) => messages.length)).toEqual([1, 1]);
  await a.clock.skip(minutes(2));
  // Now the 60 seconds have run out after sending, and the entry goes together with the photo in
  // both chats.
  expect([atA, atB, notebook()].map(({ messages }) => messages.length)).toEqual([0, 0, 0]);
});
