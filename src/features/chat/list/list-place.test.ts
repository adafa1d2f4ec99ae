/*
 * Checks how a chat's list finds messages and days, how it reads older pages for that, and what it
 * tells the user when it can't get there. The tests share `visiting`, which opens a visit on a
 * chat and puts a recording object in place of the view, so no rows are drawn. Message `in0` has
 * the time 1000 and each later one 1000 more, so the expected ids can be worked out from the
 * times. Time passes only as far as a test moves the clock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { heard } from "#test/history.ts";
import { phoneWith } from "#test/one-chat.ts";
import { Visit } from "../visit.ts";
import { floatingDateLabelFor } from "./date-label.ts";

const furtherBack = "That message is further back than what is loaded here.";
const noLonger = "That message is no longer in this chat.";
/**
 * At 0 from the oldest row, `onScroll` asks for a page; without a topmost row it sets no floating
 * date.
 */
const oldest = { fromNewest: 4000, fromOldest: 0, topmost: undefined };

/** Named by their numbers, one second after the other. */
const many = (count: number) =>
  Array.from({ length: count }, (_, index) => heard(`in${index}`, 1000 * index + 1000));

/** `led` has the rows to which the user was led. */
async function visiting(messages: Message[]) {
  const [{ app, clock }, chat] = await phoneWith(messages);
  const visit = new Visit(app, chat);
  const led: string[] = [];
  // `push` gives the new length, so `reveal` is true each time and the highlight follows as after
  // a real scroll.
  visit.list.view = { reveal: async ({ message }) => led.push(message.id) > 0, toNewest() {}, turnPage() {} };
  // A spread copies only own fields, so the visit itself is handed out too. `told` is a function
  // because the snack changes during a test.
  return { ...visit, visit, clock, chat, led, told: () => app.snacks.shown?.message };
}

test("a message far back is reached while the user's scrolling loads pages too", async () => {
  const { hits, list, clock, led, told } = await visiting(many(500));
  await list.jumpToMessage("w-in3");
  expect(told()).toBe(furtherBack);

  // Not awaited: this page is still being read when the jump below begins to read its own.
  list.onScroll(oldest);
  await hits.jumpToMessageId("in3");
  expect([led, list.highlightId, [...hits.hitIds]]).toEqual([["in3"], "in3", ["in3"]]);
  // The mark of a search result blinks until the hits are cleared: off after 600 ms, on again
  // after 1200. The mark of a plain jump lasts 1400 ms and ends.
  await clock.skip(600);
  expect(list.highlightId).toBeUndefined();
  await clock.skip(600);
  expect(list.highlightId).toBe("in3");
  hits.clearHits();
  await clock.skip(600);
  expect(list.highlightId).toBeUndefined();

  // The whole history has been read by now, so an unknown id counts as gone, not as further back.
  await hits.jumpToMessageId("never");
  expect(told()).toBe(noLonger);
});

test("what lies beyond sixty pages isn't said to be gone", async () => {
  const { app, hits, list, chat, led, told } = await visiting(many(81));
  // Claims 80 messages a page but adds none, so the history never becomes complete and only the
  // limit of sixty pages ends the loop. Loaded are `in1` to `in80`, which makes `in1` the nearest
  // to time 0.
  const load = vi.spyOn(app.chatHistory, "loadOlderMessages").mockResolvedValue(80);
  await hits.jumpToMessageId("in0");
  expect([load.mock.calls.length, chat.historyComplete, told()]).toEqual([60, false, furtherBack]);
  await list.scrollToDate(0);
  expect([told(), led]).toEqual(["That day is further back than what is loaded here.", ["in1"]]);
});

test("a result that has gone since is said to be gone, and no pages are read for it", async () => {
  const all = many(300);
  const { app, hits, chat, told } = await visiting(all);
  await hits.showHits(all.slice(-2));
  app.conversations.takeOut(chat, ({ id }) => id === "in298");
  app.changed(chat);
  await hits.stepHit(-1);
  // 80 loaded less the one taken out makes 79; any page read in vain would raise that.
  expect([told(), chat.messages.length]).toEqual([noLonger, 79]);
});

test("whoever steps on while pages are read ends where they stepped last", async () => {
  const all = many(300);
  const { hits, led } = await visiting(all);
  await hits.showHits(all.filter(({ id }) => id === "in299" || id === "in5").reverse());
  // `in5` lies outside the newest 80, so the first step has to read pages. The other two overtake
  // it meanwhile, and `in5` is never led to.
  await Promise.all([hits.stepHit(-1), hits.stepHit(1), hits.stepHit(1)]);
  expect(led).toEqual(["in299", "in299"]);
});

test("a chat whose loaded messages have all gone gets the older ones", async () => {
  const { app, list, chat, clock } = await visiting(many(100));
  app.conversations.takeOut(chat, () => true);
  app.changed(chat);
  // With no rows left there is nothing to scroll, so this call, as after a render, has to fetch
  // the remaining 100 - 80 = 20.
  list.onScroll({ fromNewest: 0, fromOldest: 0, topmost: undefined });
  await clock.settle();
  expect(list.rows).toHaveLength(20);
});

test("a date leads to the nearest message, also past a late one from long ago", async () => {
  const { app, list, chat, clock, led, told } = await visiting(many(300));
  await app.conversations.add(chat, heard("late", 500));
  // `in9` is at 10000 and `in10` at 11000, so 10500 is a tie, which the older wins. `late`, at
  // 500, is the first loaded message from the start; if that counted as the page's edge, 10400
  // would seem loaded and nothing would be read.
  for (const time of [10_400, 10_500, 10_600, 0, 1e12]) await list.scrollToDate(time);
  expect(led).toEqual(["in9", "in9", "in10", "late", "in299"]);
  await clock.skip(1400);
  expect(list.highlightId).toBeUndefined();

  await app.conversations.clearChat(chat);
  await list.scrollToDate(0);
  expect(told()).toBe("No messages in this chat yet.");
});

test("a day thousands of messages ago is reached", async () => {
  // Jumps read 1000 messages a page, so five pages are enough. Sixty pages of 80 on top of the
  // first 80 would end at 4880.
  const { list, led } = await visiting(many(5000));
  await list.scrollToDate(0);
  expect(led).toEqual(["in0"]);
});

test("the rows follow the order that the user chooses", async () => {
  const { app, list } = await visiting([heard("a", 2000, { sentAt: 1 }), heard("b", 1000)]);
  const order = () => list.rows.map(({ message }) => message.id);
  expect(order()).toEqual(["a", "b"]);
  // `rows` is kept until the conversation's `rev` changes, so a new order has to change that too,
  // or the old array would come back.
  await app.chatHistory.setMessageOrder("received");
  expect(order()).toEqual(["b", "a"]);
});

test.each([
  ["2026-03-30T00:10", "Today"],
  // That day had 23 hours.
  ["2026-03-29T23:50", "Yesterday"],
  ["2026-03-28T12:00", "March, 28, 26"],
  ["2026-03-31T00:00", "March, 31, 26"],
  ["2005-01-05T12:00", "January, 5, 05"],
])("%s is %s on the day after the clocks went forward", (time, label) => {
  // Times without a zone are read as local ones, so the zone has to be set before `Date.parse`.
  // From noon on the 28th to 9:00 on the 30th are only 44 hours, yet two calendar days.
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(floatingDateLabelFor(Date.parse(time), Date.parse("2026-03-30T09:00"))).toBe(label);
});

test("a chat that was read far back keeps its last page once it is closed, and is read anew", async () => {
  const all = many(1200);
  // Others have written between the two pictures of this album.
  for (const [albumIdx, place] of [1100, 1125].entries())
    all[place] = heard(`in${place}`, 1000 * place + 1000, {
      mediaKind: "image",
      albumId: "a",
      albumIdx,
      albumN: 2,
    });
  const { app, conversation: chat, clock, list } = await visiting(all);
  const read = () => chat.messages.map(({ id }) => id);
  const ids = all.map(({ id }) => id);
  const close = app.chatHistory.opened(chat);
  // Never enough, so it reads on to the beginning of the chat.
  await list.loadUntil(() => false);
  close();
  const closeAgain = app.chatHistory.opened(chat);
  // The first closing mustn't trim a chat that was opened again in the meantime.
  await clock.skip(minutes(2));
  expect(read()).toEqual(ids);
  closeAgain();
  await clock.skip(minutes(1));
  // The last 80 begin at `in1120`. `in1100` stays as well, because its album's other picture,
  // `in1125`, is among them.
  expect(read()).toEqual(["in1100", ...ids.slice(-80)]);
  await list.loadUntil(() => false);
  // Reading anew fills the gap after `in1100` and doesn't bring that one in twice.
  expect(read()).toEqual(ids);
});
