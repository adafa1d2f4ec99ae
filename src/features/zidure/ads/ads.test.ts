import { expect, test } from "vitest";
import { hours } from "#test/clock.ts";
import { adsBrowser, openAds, runsRelay } from "#test/zidure/ads.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { Broadcast, withBroadcast } from "./broadcast.ts";
import { BroadcastBooking } from "./broadcast-booking.ts";

const offer = (id = "bread", { post = {}, ...more }: Record<string, unknown> & { post?: object } = {}) => ({
  id: "post",
  echo: { id: `echo-${id}`, handle: "shop" },
  ...post,
  broadcast: { id, by: " Shop ", until: 9_999_999_999, kind: "topic", ctx: "food", ...more },
});

test("an offer or a booking that isn't sound is never shown", () => {
  expect(Broadcast.fromJson(offer())).toMatchObject({
    id: "bread",
    by: "Shop",
    card: { post: { id: "post" } },
  });
  expect(Broadcast.fromJson(offer("x".repeat(64)))).toBeDefined();
  for (const wrong of [
    offer("x".repeat(65)),
    offer("a.b"),
    offer("a", { by: " " }),
    offer("a", { until: "9" }),
    offer("a", { kind: "person" }),
    offer("a", { ctx: "" }),
    offer("a", { post: { parent: "other" } }),
    offer("a", { post: { removed: true } }),
    offer("a", { post: { echo: { handle: "shop" } } }),
    null,
  ])
    expect(Broadcast.fromJson(wrong), JSON.stringify(wrong)).toBeUndefined();

  const booking = {
    id: "1",
    post: "p",
    kind: "tag",
    ctx: "bread",
    status: "live",
    from: 1,
    until: 2,
    ceiling: 5,
  };
  expect(BroadcastBooking.fromJson({ ...booking, reach: -1, note: " " })).toEqual({
    ...booking,
    words: "",
    refunded: 0,
    reach: undefined,
    note: undefined,
  });
  for (const wrong of [
    { ceiling: 0 },
    { until: 1 },
    { from: 1.5 },
    { ctx: "a|b" },
    { status: "new" },
    { id: "" },
  ])
    expect(BroadcastBooking.fromJson({ ...booking, ...wrong }), JSON.stringify(wrong)).toBeUndefined();
});

test("what is advertised stands after the third post, or last, and never alone", () => {
  for (const [posts, shown] of [
    ["", ""],
    ["ab", "ab*"],
    ["abcde", "abc*de"],
  ] as const)
    expect(withBroadcast([...posts], "*").join("")).toBe(shown);
  expect(withBroadcast(["a"], undefined)).toEqual(["a"]);
});

test("a browser books, the phone confirms, and a reader counts once a day and no more once they dampen it", async () => {
  const [shop, reader] = await publicPhones("shop", "");
  const { relay } = shop;
  const own = profileOf(shop);
  const { bookings, portal, posting } = shop.app.zidure;
  expect(await posting.postPublic(own.id, "Fresh bread", { form: "clip" })).toBeUndefined();
  expect(await portal.signPortal(own, "ABCD-EFGH-2345")).toBe(
    "Only the Conductor can sign in to Zidure Ads.",
  );
  await openAds(relay, "shop", 100);
  for (const { app } of [shop, reader]) relay.test.close(app.relayAccountId ?? "");
  await shop.clock.skip(60_000);
  expect(portal.canBookBroadcasts(own)).toBe(true);
  expect(reader.app.zidure.portal.canOpenPortal(own)).toBe(false);

  const { ask, code } = await adsBrowser(relay);
  const notACode = `That is not a code from Zidure Ads on ${new URL(shop.app.connection.relayUrl).host}.`;
  expect(await portal.signPortal(own, "ABCD-EFGH-2341")).toBe(notACode);
  expect(await portal.signPortal(own, "ABCD-EFGH-2345")).toBe(notACode);
  expect(await portal.signPortal(own, ` ${code.toLowerCase()} `)).toBeUndefined();
  const { list: browsers } = await portal.portalSessions(own);
  expect(browsers).toEqual([{ id: expect.any(String), made: expect.any(Number), last: expect.any(Number) }]);
  expect(Math.abs((browsers[0]?.made ?? 0) - shop.clock.now())).toBeLessThan(hours(1));

  const { body } = await ask("GET ");
  const from = Math.floor(shop.clock.now() / 1000);
  const terms = {
    post: body.posts[0].id,
    kind: "topic",
    ctx: "food",
    from,
    until: from + 7 * 86_400,
    ceiling: 50,
  };
  await ask("POST /bookings", terms);
  await ask("POST /bookings", terms);
  const { list } = await bookings.broadcastBookings(own);
  const [unwanted, wanted] = list;
  if (!wanted || !unwanted) return expect.fail("nothing is booked");
  // What the phone was shown isn't what is booked.
  expect(await bookings.confirmBroadcast(own, { ...wanted, ceiling: 5 })).toBe(
    "Only the Conductor can confirm a Broadcast.",
  );
  expect(await bookings.confirmBroadcast(own, wanted)).toBeUndefined();
  expect(await bookings.discardBroadcast(own, unwanted)).toBeUndefined();
  expect(await bookings.discardBroadcast(own, unwanted)).toBe("That booking is no longer waiting.");
  await runsRelay(relay, "approve", wanted.id);

  const { broadcasts, home } = reader.app.zidure;
  await home.feed("clip").reload();
  const { broadcast } = home.feed("clip");
  if (!broadcast) return expect.fail("nothing is advertised");
  expect(broadcast).toMatchObject({ id: wanted.id, by: "shop", card: { post: { body: "Fresh bread" } } });
  const reach = () => relay.zidure.broadcasts.bookings.find(wanted.id)?.reach;
  await broadcasts.broadcastSeen(broadcast);
  await broadcasts.broadcastSeen(broadcast);
  await shop.app.zidure.broadcasts.broadcastSeen(broadcast);
  expect(reach()).toBe(1);
  // After a restart the same mark comes again, and counts no second time.
  await reader.restart();
  await reader.app.zidure.broadcasts.broadcastSeen(broadcast);
  expect(reach()).toBe(1);
  await reader.clock.jump(hours(24));
  await reader.app.zidure.broadcasts.broadcastSeen(broadcast);
  expect(reach()).toBe(2);

  await reader.app.zidure.broadcasts.dampenBroadcast(broadcast);
  await reader.restart();
  expect((await reader.app.zidure.feeds.wavesFeed("clip")).broadcast).toBeUndefined();
  await reader.app.zidure.broadcasts.dampenBroadcast(broadcast, { undo: true });
  expect((await reader.app.zidure.feeds.wavesFeed("clip")).broadcast).toMatchObject({ id: wanted.id });
  expect(await portal.endPortalSessions(own)).toBeUndefined();
  expect((await ask("GET ")).status).toBe(401);
});

test("whoever wants fewer is shown three a day, and counting spends no more than ten tokens", async () => {
  const [reader] = await publicPhones("");
  const { relay } = reader;
  const { broadcasts } = reader.app.zidure;
  const shown = (id: string) => broadcasts.broadcastOf(offer(id)) !== undefined;
  broadcasts.setBroadcastDial("fewer");
  const names = Array.from({ length: 12 }, (_, index) => `ad${index}`);
  for (const name of names) {
    const one = Broadcast.fromJson(offer(name));
    if (one) await broadcasts.broadcastSeen(one);
    if (name === "ad2") expect(["ad0", "ad2", "ad3"].map(shown)).toEqual([true, true, false]);
  }
  const sql = "SELECT used FROM token_budgets WHERE account = ? AND kind = 'attune'";
  expect(relay.store.get(sql, reader.app.relayAccountId ?? "")).toEqual({ used: 10 });

  broadcasts.setBroadcastTopicOff("food", true);
  broadcasts.setBroadcastTopicOff("nothing", true);
  await reader.restart();
  const after = reader.app.zidure.broadcasts;
  expect([after.bcDial, [...after.bcTopicsOff]]).toEqual(["fewer", ["food"]]);
  expect(after.broadcastOf(offer("new"))).toBeUndefined();
  after.setBroadcastTopicOff("food", false);
  expect(after.broadcastOf(offer("new"))).toBeDefined();
  expect(after.broadcastOf(offer("old", { until: Math.floor(reader.clock.now() / 1000) }))).toBeUndefined();
});
