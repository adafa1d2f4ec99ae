/*
 * Sends a body far over `callBytes` by hand through node:http, so that the time before its end can
 * be told apart from the time after it.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { expect, test } from "vitest";
import { relayAlone } from "#test/relay.ts";

test("a body that is too large is refused once all of it has come, since proxies cut off who is still sending", async () => {
  const { device, relay } = await relayAlone({ callBytes: 1000 });
  const asked = request(`${relay.url}/api/register`, { method: "POST" });
  const answers: IncomingMessage[] = [];
  // Listens before anything is written, so that an early answer would land in the list too.
  const answered = once(asked, "response").then(([answer]) => answers.push(answer));
  // No length is announced, so Node sends the body in chunks and the relay can learn its size only
  // by reading.
  await new Promise((sent) => asked.write(Buffer.alloc(2_000_000), sent));
  // This round trip gives a refusal that came too early the time to show up before the list is
  // checked, and shows that others are still served meanwhile.
  expect((await device().call("GET /api/health")).status).toBe(200);
  expect(answers).toEqual([]);
  asked.end();
  await answered;
  expect(answers[0]?.statusCode).toBe(413);
});
