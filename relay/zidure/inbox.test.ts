/*
 * Plays the inbox calls through a relay of the test's own, with a clock that the test can move.
 * One test fills an inbox with notices of very long posts and empties it by fetching and
 * acknowledging in turns. The other follows sealed requests from the first refusal through
 * replacement and the limit to acknowledgement and expiry. Within a test the steps build on the
 * rows that earlier steps left, so their order matters.
 */
import { expect, test } from "vitest";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";
import { PublicUser } from "#test/zidure/public-user.ts";

test("whoever names somebody in many long posts doesn't make their inbox too large to be fetched", async () => {
  const { clock, device } = await relayAlone();
  const ana = new PublicUser(await device().signUp(), () => clock.now());
  const eve = new PublicUser(await device().signUp(), () => clock.now());
  for (const [user, handle] of [
    [ana, "ana"],
    [eve, "eve"],
  ] as const)
    await user.create(handle);
  // As long as a post can be: letters with as many accents as there is room for.
  const body = `@ana ${`a${"\u0301".repeat(9)}`.repeat(19_990)}`;
  // Each body has 5 + 19,990 × 10 = 199,905 characters, so twelve come to about 2.4 million, far
  // above the 1,000,000 after which the relay adds no more notices to an answer.
  for (let n = 0; n < 12; n++)
    expect((await eve.post(eve.id, { body, form: "chapter", at: ["ana"] })).status).toBe(201);

  const fetched: string[] = [];
  // Acknowledged notices are deleted, so the next fetch goes on with later ones. The limit of
  // twelve rounds ends the test even if answers stay empty.
  for (let times = 0; fetched.length < 12 && times < 12; times++) {
    const notices = await ana.notices();
    expect(JSON.stringify(notices).length).toBeLessThan(1_500_000);
    const ids = notices.map(({ id }) => `${id}`);
    fetched.push(...ids);
    const sig = ana.sign(echo.inboxAckMessage(ana.id, ana.day, ids));
    await ana.call(`POST /api/echo/${ana.id}/inbox/ack`, { ids, day: ana.day, sig });
  }
  // Counted as a set, since a notice that came twice would hide one that is missing.
  expect(new Set(fetched).size).toBe(12);
});

test("requests to talk wait sealed for whoever has the profile now, one for each token, and go", async () => {
  const { clock, device } = await relayAlone({ publicRequestsEach: 2 });
  const user = async () => new PublicUser(await device().signUp(), () => clock.now());
  const ana = await user();
  const bob = await user();
  const eve = await user();
  await ana.create("ana");
  const ask = (blob: string, { from = bob, of = ana.id, token = "" } = {}) =>
    from.in(of, "POST /inbox", { blob: b64u(utf8(blob)) }, token ? { "x-velmura-attune": token } : undefined);
  const refused = (status: number, error: string) =>
    expect.objectContaining({ status, body: expect.objectContaining({ error }) });
  const day = () => ({ day: ana.day });
  // Asks for Ana's inbox whoever signs, so that Eve can try it with a signature of her own.
  const inbox = async (by = ana) => {
    const sig = by.sign(echo.inboxMessage(ana.id, ana.day));
    return await ana.call(`GET /api/echo/${ana.id}/inbox?day=${ana.day}&sig=${sig}`);
  };
  const texts = async () =>
    (await inbox()).body.items.map(({ blob }: { blob: string }) => Buffer.from(blob, "base64url").toString());

  expect(await ask("Hi")).toEqual(refused(403, "dm_off"));
  const look = { title: "Ana", blurb: "", box: echo.pubB64(x25519Pair()), pav: "paw:0", dm: true };
  const opened = await ana.call(`POST /api/echo/${ana.id}/profile`, {
    ...look,
    ...day(),
    sig: ana.sign(echo.voiceProfileMessage(ana.id, look, ana.day)),
    box_sig: ana.sign(echo.voiceBoxMessage(ana.id, look.box)),
  });
  expect(opened.status).toBe(200);
  expect(await ask("Hi", { of: "nobody" })).toEqual(refused(404, "no_echo"));
  expect(await ask("Hi", { token: "no.token" })).toEqual(refused(401, "bad_token"));
  // Zero and 2049 bytes lie just outside what is taken; 2048, below, still fits.
  for (const blob of ["", "a".repeat(2049)]) expect(await ask(blob)).toEqual(refused(400, "bad_request"));

  expect((await ask("a".repeat(2048))).status).toBe(200);
  const [{ id: first }] = (await inbox()).body.items;
  // Bob's second request replaces his first, and Eve's fills the second place. A further token of
  // hers then finds two held and is refused.
  expect((await ask("Hello")).status).toBe(200);
  expect((await ask("Me too", { from: eve })).status).toBe(200);
  expect(await ask("And me", { token: await eve.attune(ana.id) })).toEqual(refused(429, "rate_limited"));
  expect(await texts()).toEqual(["Hello", "Me too"]);
  expect((await inbox()).body.items.map(({ id }: { id: string }) => id)).not.toContain(first);
  expect(await inbox(eve)).toEqual(refused(403, "forbidden"));

  const [{ id }] = (await inbox()).body.items;
  // "r" has no number and "x1" names no table, so only the first id can delete a row.
  const acknowledge = (by: PublicUser, profile: string) =>
    by.call(`POST /api/echo/${profile}/inbox/ack`, {
      ids: [id, "r", "x1"],
      ...day(),
      sig: by.sign(echo.inboxAckMessage(profile, ana.day, [id, "r", "x1"])),
    });
  await eve.create("eve");
  expect((await acknowledge(eve, eve.id)).body).toEqual({ deleted: 0 });
  expect((await acknowledge(ana, ana.id)).body).toEqual({ deleted: 1 });
  expect(await texts()).toEqual(["Me too"]);
  // Fetching doesn't look at a request's age, so an empty answer means that the sweep has deleted
  // it.
  await clock.jump(hours(90 * 24));
  expect(await texts()).toEqual([]);
});
