/*
 * Runs the index of files and links against two phones that chat with each other, `a` being the
 * one whose index is checked. Most tests send something, start watching, and compare the items
 * before and after a change. The index asks the history for changes once a second of the phone's
 * clock, so a test has to skip that clock before it expects news from there. What is hidden or
 * brought back by the chat itself shows without a skip.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { newMessage, noForward } from "#records/message.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { sendAlbum, sendFile, sendPicture } from "#test/send-media.ts";
import { Place } from "#ui/over/place.ts";
import { deleteItems, nukeItems } from "./bulk-actions.ts";

/**
 * Sorted by kind and text, so that comparisons don't depend on times.
 */
const listed = ({ app }: Phone) => app.media.data.items.map(({ kind, text }) => `${kind} ${text}`).sort();

/**
 * Resolves once the first reading is complete and gives the function that ends the watch. If an
 * earlier watch already completed it, this resolves without waiting for newer changes.
 */
async function watch(phone: Phone): Promise<() => void> {
  const end = phone.app.media.data.watch();
  await phone.app.until(() => phone.app.media.data.isComplete);
  return end;
}

test("its pages skip and repeat nothing, also among equal times", async () => {
  const { a, atA } = await friends();
  const ids = Array.from({ length: 450 }, (_, at) => `old${at}`);
  // The times are just 0, 1 and 2, with 150 messages each, so a page shorter than that ends among
  // equal times. Paging by time alone would then skip or repeat some.
  for (const [at, id] of ids.entries()) {
    const photo = newMessage(id, false, "", at % 3, { mediaKind: "image", mediaPath: id });
    await a.app.messageStore.insertMessage(atA.contact.id, photo);
  }
  await watch(a);
  const { items } = a.app.media.data;
  expect(items.map(({ id }) => id).sort()).toEqual(ids.sort());
  expect(items.map(({ ts }) => ts)).toEqual(items.map(({ ts }) => ts).sort((x, y) => y - x));

  // None of them has a file, which shows when one is drawn.
  await Promise.all(items.slice(0, 2).map((item) => a.app.media.data.messageToShow(item)));
  // Each of the two items that were asked for leaves the list: 450 - 2 = 448.
  expect(a.app.media.data.items.length).toBe(448);
});

test("it follows what comes, changes and goes, also among messages that aren't loaded", async () => {
  const { a, atA, atB, b } = await friends();
  const unsent = await say(b, a, "https://unsent.example");
  const edited = await say(b, a, "https://edited.example");
  await say(b, a, "http://nowhere is no link");
  await sendPicture(b, a, { viewOnce: true });
  await sendPicture(b, a, { caption: "Fleeting", msgTtlSec: 60 });
  await watch(a);
  expect(listed(a)).toEqual(["image fleeting", "link https://edited.example", "link https://unsent.example"]);

  // With no loaded messages left in the chat, the index can learn of the following changes only
  // from the history.
  atA.messages = [];
  await b.app.messages.unsend(atB, unsent);
  await b.app.messages.editMessage(atB, edited, "never mind");
  await sendFile(b, a, { caption: "minutes", perms: noForward });
  // Long enough for the picture's 60 seconds to run out and for many rounds of asking. The unsent
  // link, the edited one and the picture are gone, which leaves the file.
  await a.clock.skip(120_000);
  expect(a.app.media.data.items).toMatchObject([{ kind: "file", title: "report.pdf", forwardable: false }]);

  await a.app.conversations.clearChat(atA);
  await a.clock.skip(1000);
  expect(listed(a)).toEqual([]);
});

test("a deletion shows at once and its undoing too, and what happened while nobody watched isn't missed", async () => {
  const { a, atA, b } = await friends();
  await say(b, a, "https://one.example");
  const end = await watch(a);
  const message = atA.messages.at(-1);
  if (message) await a.app.messages.deleteForMe(atA, message);
  // No clock was skipped: the count of removed messages changed, and that alone makes the index
  // list anew.
  expect(listed(a)).toEqual([]);
  await a.app.messages.undoDeleteForMe();
  expect(listed(a)).toEqual(["link https://one.example"]);

  end();
  await say(b, a, "https://two.example");
  await a.clock.skip(5000);
  // The timer stopped with the last watcher, so the second link isn't noticed yet.
  expect(listed(a).length).toBe(1);
  await watch(a);
  await a.clock.skip(1000);
  expect(listed(a).length).toBe(2);
});

test("the lock leaves nothing of it in memory, and it goes on afterwards", async () => {
  const { a, b } = await friends();
  await say(b, a, "https://one.example");
  await watch(a);
  await a.app.appLock.setAppPin("739184");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  await a.clock.skip(2000);
  expect(listed(a)).toEqual([]);
  await a.app.appLock.unlock();
  await a.clock.skip(2000);
  await say(b, a, "https://two.example");
  await a.clock.skip(2000);
  expect(listed(a).length).toBe(2);
});

test('"Delete Everything" takes what it counted: not the rest of an album, nor what came while it asked', async () => {
  vi.stubGlobal("document", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const { a, b } = await friends();
  await sendAlbum(b, a, 3);
  await watch(a);
  const nuking = nukeItems(new Place(a.app), "media", a.app.media.data.items.slice(1));
  await sendPicture(b, a, { caption: "late" });
  a.app.pages.stack.at(-1)?.close(true);
  await nuking;
  await a.clock.skip(10_000);
  // One picture of the album wasn't handed over and one came while the question was open: 1 + 1 =
  // 2.
  expect((await storedAt(a, b)).filter(({ mediaPath }) => mediaPath).length).toBe(2);
  expect(listed(a)).toContain("image late");
});

test("whoever deletes from the Data tab is told what a notebook loses with it", async () => {
  vi.stubGlobal("document", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const { a, atA, b } = await friends();
  for (const caption of ["filed", "other"]) await sendPicture(b, a, { caption });
  await watch(a);
  const notebook = await a.app.reruv.createFocus("Notes");
  const [filed] = atA.messages;
  if (!notebook || !filed) throw new Error("nothing can be filed");
  await a.app.reruv.addToFocus(notebook.contact.id, atA, filed);
  const isTold = async (text: string) => {
    const items = a.app.media.data.items.filter((item) => item.text === text && !item.isReference);
    const deleting = deleteItems(new Place(a.app), "media", items);
    await a.app.until(() => a.app.pages.stack.length > 0);
    const asked = JSON.stringify(a.app.pages.stack[0]?.props);
    // Answering no keeps the picture, as the question's text is all that is needed.
    a.app.pages.stack[0]?.close(false);
    await deleting;
    return asked.includes("in a Reruv");
  };
  expect([await isTold("filed"), await isTold("other")]).toEqual([true, false]);
});
