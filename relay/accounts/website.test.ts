/*
 * Signs up an account and a stranger on one relay, places a website key by PIN and ticket, then
 * opens a session and ends it by removing the key. The steps build on one another: each call to
 * enrol counts towards the same limit, so adding or moving one changes where 429 comes.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { relayAlone } from "#test/relay.ts";

test("a key for the website takes the PIN and a fresh ticket, and sessions are the account's own", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const stranger = await device().signUp();
  const pin = toBase64(randomBytes(32));
  const key = toBase64(randomBytes(20));
  const enrol = (pin: string) => a.call("POST /api/code/enrol-ticket", { pin });
  const put = async (by: typeof a, ticket: string) =>
    (await by.call("PUT /api/board/code/web-key", { ticket, key })).status;
  const sessions = async (of: typeof a) => (await of.call("GET /api/board/web/sessions")).body.sessions;

  expect((await enrol(pin)).status).toBe(409);
  await a.call("PUT /api/pin", { pin });
  expect((await enrol("wrong")).body.error).toBe("pin_wrong");
  // The ticket is good only for the device that asked for it.
  expect(await put(stranger, (await enrol(pin)).body.ticket)).toBe(403);
  const { ticket } = (await enrol(pin)).body;
  expect([await put(a, ticket), await put(a, ticket)]).toEqual([200, 403]);
  await enrol(pin);
  // This is the sixth request in a minute that allows five. Those refused for a missing or wrong
  // PIN have counted too.
  expect((await enrol(pin)).status).toBe(429);
  await a.call("POST /api/board/code/mint");
  expect((await a.call("GET /api/board/code/mine")).body.web).toEqual({ enrolled: true });

  await relay.carryOut(() => relay.website.openSession(a.account.id));
  const [{ id }] = await sessions(a);
  await stranger.call(`DELETE /api/board/web/sessions/${id}`);
  expect([await sessions(stranger), (await sessions(a)).length]).toEqual([[], 1]);
  await a.call("DELETE /api/board/code/web-key");
  expect(await sessions(a)).toEqual([]);
});
