/*
 * Follows shares on simulated phones from `waiting.keep` through `sendShareInTo` to the messages
 * in the chat, over kills, locks, full disks and blocks. The phones run on a clock that the tests
 * move themselves, so `settle` or `until` has to come before a look at what background work has
 * done. Several tests end by listing the "shared" folder, because an item that is gone from the
 * queue must leave no sealed file either. The notices are checked apart from this, as plain text.
 */
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { chosenFile } from "#platform/chosen-file.ts";
import { seconds } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import { person } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { armLock, digestOf, noise } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { Lang } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { followShareIn } from "./offer.ts";
import { outcomeText, shareSummary } from "./share-in-texts.ts";
import { takeText } from "./take.ts";

function file(name: string, type: string, bytes: Uint8Array, caption = "") {
  return { file: chosenFile(new File([bytes as BlobPart], name, { type })), caption };
}

/**
 * Reads the folder itself, so a file that no item names any more still shows up.
 */
const listed = ({ app }: Phone, folder: "shared" | "tmp") => readdir(app.storage.dirFor(folder));
const namesAt = ({ app }: Phone) => app.sharing.shareIn.pendingShares.map(({ name }) => name);

/**
 * Until the tour is seen, `shareInBlockedBy` gives "tour" and no share is ready. Just `a` shares
 * here, so `b` can do without.
 */
async function pair() {
  const two = await friends();
  await two.a.app.onboarding.markTourSeen();
  return two;
}

test("a share waits sealed over a kill, and goes as an album and single items without what is armed", async () => {
  const { a, b, atB } = await pair();
  const paper = new TextEncoder().encode("%PDF the secret minutes");
  await a.app.sharing.waiting.keep([
    file("one.png", "image/png", png(40, 30), " first "),
    file("Report.pdf", "", paper),
    file("two.png", "image/png", png(41, 30), "second"),
    file("odd.heic", "image/heic", noise(100)),
  ]);
  // Neither has `file`, so the first stays a text although it looks like an address of one. The
  // blank one is kept too: 4 files and 2 texts make the 6 items of the summary below.
  await a.app.sharing.waiting.keep([{ text: " file:///etc/passwd " }, { text: " " }]);
  const folder = a.app.storage.dirFor("shared");
  // Looks for plain content in the sealed files: a word of the PDF, and the letters in the header
  // of a PNG. With latin1 each byte becomes one character, so no byte is lost in reading.
  for (const name of await readdir(folder))
    expect(await readFile(`${folder}/${name}`, "latin1")).not.toMatch(/secret|PNG/);
  // It is named like a sealed file but has no item, so the sweep deletes it when the store opens
  // next. Otherwise it would still be in the folder that must be empty at the end.
  await writeFile(`${folder}/1abc-000000.enc`, "left by a kill");
  await a.kill();
  await a.start();
  await a.clock.settle();

  const { outgoing, sharing } = a.app;
  expect(sharing.shareIn.shareInReady).toBe(true);
  expect(shareSummary(sharing.shareIn.pendingShares, new Lang())).toBe(
    "6 items · 2 photos, 2 files, 2 messages",
  );
  // What is armed for the chat must not reach a share: each message below has 0 as its `perms`.
  outgoing.armNoSave = true;
  expect(await sharing.shareIn.sendShareInTo([chatOf(a, b)])).toEqual({
    sent: 5,
    failed: 0,
    note: undefined,
  });
  await a.clock.settle();
  // The two pictures go first as one album, with both captions trimmed and joined on the first.
  // The noise named .heic can't be read as a picture and goes as a file. The blank text makes no
  // message, which is why 5 are sent and none failed.
  expect(
    chatOf(a, b).messages.map((one) => [one.mediaKind, one.mediaName, one.text, one.albumN, one.perms]),
  ).toEqual([
    ["image", "one.png", "first\nsecond", 2, 0],
    ["image", "two.png", "", 2, 0],
    ["file", "Report.pdf", "", undefined, 0],
    ["file", "odd.heic", "", undefined, 0],
    ["none", undefined, "file:///etc/passwd", undefined, 0],
  ]);
  const report = atB.messages.find(({ contentType }) => contentType === "application/pdf");
  expect(report && (await b.app.media.files.mediaBytes(report))).toEqual(paper);
  expect([namesAt(a), await listed(a, "shared"), await listed(a, "tmp")]).toEqual([[], [], []]);
});

test("a passing failure keeps the share, and only what can never go is dropped", async () => {
  const { a, b, atA, atB } = await pair();
  // The film of 1,500,000 bytes is under the first limit but over the second, and the zip of
  // 2,100,000 is over both.
  Object.assign(a.relay.test.limits, { mediaBytes: 2_065_536, oneRequestBytes: 1_065_536 });
  a.relay.test.close(idOf(a));
  await a.clock.skip(seconds(20));
  const { blocks, sharing } = a.app;
  const { shareIn, waiting } = sharing;
  const film = noise(1_500_000);
  await waiting.keep([
    file("gone.pdf", "application/pdf", noise(10)),
    file("one.png", "image/png", png(40, 30)),
    file("film.mp4", "video/mp4", film),
    file("huge.zip", "application/zip", noise(2_100_000)),
  ]);
  await blocks.setBlocked(idOf(b), true);
  // A block can be lifted, so all 4 stay in the queue. They are set aside, though, which makes the
  // reason "closed".
  expect(await shareIn.sendShareInTo([atA])).toEqual({
    sent: 0,
    failed: 4,
    note: expect.stringMatching(/^You blocked /),
  });
  expect([namesAt(a).length, shareIn.shareInBlockedBy]).toEqual([4, "closed"]);
  await blocks.setBlocked(idOf(b), false);

  // The failed send has set everything aside. Without this call `offered` would be empty, and the
  // next send would return zeros at once.
  shareIn.offerAgain();
  // Takes the sealed file from under gone.pdf, the first in the queue, so that this item can never
  // be sent.
  await rm(waiting.pathOf(shareIn.pendingShares[0] ?? {}));
  const note = '"film.mp4" is 1.5MB. Send a file this large from a chat, with Attach.';
  // one.png leaves. gone.pdf has lost its file and huge.zip is over the limit, so both are dropped
  // for good. The film could still go another way and is the one that stays.
  expect(await shareIn.sendShareInTo([atA])).toEqual({ sent: 1, failed: 3, note });
  expect(namesAt(a)).toEqual(["film.mp4"]);

  shareIn.offerAgain();
  // A full disk passes, so this failure must not cost the film its place in the queue.
  a.disk.fill();
  expect(await shareIn.sendShareInTo([atA])).toMatchObject({ sent: 0, failed: 1 });
  a.disk.free();
  shareIn.offerAgain();
  // Alone, it goes in parts.
  expect(await shareIn.sendShareInTo([atA])).toMatchObject({ sent: 1, failed: 0 });
  await a.clock.settle();
  const video = atB.messages.find(({ mediaKind }) => mediaKind === "video");
  expect(digestOf(video && (await b.app.media.files.mediaBytes(video)))).toBe(digestOf(film));
  expect([namesAt(a), await listed(a, "shared"), await listed(a, "tmp")]).toEqual([[], [], []]);
});

test("a closed share comes back after a pause, the lock takes none and offers none, and a discard leaves nothing", async () => {
  const { a } = await pair();
  const { appLock, lifecycle, sharing } = a.app;
  const { shareIn, waiting } = sharing;
  await waiting.keep([file("one.png", "image/png", png(40, 30))]);
  // The picture was kept without `dropped`, so closing sets it aside instead of discarding it.
  await shareIn.closeShareIn();
  expect(shareIn.shareInBlockedBy).toBe("closed");
  // It may have been meant for somebody else than what is dropped next, which is forgotten with its sheet.
  await takeText(new Place(a.app), "dropped");
  expect(shareIn.offered.map(({ text }) => text)).toEqual(["dropped"]);
  // The dropped text is the only one offered now, so this close removes it. one.png, set aside
  // before, isn't touched.
  await shareIn.closeShareIn();
  expect(namesAt(a)).toEqual(["one.png"]);
  lifecycle.onAppPaused();
  lifecycle.onAppResumed();
  expect(shareIn.shareInReady).toBe(true);

  await armLock(a);
  await appLock.lockNow();
  // The store is shut behind the lock, so `keep` gives false instead of throwing. one.png is still
  // queued, so there is a reason to give.
  expect([await waiting.keep([{ text: "late" }]), shareIn.shareInBlockedBy]).toEqual([false, "app_locked"]);
  await appLock.unlock();
  await a.app.until(() => shareIn.shareInReady);

  a.disk.fill();
  // The batch is kept whole or not at all: the text comes before the file that fails, and must not
  // stay behind alone.
  await expect(waiting.keep([{ text: "lost" }, file("two.png", "image/png", png(4, 3))])).rejects.toThrow();
  a.disk.free();
  expect(namesAt(a)).toEqual(["one.png"]);
  await shareIn.discardShareIn(shareIn.pendingShares);
  await a.restart();
  expect([namesAt(a), await listed(a, "shared")]).toEqual([[], []]);
});

test("what has gone isn't offered again when Velmura ends before the rest has", async () => {
  const { a, atA } = await pair();
  const { shareIn, waiting } = a.app.sharing;
  await waiting.keep([{ text: "one" }, file("two.pdf", "application/pdf", noise(10)), { text: "three" }]);
  // Not awaited, since the kill has to come while the send is under way. Only "one" is checked
  // afterwards, because the other two may still be waiting.
  void shareIn.sendShareInTo([atA]);
  await a.app.until(() => atA.messages.some(({ mediaName }) => mediaName === "two.pdf"));
  await a.kill();
  await a.start();
  await a.clock.settle();
  expect(a.app.sharing.shareIn.pendingShares.map(({ text }) => text)).not.toContain("one");
});

test("a text that no relay would take is refused when it is dropped, and never called sent", async () => {
  const { a } = await pair();
  await takeText(new Place(a.app), "x".repeat(2_000_000));
  expect([namesAt(a), a.app.snacks.shown?.kind]).toEqual([[], "error"]);
});

// The total is 2 in each row, and just "1 of 2" tells it. With two chats `sent` and `failed` add
// up to 4, as each item counts once for each chat.
test.each([
  [1, 0, undefined, ["Bea"], "Sent to Bea"],
  [2, 0, undefined, ["Bea"], "2 sent to Bea"],
  [1, 1, "Too large.", ["Bea"], "1 of 2 sent to Bea — Too large."],
  [0, 2, undefined, ["Bea"], "Could not send to Bea."],
  [4, 0, undefined, ["Bea", "Cy"], "Sent to 2 chats"],
  [3, 1, undefined, ["Bea", "Cy"], "Sent to 2 chats — Some items could not be sent."],
  [0, 4, undefined, ["Bea", "Cy"], "Could not send to 2 chats."],
])("%i sent and %i failed is told as it was (%s, %j)", (sent, failed, note, names, text) => {
  expect(outcomeText({ sent, failed, note }, names, 2, new Lang())).toBe(text);
});

test("after a share, its chat doesn't take the place of another in which the user writes by then", async () => {
  const { a, b, atB } = await pair();
  const { conversations, home, navigation, pages, sharing } = a.app;
  conversations.create(person("c1"));
  await sharing.waiting.keep([file("one.png", "image/png", png(40, 30))]);
  followShareIn(new Place(a.app));
  await a.clock.settle();
  // Answers the sheet as its picker would, with the chosen chats.
  pages.stack.at(-1)?.close([chatOf(a, b)]);
  // The draft has to begin while the share is on its way. Written before, it wouldn't show that
  // the end of the send respects it.
  await a.app.until(() => sharing.shareIn.shareInBlockedBy === "sending");
  home.drafts.set("c1", { text: "Don't tell Ben th" });
  await a.app.until(() => sharing.shareIn.pendingShares.length === 0);
  await a.clock.settle();
  expect([atB.messages.length, navigation.takeNavToConvo()]).toEqual([1, undefined]);
});
