/*
 * Pins down when a refusal may be sent while a body still arrives, and whose word counts for the
 * address of a call.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import type { Socket } from "node:net";
import { expect, test } from "vitest";
import { relayAlone } from "#test/relay.ts";
import { addressOf } from "./http.ts";

test("a body that is too large is refused once all of it has come, since proxies cut off who is still sending", async () => {
  const { device, relay } = await relayAlone({ callBytes: 1000 });
  const asked = request(`${relay.url}/api/register`, { method: "POST" });
  const answers: IncomingMessage[] = [];
  const answered = once(asked, "response").then(([answer]) => answers.push(answer));
  await new Promise((sent) => asked.write(Buffer.alloc(2_000_000), sent));
  // A whole other call goes through meanwhile, so a refusal sent too early would have had time to
  // show up in the answers.
  expect((await device().call("GET /api/health")).status).toBe(200);
  expect(answers).toEqual([]);
  asked.end();
  await answered;
  expect(answers[0]?.statusCode).toBe(413);
});

test.each([
  ["127.0.0.1", "made up, 203.0.113.7", "203.0.113.7"],
  ["::ffff:172.17.0.2", "203.0.113.7", "203.0.113.7"],
  ["198.51.100.4", "203.0.113.7", "198.51.100.4"],
  ["127.0.0.1", undefined, "127.0.0.1"],
])("from %s, somebody who is said to ask from %s asks from %s", (remoteAddress, said, line) => {
  const headers = { ...(said && { "x-forwarded-for": said }) };
  expect(addressOf({ headers, socket: { remoteAddress } as Socket })).toBe(line);
});
