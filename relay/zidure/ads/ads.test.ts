/*
 * Follows paid bookings from a browser's request to their end, and checks at each turn who may act
 * and where the credit is. The browser books, the owner confirms by signature from the phone,
 * staff approve through the relay's commands, and readers' marks use the credit up. The helpers
 * share one shop with one owner and one browser, which must be signed in before it can book.
 * Approval sets the whole ceiling aside, each reader reached costs one, and the rest comes back
 * when the booking ends. Most tests run on a test clock, while the last one kills and restarts a
 * real relay program.
 */
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { adsOriginsOf, build } from "#build";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { hours, minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone } from "#test/relay.ts";
import { startRelayProgram } from "#test/relay-program.ts";
import { adsBrowser, runsRelay } from "#test/zidure/ads.ts";
import { PublicUser } from "#test/zidure/public-user.ts";
import type { Limits } from "../../server/limits.ts";
import type { Fields } from "../../server/requests/calls.ts";

/**
 * A sign-in is signed for one of these two origins, and the relay refuses a signature for another
 * one.
 */
const [usual, business] = adsOriginsOf(build);

/** Somebody who has asked to be verified as a business and has posted, and a browser that shows them a code. */
async function businessOf(limits: Partial<Limits> = {}) {
  const { clock, device, relay } = await relayAlone(limits);
  // The user reads the time from the test clock, so the days in their signatures keep up when a
  // test jumps ahead.
  const person = async (line?: string) => new PublicUser(await device(line).signUp(), () => clock.now());
  const staff = (name: string, what: string, named = {}) => runsRelay(relay, name, what, named);
  return { clock, person, relay, staff, ...(await shopAt(relay, await person(), staff, clock.now())) };
}

/**
 * Resolves to the text that the command answers with. Refusals come back the same way, so the
 * tests check the words. Credit is a string, as on a command line, and may be negative.
 */
type Staff = (name: string, what: string, named?: { credit: string }) => Promise<string>;

/**
 * Needs nothing of the relay but its URL, so it serves both the relay inside the test and the
 * separate program. The time is in milliseconds.
 */
async function shopAt(relay: { readonly url: string }, owner: PublicUser, staff: Staff, at: number) {
  await owner.create("shop", { title: "The shop" });
  await staff("open", "ads");
  await staff("open", "broadcasts");
  const proof = "https://shop.example/me";
  const sig = owner.sign(echo.verifyAskMessage(owner.id, "business", proof, owner.day));
  // This only asks. The business counts as verified once staff give the mark, which the tests do
  // themselves.
  await owner.in(owner.id, "POST /verify", { kind: "business", proof, day: owner.day, sig });
  const { id: post } = (await owner.post(owner.id, { body: "Fresh bread" })).body;

  const browser = await adsBrowser(relay);
  const signIn = async ({ by = owner, code = browser.code, origin = usual } = {}) => {
    const plain = code.replaceAll("-", "");
    // The message names the owner's page whoever signs, so a stranger signs the right words with
    // the wrong key. The code is signed and sent without its dashes.
    const sig = by.sign(echo.portalMessage(owner.id, plain, origin));
    return await by.in(owner.id, "POST /portal", { code: plain, origin, sig });
  };
  // Bookings count in seconds. The usual one runs for 86,400 of them, a day from now, and may cost
  // 20 at most.
  const now = Math.floor(at / 1000);
  const terms = { post, kind: "topic", ctx: "food", from: now, until: now + 86_400, ceiling: 20 };
  /** Gives the newest one, as the owner's phone has it. */
  const booked = async (changes: Fields = {}) => {
    // The answer isn't looked at, as the list tells what was booked. It has the newest first.
    await browser.ask("POST /bookings", { ...terms, ...changes });
    return (await bookings())[0] ?? expect.fail("nothing is booked");
  };
  const bookings = async (): Promise<Fields[]> => {
    const sig = owner.sign(echo.broadcastListMessage(owner.id, owner.day));
    const { body } = await owner.call(`GET /api/echo/${owner.id}/broadcasts?day=${owner.day}&sig=${sig}`);
    return body.broadcasts;
  };
  // Signs the terms as they are passed in, not as the relay has them. A test can thus change a
  // term first and sign something that was never booked.
  const confirm = async (booking: Fields, by = owner) => {
    const sig = by.sign(
      echo.broadcastMessage(owner.id, booking as Parameters<typeof echo.broadcastMessage>[1]),
    );
    return await by.in(owner.id, `POST /broadcasts/${booking.id}/confirm`, { sig });
  };
  const mark = (by: PublicUser, { id }: Fields, kind: string, tok: string) =>
    by.in(owner.id, `POST /broadcasts/${id}/${kind}`, { tok });
  // Gives undefined where the page of posts comes without a broadcast. The path chooses the feed
  // or one frequency.
  const offered = async (path = "feed?form=clip") =>
    (await owner.call(`GET /api/echo/${path}`)).body.broadcast?.broadcast;
  return { bookings, booked, browser, confirm, mark, offered, owner, signIn };
}

/**
 * Other fields of the answer, such as its headers, may be anything, but the body has to be this
 * error and nothing else.
 */
const refused = (status: number, error: string) => expect.objectContaining({ status, body: { error } });

test("what a business books runs once its owner and whoever runs the relay agree, and what isn't reached comes back", async () => {
  const { bookings, booked, browser, clock, confirm, mark, offered, person, signIn, staff } =
    await businessOf();
  expect((await browser.ask("GET ")).body).toEqual({ waiting: true });
  expect((await signIn()).status).toBe(200);
  expect((await browser.ask("GET ")).body).toMatchObject({ handle: "shop", credit: 0, verified: false });
  const booking = await booked();
  expect(booking).toMatchObject({ status: "draft", words: "Fresh bread", ceiling: 20 });
  expect(await confirm(booking)).toEqual(refused(403, "not_verified"));
  await staff("give-mark", "shop");
  // Two at once, of which one answer may be lost.
  const both = await Promise.all([confirm(booking), confirm(booking)]);
  // Confirming again succeeds and changes nothing, so a phone that missed the answer can simply
  // repeat it.
  expect(both.map(({ status }) => status)).toEqual([200, 200]);
  // The owner's word alone doesn't make it run. Approval then fails too, because the ceiling is 20
  // and the credit still 0.
  expect(await offered()).toBeUndefined();
  expect(await staff("approve", `${booking.id}`)).toContain("too little credit");
  await staff("grant", "shop", { credit: "30" });
  expect(await staff("approve", `${booking.id}`)).toBe("The booking is approved.");
  expect(await staff("approve", `${booking.id}`)).toContain("doesn't wait");
  // Approval has set aside the full ceiling, 30 - 20 = 10, and the second approval took nothing
  // more.
  expect((await browser.ask("GET ")).body.credit).toBe(10);
  const { ctx, id, kind, until } = booking;
  expect(await offered()).toEqual({ id, by: "The shop", until, kind, ctx } as Fields);
  // It was booked for a topic, and this frequency doesn't show it. One booked for a tag does
  // appear under its frequency, as a later test checks.
  expect(await offered("frequency/food")).toBeUndefined();

  const readers = await Promise.all(Array.from({ length: 12 }, () => person()));
  for (const [at, reader] of readers.entries()) {
    await mark(reader, booking, "seen", `${at}`);
    await mark(reader, booking, "seen", `${at}`);
    // One token is one device, whatever marks it brings.
    await mark(reader, booking, "seen", `another ${at}`);
    // Nine readers have come by now, too few for the owner to be told a number. With twelve the
    // reach is given.
    if (at === 8) expect((await bookings())[0]).not.toHaveProperty("reach");
  }
  expect(await bookings()).toMatchObject([{ status: "live", reach: 12 }]);
  await clock.jump(hours(24));
  expect(await offered()).toBeUndefined();
  // Twelve readers with three marks each count as 12, not 36. Of the 20 set aside 8 come back, and
  // 10 + 8 = 18.
  expect(await bookings()).toMatchObject([{ status: "ended", note: "window", reach: 12, refunded: 8 }]);
  expect((await browser.ask("GET ")).body.credit).toBe(18);
});

test("a browser is let in by the owner alone, for one of the portal's addresses, once and for a while", async () => {
  const { browser, clock, owner, person, relay, signIn } = await businessOf();
  const stranger = await person();
  // None of these three failures uses up the browser's code, which still works just below, for the
  // second origin.
  expect(await signIn({ by: stranger })).toEqual(refused(403, "forbidden"));
  expect(await signIn({ origin: "https://ads.example" })).toEqual(refused(403, "forbidden"));
  expect(await signIn({ code: "AAAA-AAAA-AAAA" })).toEqual(refused(404, "no_code"));
  expect((await signIn({ origin: business })).status).toBe(200);
  expect(await signIn()).toEqual(refused(404, "no_code"));
  const late = await adsBrowser(relay);
  // Ten minutes are enough for an unused code to lapse. The browser that showed it is told that it
  // is signed out, no longer that it waits.
  await clock.jump(minutes(10));
  expect(await signIn({ code: late.code })).toEqual(refused(404, "no_code"));
  expect(await late.ask("GET ")).toEqual(refused(401, "signed_out"));

  // The id names what to end, or is "all". It is part of the signed message, like the day.
  const end = (by: PublicUser, id: string) => {
    const sig = by.sign(echo.portalEndMessage(owner.id, owner.day, id));
    return by.call(`POST /api/echo/${owner.id}/portal/end`, { id, day: owner.day, sig });
  };
  expect(await end(stranger, "all")).toEqual(refused(403, "forbidden"));
  expect((await browser.ask("GET ")).status).toBe(200);
  expect((await end(owner, "all")).body).toEqual({ ended: 1 });
  // It doesn't wait either: its code was used.
  expect(await browser.ask("GET ")).toEqual(refused(401, "signed_out"));
  expect(await browser.ask("POST /bookings", {})).toEqual(refused(401, "signed_out"));

  // Eleven fresh codes, used one after another so that it is certain which is refused. Ten
  // sign-ins pass and the eleventh is over the limit.
  const codes = await Promise.all(Array.from({ length: 11 }, async () => (await adsBrowser(relay)).code));
  const answers = [];
  for (const code of codes) answers.push((await signIn({ code })).status);
  expect(answers).toEqual([...Array.from({ length: 10 }, () => 200), 429]);
});

test("no forged term, no stranger and no second end makes credit", async () => {
  const { bookings, booked, browser, confirm, mark, offered, owner, person, relay, signIn, staff } =
    await businessOf({ dampensToStop: 2 });
  await signIn();
  await staff("give-mark", "shop");
  await staff("grant", "shop", { credit: "50" });
  // Taking back 51 of 50 would leave less than nothing, so the command refuses and names what is
  // there.
  expect(await staff("grant", "shop", { credit: "-51" })).toContain("credit for 50");
  for (const wrong of [
    { ceiling: -5 },
    { ceiling: 9 },
    { ceiling: 20.5 },
    { until: 1 },
    { post: "x".repeat(22) },
    { ctx: "nothing" },
    { kind: "tag", ctx: "a|b" },
  ])
    expect((await browser.ask("POST /bookings", wrong)).status, JSON.stringify(wrong)).toBeGreaterThan(399);
  expect(await bookings()).toEqual([]);

  const booking = await booked({ kind: "tag", ctx: "#Bread" });
  const stranger = await person();
  // The owner's own key signs here, but for terms that differ from the booked ones, so the relay
  // doesn't accept it. Below, a stranger signs the true terms and fails as well.
  for (const forged of [{ ceiling: 10 }, { ctx: "cake" }, { until: 9_999_999_999 }, { post: "other" }])
    expect(await confirm({ ...booking, ...forged })).toEqual(refused(403, "forbidden"));
  expect(await confirm(booking, stranger)).toEqual(refused(403, "forbidden"));
  // None of the forged attempts counted as a confirmation, so there is nothing to approve, and a
  // mark finds no running booking.
  expect(await staff("approve", `${booking.id}`)).toContain("doesn't wait");
  expect(await mark(stranger, booking, "seen", "1")).toEqual(refused(404, "no_booking"));
  await confirm(booking);
  await staff("approve", `${booking.id}`);
  // The tag was booked as "#Bread" and is kept without the sign and in lower case. Only the first
  // page of a frequency carries it, not one asked for with a cursor.
  expect(await offered("frequency/bread")).toMatchObject({ kind: "tag", ctx: "bread" });
  expect(await offered("frequency/bread?cursor=9.9")).toBeUndefined();

  // One person can't stop it, also not by changing their mind.
  const dampen = (by: PublicUser, method: string, tok: string) =>
    by.in(owner.id, `${method} /broadcasts/${booking.id}/dampen`, { tok });
  for (const method of ["POST", "POST", "DELETE", "POST"]) await dampen(stranger, method, "1");
  await dampen(stranger, "POST", "2");
  expect(await bookings()).toMatchObject([{ status: "live" }]);
  // Two different people are needed here, and this is the second. Nobody has been counted as
  // reached, so all 20 come back.
  await dampen(await person(), "POST", "3");
  expect(await bookings()).toMatchObject([{ status: "stopped", note: "by_audience", refunded: 20 }]);
  // Neither staff nor the browser can end it a second time. The credit is 50 again, not 70, so the
  // refund was paid once.
  await staff("stop", `${booking.id}`);
  expect((await browser.ask(`POST /bookings/${booking.id}/end`)).status).toBe(404);
  expect((await browser.ask("GET ")).body.credit).toBe(50);

  const next = await booked();
  await confirm(next);
  await staff("approve", `${next.id}`);
  // A booking can't outlive its post: removing the post ends it and gives the whole ceiling back.
  await owner.moderate(owner.id, "remove", `${next.post}`);
  expect(await offered()).toBeUndefined();
  expect((await bookings())[0]).toMatchObject({ status: "ended", note: "gone", refunded: 20 });
  await staff("close", "ads");
  // Closing ads also takes broadcasts away, while the rest stays open. The browser, still signed
  // in, gets 503.
  expect(relay.zidure.announced).toMatchObject({ open: true, business: false, broadcasts: false });
  expect(await browser.ask("GET ")).toEqual(refused(503, "biz_closed"));
});

test("nobody stops what is advertised, or uses it up, by having many tokens and lines, while readers who share theirs can stop it", async () => {
  // The ceiling of 200 is above the 90 marks that follow, so what stops the count at 80 is the
  // bound for a network, not spent credit.
  const { booked, confirm, owner, person, relay, signIn, staff } = await businessOf({
    broadcastMarksPerNetwork: 80,
    dampensToStop: 4,
  });
  await signIn();
  await staff("give-mark", "shop");
  await staff("grant", "shop", { credit: "200" });
  const booking = await booked({ ceiling: 200 });
  const id = `${booking.id}`;
  await confirm(booking);
  await staff("approve", id);
  const eve = await person("192.0.2.1");
  const marks = async (kind: string, count: number, lineOf: (n: number) => string) => {
    for (let n = 0; n < count; n++) {
      const headers = { "x-velmura-attune": await eve.attune(owner.id), "x-forwarded-for": lineOf(n) };
      await eve.call(`POST /api/echo/${owner.id}/broadcasts/${id}/${kind}`, { tok: lineOf(n) + n }, headers);
    }
    // Read straight from the relay's own bookings, as marks by themselves don't say what they
    // counted for.
    return relay.zidure.broadcasts.bookings.find(id);
  };
  // Each n is another /64, but all lie in one /48. Ninety of them reach only 80, so they share one
  // bound, and ten dampens from there don't make the four that stop a booking.
  const hers = (n: number) => `2001:db8:0:${n}::1`;
  expect(await marks("seen", 90, hers)).toMatchObject({ status: "live", reach: 80 });
  expect(await marks("dampen", 10, hers)).toMatchObject({ status: "live" });
  // Six tokens spread over three IPv4 addresses, two on each. They add to whatever the ten before
  // them counted for, and together they reach four.
  expect(await marks("dampen", 6, (n) => `192.0.2.${n % 3}`)).toMatchObject({ status: "stopped" });
});

test("a booking that isn't over is listed, however many have ended since", async () => {
  const { bookings, booked, relay, signIn } = await businessOf();
  await signIn();
  const { id } = await booked();
  // Copies the draft as a booking that has ended. In SQL || joins strings, so each copy gets an id
  // of its own, the number followed by the old id.
  const copy = `INSERT INTO broadcasts (id, echo, post, kind, ctx, starts, ends, ceiling, status)
    SELECT ? || id, echo, post, kind, ctx, starts, ends, ceiling, 'ended' FROM broadcasts WHERE id = ?`;
  for (let n = 0; n < 100; n++) relay.zidure.store.run(copy, `${n}`, `${id}`);
  // The draft comes last, behind the ended ones, and a hundred of those don't push it off the
  // list.
  expect((await bookings()).at(-1)).toMatchObject({ id, status: "draft" });
});

test("the page keeps to itself", async () => {
  const { device } = await relayAlone();
  const { headers, status } = await device().call("GET /business.html");
  expect(status).toBe(200);
  // With this policy a browser runs only scripts from the page's own origin. Inline scripts in the
  // page would be blocked.
  expect(headers.get("content-security-policy")).toContain("default-src 'none'; script-src 'self'");
  expect(headers.get("content-type")).toBe("text/html; charset=utf-8");
});

test("a relay that is killed while bookings end loses no credit and makes none", {
  timeout: 90_000,
}, async () => {
  const folder = await emptyFolder();
  const place = await startRelayProgram(folder);
  // Reads the program from the shared object at the end of the test, so it kills the one started
  // last, not the first.
  onTestFinished(() => void place.relay.kill("SIGKILL"));
  const device = await new PlainDevice(place.url).signUp();
  // The commands are given the folder here instead of a relay object, as the relay runs in a
  // process of its own.
  const staff: Staff = (name, what, named) => runsRelay(folder, name, what, named);
  const shop = await shopAt(place, new PublicUser(device, Date.now), staff, Date.now());
  const { booked, browser, confirm, signIn } = shop;
  await signIn();
  await staff("give-mark", "shop");
  await staff("grant", "shop", { credit: "100" });
  for (let round = 0; round < 3; round++) {
    const bookings = [await booked(), await booked()];
    for (const booking of bookings) {
      await confirm(booking);
      await staff("approve", `${booking.id}`);
    }
    // Listens before the kill is set off, as an exit that came earlier would be missed and the
    // wait would never end.
    const exit = once(place.relay, "exit");
    // Both requests are on their way when the kill comes, between 0 and 8 milliseconds later. It
    // may fall before, between or after the two ends. A request that is cut off rejects, which is
    // expected here.
    const ends = bookings.map(({ id }) => browser.ask(`POST /bookings/${id}/end`).catch(() => {}));
    setTimeout(() => place.relay.kill("SIGKILL"), Math.random() * 8);
    await Promise.all([exit, ...ends]);
    // Changes the object in place, so whoever holds it finds the new program. The device has a URL
    // of its own, which has to be set as well.
    Object.assign(place, await startRelayProgram(folder));
    device.relay = place.url;
    // The browser is still in.
    const { body } = await browser.ask("GET ");
    const running = body.bookings.filter(({ status }: Fields) => status === "live");
    // Nobody has been reached, so an end gives back all 20. Two still running leave 60 + 40, one
    // 80 + 20, none 100 + 0. Any other sum means that a refund was lost or paid twice.
    expect(body.credit + 20 * running.length).toBe(100);
    // Ends what the kill left running, so that the next round starts from the full 100 again.
    for (const { id } of running) await browser.ask(`POST /bookings/${id}/end`);
  }
});
