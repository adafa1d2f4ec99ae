/*
 * Checks that what was unsent, deleted or cleared after a backup was made is treated properly when
 * that older file is imported, and that a device which missed the news still catches up. The first
 * four tests export a file, change the chats, import the file and compare the texts that are left.
 * The last two use no backup: there a device was off, or a person was blocked, while something was
 * taken back. The order of changes and clock steps matters, because the news between the phones
 * needs a skip or a settle to arrive.
 */
import { expect, test } from "vitest";
import { Visit } from "#features/chat/visit.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const textsWith = async (phone: Phone, other: Phone) =>
  (await storedAt(phone, other)).map(({ text }) => text);

test("what was taken back since a backup goes again from the computer that restores it", {
  timeout: 120_000,
}, async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const theirs = await say(b, a, "theirs");
  const theirsInGroup = await sayIn(b, gid, "theirs");
  // Each text has its own fate in both chats. "both" is deleted for the others and then unsent,
  // "peer" is deleted for the others alone, and "stays" is left as it is.
  for (const text of ["both", "peer", "stays"]) {
    await say(tablet, b, text);
    await sayIn(tablet, gid, text);
  }
  await a.clock.skip(minutes(1));
  // The file is made before anything is taken back, so what is imported from it later has to be
  // sorted out by what the other devices know.
  const path = await a.app.backups.archives.exportBackupToFile();
  // The check of `mine` keeps the friend's "theirs" out of this, as the friend unsends that one
  // later. For "both" the two calls follow each other on the same message.
  const takeBack = async ({ app: { messages } }: Phone, chat: Conversation) => {
    for (const message of chat.messages) {
      if (message.text !== "stays" && message.mine) await messages.deleteForThem(chat, message);
      if (message.text === "both") await messages.unsend(chat, message);
    }
  };
  // The computer that breaks has told the tablet so.
  await takeBack(a, chatOf(a, b));
  // This minute is for the news to get out before the first computer stops for good. It isn't
  // started again in this test.
  await a.clock.skip(minutes(1));
  await a.stop();
  await a.clock.jump(hours(24));
  // The group is handled by the tablet while the first computer is off, so the two chats cover
  // both ways of learning it: being told of it, and having done it.
  await takeBack(tablet, groupChat(tablet, gid));
  await b.app.messages.unsend(chatOf(b, tablet), theirs);
  await b.app.messages.unsend(groupChat(b, gid), theirsInGroup);
  await a.clock.skip(minutes(1));
  // Both restart before the new computer is added, so what they know of the messages has to
  // outlast a restart.
  await b.restart();
  await tablet.restart();
  await a.clock.skip(minutes(1));

  const fresh = await tablet.another();
  await a.clock.skip(minutes(1));
  await importFile(fresh, path);
  await a.clock.skip(minutes(1));
  const stays = ["peer", "stays"];
  // "both" and "theirs" were in the file and must go again. "peer" remains, since deleting for the
  // others leaves the owner's copy.
  expect([await textsWith(fresh, b), await textsAt(fresh, gid)]).toEqual([stays, stays]);
  const [mine] = await storedAt(fresh, b);
  // The first text left is "peer". It still shows here, but the new computer has to know that the
  // others no longer have it.
  expect(fresh.app.takenBack.has(mine?.wireId ?? "")).toBe(true);
});

test("what was cleared or deleted by mistake shows at once when a backup is imported", async () => {
  const { a, b } = await friends();
  await a.clock.skip(minutes(1));
  const theirs = await say(b, a, "theirs");
  for (const text of ["one", "two", "three"]) await say(a, b, text);
  const path = await a.app.backups.archives.exportBackupToFile();
  await b.app.messages.unsend(chatOf(b, a), theirs);
  await a.clock.settle();
  const texts = () => chatOf(a, b).messages.map(({ text }) => text);
  // Theirs may show as well until the friend's computer has repeated that it was taken back.
  const own = () => texts().filter((text) => text !== "theirs");
  // The friend's text is gone from the chat by now, so the first message is "one", as the next
  // check confirms.
  const [one] = chatOf(a, b).messages;
  if (one) await a.app.messages.deleteForMe(chatOf(a, b), one);
  await a.clock.settle();
  expect(texts()).toEqual(["two", "three"]);
  await importFile(a, path);
  // No clock step lies between the import and this check, which is what "at once" means here.
  // After the minute that follows, the stricter `texts()` must hold as well.
  expect(own()).toEqual(["one", "two", "three"]);
  await a.clock.skip(minutes(1));
  expect(texts()).toEqual(["one", "two", "three"]);
  // The same file is used a second time, now after the whole chat was cleared instead of one
  // message deleted.
  await a.app.conversations.clearChat(chatOf(a, b));
  await importFile(a, path);
  expect(own()).toEqual(["one", "two", "three"]);
  await a.clock.skip(minutes(1));
  expect(texts()).toEqual(["one", "two", "three"]);
});

test("a text that was taken back can't be quoted again once an older backup is imported", async () => {
  const { a, b, atA } = await friends();
  await a.clock.skip(minutes(1));
  // This backup is older than the text itself, so the import can't bring the text along. The test
  // is about the reply that was already armed in the draft.
  const path = await a.app.backups.archives.exportBackupToFile();
  const theirs = await say(b, a, "theirs");
  const { draft } = new Visit(a.app, atA);
  draft.armReply(atA.messages.at(-1) as Message);
  expect(draft.oneShot.reply?.reply).toBe("theirs");
  await b.app.messages.unsend(chatOf(b, a), theirs);
  await a.clock.settle();
  await importFile(a, path);
  // The message is held by the draft too, so it isn't enough that it has left the chat.
  expect(draft.oneShot.reply).toBeUndefined();
});

test("a text for one look that was deleted can't be looked at again from a backup", async () => {
  const { a, b, atB } = await friends();
  await a.clock.skip(minutes(1));
  for (const text of ["seen", "unseen", "here"])
    await b.app.outgoing.sendMessage(atB, text, { viewOnce: true });
  await a.clock.skip(seconds(10));
  const path = await a.app.backups.archives.exportBackupToFile();
  const [seen, unseen] = chatOf(a, b).messages;
  if (!seen || !unseen) throw new Error("no message");
  // "seen" is burnt and then deleted, while "unseen" is deleted without having been opened.
  // Neither may return.
  await a.app.messages.burnViewOnce(chatOf(a, b), seen);
  for (const message of [seen, unseen]) await a.app.messages.deleteForMe(chatOf(a, b), message);
  await a.clock.skip(seconds(10));
  // The file has three messages, but two were deleted and "here" is still in the chat, so the
  // import adds 0.
  expect(await importFile(a, path)).toBe(0);
  expect(await textsWith(a, b)).toEqual(["here"]);
});

test("a device that was off for weeks loses what was taken back meanwhile", {
  timeout: 120_000,
}, async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  for (const text of ["both", "peer", "stays"]) {
    await say(a, b, text);
    await sayIn(a, gid, text);
  }
  await sayIn(b, gid, "theirs");
  await a.clock.skip(minutes(1));
  // The tablet has had a minute to receive everything, and misses all that is taken back from here
  // on.
  await tablet.stop();
  for (const chat of [chatOf(a, b), groupChat(a, gid)])
    for (const message of chat.messages) {
      if (message.text === "both") await a.app.messages.unsend(chat, message);
      if (message.text === "peer") await a.app.messages.deleteForThem(chat, message);
    }
  const theirs = groupChat(b, gid).messages.find(({ text }) => text === "theirs");
  if (theirs) await b.app.messages.unsend(groupChat(b, gid), theirs);
  await a.clock.skip(minutes(1));
  await a.restart();
  // Five jumps of 7 days make 35 days. The minute after each jump lets the devices that are on do
  // their work at that date, which one long jump wouldn't.
  for (let week = 0; week < 5; week++) {
    await a.clock.jump(hours(24 * 7));
    await a.clock.skip(minutes(1));
  }
  await tablet.start();
  await a.clock.skip(minutes(2));
  const stays = ["peer", "stays"];
  expect([await textsWith(tablet, b), await textsAt(tablet, gid)]).toEqual([stays, stays]);
});

test("what somebody takes back while they are blocked goes once they aren't", async () => {
  const { a, b } = await friends();
  await a.clock.skip(minutes(1));
  const gid = await makeGroup(a, [b]);
  const text = await say(b, a, "oops");
  const inGroup = await sayIn(b, gid, "oops");
  await a.clock.skip(minutes(1));
  await a.app.blocks.setBlocked(idOf(b), true);
  await b.app.messages.unsend(chatOf(b, a), text);
  await b.app.messages.unsend(groupChat(b, gid), inGroup);
  await a.clock.skip(minutes(5));
  // Five minutes after the friend unsent them, both texts still stand, because the friend is
  // blocked.
  expect([await textsWith(a, b), await textsAt(a, gid)]).toEqual([["oops"], ["oops"]]);
  await a.app.blocks.setBlocked(idOf(b), false);
  await a.clock.skip(minutes(1));
  // The friend does nothing again after the block is lifted. What was taken back meanwhile has to
  // take effect by itself.
  expect([await textsWith(a, b), await textsAt(a, gid)]).toEqual([[], []]);
});
