/*
 * Follows drafts from the field to the other side, the disk or the next visit, with test users
 * whose clock, disk and wire the tests control. A new Visit stands for opening a chat, and visits
 * that share one Drafts see what an earlier one left behind. Several tests hold on to the promise
 * of a send without awaiting it, because what happens between the send and its failure is what
 * they are about.
 */
import { expect, test, vi } from "vitest";
import { readJsonObject } from "#core/json.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import type { Message } from "#records/message.ts";
import type { Unsent } from "#records/unsent.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, writtenAt } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { Visit } from "../../visit.ts";
import { Drafts } from "./drafts.ts";

test("what is armed goes with one text and with no other", async () => {
  const { a, atA, atB, b } = await friends();
  b.app.outgoing.sendMessage(atB, "Lunch?");
  await a.clock.settle();
  // The bodies are read here as they are handed over for sealing, which shows the exact fields
  // that go out and not just what the other side makes of them.
  const sealed = vi.spyOn(a.app.outgoing, "stampEnvelope");
  const { draft } = new Visit(a.app, atA);
  const say = async (text: string) => {
    draft.type(text);
    draft.send();
    await a.clock.settle();
  };
  const [question] = atA.messages;
  if (!question) throw new Error("no message");

  draft.armReply(question);
  draft.oneShot.arm({ viewOnce: true, msgTtlSec: 30 });
  // A blank text isn't sent and spends nothing, so the reply, view-once and the 30 seconds are
  // still armed for the next one.
  await say(" \n ");
  await say("armed");
  await say("plain");
  await a.app.disappearing.setDisappearing(atA, 3600);
  // Without a wireId the answer refers to the message by its id, hence "in7" in rw below.
  draft.armReply({ ...heard("in7", 0), text: "Old", wireId: undefined });
  await say("timed");
  draft.armReply(question);
  await b.app.messages.unsend(atB, atB.messages.find(({ mine }) => mine) as Message);
  await a.clock.settle();
  await say("too late");

  const bodies = sealed.mock.calls.map(([body]) => readJsonObject(fromUtf8(body)) ?? {});
  // Bodies without a text, such as those of control messages, are left out. Fields that are
  // undefined don't count in toEqual, so { text: "plain" } means that no option went along.
  const texts = bodies
    .filter(({ text }) => text)
    .map(({ text, reply, rw, vo, ttl }) => ({ text, reply, rw, vo, ttl }));
  expect(texts).toEqual([
    { text: "armed", reply: "Lunch?", rw: question.wireId, vo: true, ttl: 30 },
    { text: "plain" },
    { text: "timed", reply: "Old", rw: "in7", ttl: 3600 },
    { text: "too late", ttl: 3600 },
  ]);
});

test("no answer brings the others the words that were taken back from them", async () => {
  const { a, b, atA } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  for (const chat of [atA, groupChat(a, gid)]) {
    const { draft } = new Visit(a.app, chat);
    const arm = async () => {
      await a.app.outgoing.sendMessage(chat, "secret");
      await a.clock.settle();
      draft.armReply(chat.messages.at(-1) as Message);
      // The wait begins before anything is deleted, so the change can't be missed. It is returned
      // inside an object because an async function would wait for a bare promise, and the deletion
      // it needs comes only after arm is done.
      const noticed = a.app.until(() => draft.oneShot.reply === undefined);
      return { message: chat.messages.at(-1) as Message, noticed };
    };
    const here = await arm();
    // With the wire cut, the deletion can't have reached the others when the reply disappears
    // here, so the draft must drop it on local knowledge alone.
    a.wire.cut();
    await a.app.messages.deleteForThem(chat, here.message);
    // What shows above the field has gone by now.
    await here.noticed;
    a.wire.mend();
    draft.type("to myself");
    draft.send();
    await a.clock.skip(minutes(1));
    // This time the message is deleted on the user's other device, and the draft has to learn of
    // it from there.
    const there = await arm();
    const copy = tablet.app.conversations.all
      .flatMap((one) => one.messages.map((message) => [one, message] as const))
      .find(([, { wireId }]) => wireId === there.message.wireId);
    if (copy) await tablet.app.messages.deleteForThem(...copy);
    await a.clock.skip(minutes(1));
    await draft.oneShot.spendReply(async (reply) => {
      expect(reply).toBeUndefined();
      return true;
    });
  }
  // Both secrets are gone from the direct chat and from the group, and the one text that is left
  // quotes nothing.
  for (const texts of [await storedAt(b, a), await writtenAt(b, gid)])
    expect(texts.map(({ replyToText, text }) => [text, replyToText])).toEqual([["to myself", undefined]]);
});

test("what was typed waits for the next visit as it was, until it is sent or wiped", async () => {
  const { a, atA } = await friends();
  const kept = new Map<string, Unsent>();
  const drafts = new Drafts(kept);
  // Each call opens the chat anew, so every line below works on what the one before it has kept.
  const visit = () => new Visit(a.app, atA, drafts).draft;
  visit().type(" half a ", 2);
  visit().oneShot.arm({ viewOnce: true });
  // The cursor was at 2, but a new visit puts it at the end of the text, which is 8 characters
  // long with its spaces.
  expect(visit()).toMatchObject({ text: " half a ", caret: 8 });
  visit().send();
  expect([kept.size, atA.messages.at(-1)]).toMatchObject([0, { text: "half a", viewOnce: true }]);
  expect(visit().oneShot.isArmed).toBe(false);
  visit().type("no");
  visit().type("  ");
  expect(kept.size).toBe(0);
});

test("a half-written answer stays one over other chats and a restart, until its message is gone", async () => {
  const { a, atB, b } = await friends();
  const question = await say(b, a, "Lunch?");
  await say(b, a, "Or dinner?");
  // The chat is looked up on each call, since a restart replaces the app and its conversations.
  const visit = () => new Visit(a.app, chatOf(a, b), a.app.home.drafts);
  const first = visit();
  // The older of the two messages is answered, so a restored reply that merely took the latest one
  // would be noticed.
  first.draft.armReply(first.conversation.messages[0] as Message);
  first.draft.type("At one");
  first.leave();
  await a.restart();
  const second = visit();
  await a.clock.settle();
  expect(second.draft).toMatchObject({ text: "At one", oneShot: { reply: { reply: "Lunch?" } } });
  second.leave();

  await b.app.messages.unsend(atB, question);
  await a.clock.settle();
  const third = visit();
  await a.clock.settle();
  expect([third.draft.text, third.draft.oneShot.reply]).toEqual(["At one", undefined]);
});

test("the other side sees the user type until they pause, send or leave", async () => {
  const { a, atA, atB, b } = await friends();
  const seenAfter = async (ms: number) => {
    await a.clock.skip(ms);
    return atB.typing;
  };
  a.app.outgoing.sendMessage(atA, "Hello");
  await a.clock.skip(seconds(5));
  const told = vi.spyOn(a.app.controls, "sendControl");
  const { draft } = new Visit(a.app, atA);
  for (const text of ["H", "Ho", "How"]) {
    draft.type(text);
    expect(await seenAfter(1000)).toBe(true);
  }
  // 1000 and 500 ms after the last keystroke, the pause of 1.5 seconds is over.
  expect(await seenAfter(500)).toBe(false);
  // Too soon after the last start.
  draft.type("How a");
  await a.clock.skip(seconds(2));
  draft.type("How are you");
  draft.send();
  const words = told.mock.calls.flatMap(([, { op, on }]) => (op === "typing" ? on : []));
  // The first start covers "H" to "How", and the pause ends it. "How a" sends no start of its own,
  // but its pause still sends an end. "How are you" comes late enough for a new start, and sending
  // ends that one.
  expect(words).toEqual([true, false, false, true, false]);

  // Neither an earlier start nor their own ends it while they go on.
  await a.clock.skip(seconds(4));
  // Eleven keystrokes, 1400 ms apart, go on for more than 15 seconds, and each comes just before
  // the pause would be over.
  for (let length = 1; length < 12; length++) {
    draft.type("o".repeat(length));
    expect(await seenAfter(1400)).toBe(true);
  }

  await a.clock.skip(seconds(5));
  const left = new Visit(a.app, atA);
  left.draft.type("Wait, I");
  left.leave();
  // Leaving doesn't end it at once: it is still seen after 1400 ms and gone after 1500, as with a
  // pause.
  expect([await seenAfter(1400), await seenAfter(100)]).toEqual([true, false]);

  // The wait rules out that "Who" goes unseen only because it came too soon after an earlier
  // start.
  await a.clock.skip(seconds(5));
  a.app.requests.quarantine(idOf(b));
  draft.type("Who");
  expect(await seenAfter(100)).toBe(false);
});

test("a text that can't be kept comes back into the field with what was armed, and the user is told", async () => {
  const { a, atA, atB } = await friends();
  const { draft } = new Visit(a.app, atA);
  draft.oneShot.arm({ viewOnce: true });
  a.app.outgoing.armNoSave = true;
  draft.type("hello");
  a.disk.fill();
  // The field is emptied before send first waits, so "and" is typed into an empty field while the
  // first text is still on its way to the disk.
  const sent = draft.send();
  expect(draft.text).toBe("");
  draft.type("and");
  await sent;
  expect([draft.text, atA.messages, a.app.snacks.shown?.kind]).toEqual(["hello\nand", [], "error"]);
  a.disk.free();
  await draft.send();
  await a.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "hello\nand", viewOnce: true, perms: 7 }]);
});

test("a text that can't be kept joins what was typed since in another visit, or waits for the next", async () => {
  const { a, atA } = await friends();
  const drafts = new Drafts(new Map());
  const visit = () => new Visit(a.app, atA, drafts);
  a.disk.fill();
  const first = visit();
  first.draft.oneShot.arm({ viewOnce: true });
  first.draft.type("One");
  const one = first.draft.send();
  first.leave();
  // The new visit's field is the one that now holds this chat's draft, so the failed text is put
  // in front of "Two" there. Further down no field is open, and the text goes to the kept drafts
  // instead.
  const second = visit();
  second.draft.type("Two");
  await one;
  expect([second.draft.text, second.draft.oneShot.armed.viewOnce]).toEqual(["One\nTwo", true]);
  const both = second.draft.send();
  second.leave();
  await both;
  expect(visit().draft).toMatchObject({ text: "One\nTwo", oneShot: { armed: { viewOnce: true } } });
});

test("the longest text that the composer takes arrives, and a longer one stays in the field", async () => {
  const { a, atA, atB } = await friends();
  const { draft } = new Visit(a.app, atA);
  // Each "ä" takes two bytes in UTF-8, so this is 499,998 bytes long. A single character more is
  // refused before anything is taken from the field.
  const longest = "ä".repeat(249_999);
  for (const text of [longest, `${longest}!`]) {
    draft.type(text);
    await draft.send();
  }
  await a.clock.settle();
  expect(atB.messages.map(({ text }) => text.length)).toEqual([longest.length]);
  expect([draft.text.length, atA.messages.length, a.app.snacks.shown?.kind]).toEqual([250_000, 1, "error"]);
});
