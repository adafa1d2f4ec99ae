/*
 * Checks where a call's STUN and TURN servers come from as credentials age and the relay stops
 * answering. The first tests run simulated phones against a test relay and move its clock across
 * the moments of renewal and expiry. The last two feed the parsing functions directly.
 */
import { expect, test } from "vitest";
import { inCall } from "#test/calls/calls.ts";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { stunFromTurnUris, turnServersFrom } from "./ice-servers.ts";

test("both sides of a call look for their way through the relay's STUN and TURN server", async () => {
  const { a, b } = await inCall();
  for (const { rtc } of [a, b])
    expect(rtc.connection.iceServers).toEqual([
      { urls: expect.stringMatching(/^stun:127\.0\.0\.1:\d+$/) },
      {
        urls: [expect.stringMatching(/^turn:/)],
        username: expect.any(String),
        credential: expect.any(String),
      },
    ]);
});

test("credentials are renewed before they expire, and a relay that fails leaves the best that is still valid", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  const list = () => app.calls.iceServers.callIceServers();
  const first = await list();
  // Credentials that last an hour are renewed 300 seconds early, so at 55 minutes: 54 still gives
  // the kept list, 56 asks again.
  await clock.jump(minutes(54));
  expect(await list()).toEqual(first);
  await clock.jump(minutes(2));
  const second = await list();
  expect(second[1]?.username).not.toBe(first[1]?.username);

  // From here no renewal succeeds. After 59 minutes the second credentials are stale but valid, so
  // they stay; after 61 only the STUN server derived from them is left.
  relay.test.answer("/api/turn", 429);
  await clock.jump(minutes(59));
  expect(await list()).toEqual(second);
  await clock.jump(minutes(2));
  expect(await list()).toEqual([second[0]]);
});

test.each([
  ["without an account", false],
  ["without a way to the relay", true],
])("%s, the public STUN servers are all that there is", async (_, registered) => {
  const [{ app, wire }] = await phones(1, { registered, build: { stunHosts: ["stun.invalid"] } });
  wire.cut();
  expect(await app.calls.iceServers.callIceServers()).toEqual([{ urls: "stun:stun.invalid:19302" }]);
});

test.each([
  [
    { uris: ["turn:a"], username: "u", credential: "c" },
    [{ urls: ["turn:a"], username: "u", credential: "c" }],
  ],
  [{ servers: [{ urls: "turn:a" }, { urls: [] }, 7, { urls: ["turn:b"] }] }, [{ urls: ["turn:b"] }]],
  [{ error: "turn_budget" }, []],
])("the servers in %j", (answer, servers) => {
  expect(turnServersFrom(answer)).toEqual(servers);
});

test("each TURN server gives one STUN server, unless it speaks TLS on port 443", () => {
  const uris = [
    "turn:a:99?transport=udp",
    " turn:a:99?transport=tcp",
    "turns:a:443",
    "turn:b",
    "turn:[2001:db8::7]:99",
    "TURN:c",
    "stun:d",
  ];
  // The two entries for port 99 collapse into one, a missing port becomes 3478, and neither the
  // upper-case scheme nor the `stun:` one matches.
  const found = ["stun:a:99", "stun:b:3478", "stun:[2001:db8::7]:99"];
  expect(stunFromTurnUris(uris)).toEqual(found.map((urls) => ({ urls })));
});
