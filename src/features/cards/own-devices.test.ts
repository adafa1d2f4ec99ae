/*
 * Checks that cards sent from one device of a user appear on the user's second device, and that
 * this second device can end what the first began. Each test sets up two friends, links a tablet
 * to the first, and drives everything by the test clock, since shares and syncing only move on
 * when time is skipped. The walker's counter shows how often a position was asked for.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const cardsAt = async (at: Phone, other: Phone) =>
  (await storedAt(at, other)).flatMap(({ mediaKind, mine, text }) =>
    mediaKind === "none" ? [] : [{ mediaKind, mine, text }],
  );

/**
 * A locator whose latitude grows by one with each reading, so the first reading gives 1 and
 * walk.lat counts the readings.
 */
const walker = () => {
  const walk = { lat: 0 };
  const locator = {
    ask: async () => "granted" as const,
    position: async () => ({ lat: ++walk.lat, lon: 7 }),
  };
  return { walk, parts: { locator } };
};

test("what the user sends as a card is on their other devices, where a call can be cancelled and a share be stopped", async () => {
  const { walk, parts } = walker();
  const { a, b, atA } = await friends({ parts });
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const { calls, cards } = a.app;
  await cards.sendContactShare(atA, idOf(a), "Ada");
  await cards.payments.sendPayRequest(atA, "Tea", "a@bank", 5);
  await cards.locations.sendLocation(atA, undefined, { lat: 1, lon: 2 });
  const plan = {
    name: "Board",
    agenda: "",
    at: a.clock.now() + minutes(90),
    repeat: "none",
    video: false,
  } as const;
  expect(await calls.vidovArs.scheduleCall(plan, [atA])).toBeUndefined();
  await cards.locations.sendLiveLocation(atA, 60, { lat: 0, lon: 7 });
  // Passes one tick of the 25-second update, so the share moves from latitude 0 to 1.
  await a.clock.skip(seconds(30));
  const sent = await cardsAt(a, b);
  expect(sent.map(({ mediaKind }) => mediaKind)).toEqual([
    "contact",
    "pay",
    "location",
    "callSchedule",
    "location",
  ]);
  expect(await cardsAt(tablet, b)).toEqual(sent);

  const { vidovArs } = tablet.app.calls;
  for (const schedule of vidovArs.callSchedules.values())
    expect(await vidovArs.cancelSchedule(schedule)).toBeUndefined();
  const share =
    (await storedAt(tablet, b)).find(({ text }) => text.includes("live")) ?? expect.fail("no share");
  // The tablet holds no timers for this share; the sending phone finds its card ended at its next
  // tick and drops it before asking for a position.
  await tablet.app.cards.locations.stopLiveLocation(chatOf(tablet, b), share);
  await a.clock.skip(minutes(2));
  expect(walk.lat).toBe(1);
  for (const phone of [a, tablet, b])
    expect([...phone.app.calls.vidovArs.callSchedules.values()].map(({ cancelled }) => cancelled)).toEqual([
      true,
    ]);
  for (const [phone, other] of [
    [a, b],
    [tablet, b],
    [b, a],
  ] as const)
    expect((await cardsAt(phone, other)).map(({ text }) => text)).toContain("1.000000,7.000000,live,1");
});

test("a share that ends because the friend was blocked ends on the user's other devices as well", async () => {
  const { a, b, atA } = await friends({ parts: walker().parts });
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await a.app.cards.locations.sendLiveLocation(atA, 60, { lat: 0, lon: 7 });
  await a.clock.settle();
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.clock.skip(minutes(1));
  // Latitude 0 is still the starting one: no position was taken after the block.
  expect(await cardsAt(tablet, b)).toMatchObject([{ text: "0.000000,7.000000,live,1" }]);
});
