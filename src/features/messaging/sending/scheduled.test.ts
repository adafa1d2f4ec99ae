import { expect, test } from "vitest";
import { hours, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { LinkCards } from "./link-cards.ts";
import { Scheduled } from "./scheduled.ts";

test("a text for later goes when its time has come, also after a start", async () => {
  const { a, atA, atB } = await friends();
  const soon = a.clock.now() + seconds(30);
  const { scheduled } = a.app;
  expect(await scheduled.scheduleSend(atA, " ", soon)).toBe(false);
  await scheduled.scheduleSend(atA, "second", soon, { reply: "hm?", rw: "w0" });
  await scheduled.scheduleSend(atA, "third", soon);
  await scheduled.scheduleSend(atA, "first", a.clock.now());
  await scheduled.scheduleSend(atA, "never", soon);
  await scheduled.cancelScheduled(scheduled.scheduledFor(atA.contact.id).at(-1)?.id ?? "");
  await a.clock.skip(seconds(20));
  expect(atA.messages.map(({ text }) => text)).toEqual(["first"]);

  // Whoever writes before the stored texts were read doesn't lose them.
  await new Scheduled(a.app).scheduleSend(atA, "tomorrow", a.clock.now() + hours(24));
  await a.stop();
  await a.clock.skip(seconds(60));
  await a.start();
  const chat = a.app.conversations.byId(atA.contact.id);
  expect(a.app.scheduled.scheduledFor(atA.contact.id)).toMatchObject([{ text: "tomorrow" }]);
  expect(chat?.messages.slice(-2)).toMatchObject([{ text: "second", replyToText: "hm?" }, { text: "third" }]);
  await a.clock.settle();
  expect(atB.messages.map(({ text }) => text)).toEqual(["first", "second", "third"]);
});

test("an end in the middle neither loses nor doubles a text for later", async () => {
  const { a, atA, atB } = await friends();
  const { linkCards, scheduled } = a.app;
  await scheduled.scheduleSend(atA, "once", a.clock.now());
  linkCards.sendMessageWithCard = async function (...message) {
    await LinkCards.prototype.sendMessageWithCard.apply(this, message);
    throw new Error("the end");
  };
  await expect(scheduled.sweepScheduledSends()).rejects.toThrow("the end");
  await a.restart();
  await a.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "once" }]);
  expect(a.app.conversations.byId(atA.contact.id)?.messages).toMatchObject([{ text: "once" }]);
  expect(a.app.scheduled.scheduledSends).toEqual([]);
});
