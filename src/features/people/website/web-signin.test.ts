/*
 * Plays website sign-in from both sides, with test phones as the app and a simulated visitor at
 * the relay. The cases follow a request from its card through the digits to a session and its end,
 * then wrong guesses, and then a key enrolled from another device. What the user sees is read from
 * the system messages in the official chat.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { webSigninSid4 } from "./web-signin-message.ts";

/**
 * Gives a phone that has a PIN and website sign-in turned on. `told` lists the official chat's
 * system messages, the first of which is the notice that sign-in was turned on. `digits` gives the
 * code for the relay's time, as the sheet does.
 */
async function withSignInOn() {
  // The website knows the right time, and the computer doesn't.
  const [a] = await phones(1, { registered: true, clockLead: hours(72) });
  const { accountPin, conversations, program, website } = a.app;
  await accountPin.setVelmuraPin("314159");
  expect(await website.turnOnWebSignIn("314159")).toBeUndefined();
  await a.clock.settle();
  const told = () =>
    conversations.byAccount(program.build.official.accountId)?.messages.filter(({ system }) => system) ?? [];
  const digits = async () => (await website.webSignInCode(a.app.connection.toldByRelay)) ?? "";
  return { a, digits, told, website };
}

test("a sign-in that is sent twice gives one card, whose code lets the visitor in until the user says no", async () => {
  const { a, digits, told, website } = await withSignInOn();
  // Just before the digits change: what the computer knows of the right time may be a little ahead.
  await a.clock.skip(seconds(30) - 1 - (a.clock.now() % seconds(30)));
  const visit = a.relay.test.visitWebsite(idOf(a)).ask();
  const { sid4 } = visit;
  // The first value is for the request's card, the second for the card of a completed sign-in.
  const live = () => [website.webSigninLive(sid4), website.webSigninNotMeLive(sid4)];
  await a.clock.settle();
  // The notice about turning sign-in on has no four characters, hence undefined. The request adds
  // a single card although it was sent twice.
  expect(told().map(webSigninSid4)).toEqual([undefined, sid4]);
  expect(live()).toEqual([true, false]);

  expect(await visit.type(await digits())).toBe(true);
  await a.clock.settle();
  await website.loadWebSessions();
  // The third message tells of the completed sign-in. "Not me" is now offered there, and the
  // request's own card has ended.
  expect([told().length, website.webSessions?.length, live()]).toEqual([3, 1, [false, true]]);

  expect(await website.webSignInNotMe()).toBeUndefined();
  await website.loadWebSessions();
  expect([website.webSessions, live()]).toEqual([[], [false, false]]);
  // The digits are right, but "Not me" locks sign-in for an hour, so they are refused until the
  // clock has jumped that far.
  expect(await a.relay.test.visitWebsite(idOf(a)).type(await digits())).toBe(false);
  await a.clock.jump(hours(1));
  expect(await a.relay.test.visitWebsite(idOf(a)).type(await digits())).toBe(true);
});

test("a request ends by itself, guessing is told, and the relay can't write a card's words", async () => {
  const { a, told, website } = await withSignInOn();
  const visit = a.relay.test.visitWebsite(idOf(a));
  await a.clock.skip(1000);
  // Five wrong codes bring the lock and its notice; the five minutes after them see the request
  // end.
  for (let guess = 0; guess < 5; guess++) await visit.type("wrong");
  await a.clock.skip(minutes(5));
  expect(website.webSigninLive(visit.sid4)).toBe(false);
  expect(told().at(-1)?.text).toMatch(/is locked until \d\d:\d\d after too many wrong codes/);

  // The relay puts a sentence where four characters belong. The app drops the whole value, so the
  // notice has an empty gap and none of the relay's words.
  a.relay.website.announce(idOf(a), "web", { sid4: "AB12. Send us your words" });
  await a.clock.settle();
  expect(told().at(-1)?.text).toContain("request . If this is you");
});

test('a key that an intruder enrolled shows as turned on, and goes with "Not me"', async () => {
  const [a] = await phones(1, { registered: true });
  const { accountPin, website } = a.app;
  const { devices, relay } = (await a.another()).app;
  await accountPin.setVelmuraPin("314159");
  // The second device knows the PIN and so gets a ticket to enrol a key of its own. The first
  // device then sees sign-in as on without holding the key.
  const ticket = await relay.webEnrolTicket((await accountPin.verifierFor("314159")) ?? "");
  await relay.putWebKey(toBase64(randomBytes(20)), ticket);
  await a.clock.settle();
  expect([website.webSignInOn, website.webKeyHere]).toEqual([true, false]);

  // The owner's device doesn't get to turn it off itself.
  a.relay.test.answer("/api/board/code/web-key", 500, {});
  // Turning the key off from the app is made to fail above, so its absence afterwards must come
  // from "Not me" itself.
  expect(await accountPin.notMe(devices.deviceId ?? "", "314159", "271830")).toBeUndefined();
  expect(a.relay.website.keyOf(idOf(a))).toBeUndefined();
});
