/*
 * Runs the relay client of a real app build against a staged HTTP server, and compares what it
 * sends and how it reads the replies. Each test calls `staged` for a server and a phone of its
 * own, queues replies in `answers`, makes calls through `relay`, and then looks at their outcome
 * or at the lines in `asked`. Replies are used up in the order in which they were queued, whatever
 * the request, so a test has to queue them in the order of its calls. Waiting runs on the phone's
 * clock, which the last two tests move by hand.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { servePublic } from "#test/servers/server.ts";
import type { RelayApi } from "./relay-api.ts";

/**
 * The tables hold calls as functions, so that nothing is sent until the loop reaches a row. By
 * then that row's reply is at the head of the queue.
 */
type Ask = (relay: RelayApi) => Promise<unknown>;

/**
 * The server is set up under this name, and `callMint` is given a full address with it. That is
 * how a call that takes its own address still ends up in `asked`, as "POST /mint".
 */
const host = "directory.velmura.invalid";
const time = "2026-01-02T03:04:05Z";
/**
 * The relay writes times as text and the client gives them in milliseconds. Rows that send `time`
 * therefore expect `at`, while a text such as "soon" comes out as undefined.
 */
const at = Date.parse(time);

/** A relay that answers what it is told to. What it was asked is in `asked`, with who did. */
async function staged() {
  // One line for each request, such as "account GET /api/turn". The body follows after a space,
  // and trimming takes that space away when there is none.
  const asked: string[] = [];
  // A queue: each request takes the first entry and removes it. One that is left over would go to
  // the next call and shift all the outcomes after it.
  const answers: {
    status: number;
    body?: unknown;
    headers?: Record<string, string>;
    /** Seconds before each of the pieces in which it comes. */
    pauses?: number[];
  }[] = [];
  const { url, dialler } = await servePublic(async (request, response) => {
    const { authorization, "x-velmura-device": device, "content-type": type } = request.headers;
    // The device is looked at first, since a request may show both headers. The other way round,
    // such a request would be noted as the account's.
    const who = device ? "device" : authorization ? "account" : "nobody";
    const body = Buffer.concat(await request.toArray()).toString();
    if (body) expect(type).toBe("application/json; charset=utf-8");
    // For a request without a device header, `device && "d"` is undefined, which is just what the
    // missing header gives. One line thus covers both kinds: the account's token must be "t", and
    // a device's, where there is one, "d".
    if (authorization) expect([authorization, device]).toEqual(["Bearer t", device && "d"]);
    asked.push(`${who} ${request.method} ${request.url} ${body}`.trim());
    // With nothing queued, the reply is 200 and an empty object. An entry without a body also
    // sends "{}", so a row that wants a reply with no content has to say "" itself.
    const { status, body: answer = {}, headers = {}, pauses = [] } = answers.shift() ?? { status: 200 };
    response.writeHead(status, headers);
    // `clock` is declared further down, which works because pauses come only from entries that a
    // test queues after `staged` has returned. Each piece is a single space: JSON allows blanks
    // before a value, so the reply can still be read once its body follows.
    for (const pause of pauses) {
      await clock.sleep(seconds(pause));
      response.write(" ");
    }
    // A text goes out as it stands, so that a row can send "<html>" or nothing at all. Put through
    // `JSON.stringify`, "<html>" would arrive in quotes, as valid JSON.
    response.end(typeof answer === "string" ? answer : JSON.stringify(answer));
  }, host);
  const [phone] = await phones(1, { build: { dialler } });
  const { app, clock } = phone;
  // These two values are the ones that the server compares with the headers. Change them in both
  // places.
  await app.secureStore.token.save("t");
  await app.secureStore.deviceToken.save("d");
  app.connection.relayUrl = url;
  return { asked, answers, clock, relay: app.relay };
}

test("each call asks for what it is about, and shows who asks only where that is needed", async () => {
  const { asked, relay } = await staged();
  // The expected line stands beside its call. Ids such as "../a" have to arrive as "..%2Fa": with
  // a bare slash they would lead to another path. In the same way "a&b" becomes "a%26b" in a
  // query, or "b" would be read as a parameter of its own.
  const calls: [asked: string, ask: Ask][] = [
    ["account GET /api/lost/check/..%2Fa", (relay) => relay.lostCheck("../a")],
    ['account POST /api/lost/erased {"device":"a"}', (relay) => relay.confirmLostErased("a")],
    ['device POST /api/lost/report {"device":"a"}', (relay) => relay.reportOtherDevicesLost("a")],
    ['account PUT /api/lost/verifier {"verifier":"v"}', (relay) => relay.putLostVerifier("v")],
    ["account DELETE /api/lost/report {}", (relay) => relay.cancelLostReport()],
    ["nobody GET /api/keys/..%2Fa/rotations", (relay) => relay.rotationChain("../a")],
    ["account GET /api/rotation", (relay) => relay.rotationStatus()],
    ['device POST /api/rotation {"rs":{}}', (relay) => relay.rotationRequest({ rs: {} })],
    ['device POST /api/rotation/veto {"pin":"p"}', (relay) => relay.rotationVeto({ pin: "p" })],
    ["device POST /api/devices/requests/..%2Fa/deny", (relay) => relay.answerDeviceRequest("../a", false)],
    [
      'nobody PUT /api/recovery/..%2Fk {"tag":"t","blob":"b"}',
      (relay) => relay.putRecoveryBlob("../k", "t", "b"),
    ],
    ["nobody GET /api/recovery/..%2Fk", (relay) => relay.getRecoveryBlob("../k")],
    ['nobody DELETE /api/recovery/..%2Fk {"tag":"t"}', (relay) => relay.deleteRecoveryBlob("../k", "t")],
    [
      "account DELETE /api/push_token/android?device_id=a%26b",
      (relay) => relay.deletePushToken("android", "a&b"),
    ],
    ["account DELETE /api/push_token/android", (relay) => relay.deletePushToken("android", "")],
    [
      'account POST /api/push_token {"platform":"android","token":"p"}',
      (relay) => relay.registerPushToken("android", "p"),
    ],
    ['account POST /api/peek/mint {"dev":"a"}', (relay) => relay.mintPeekToken("a")],
    ["account GET /api/turn", (relay) => relay.turnCredentials()],
    ["account GET /api/call/ticket", (relay) => relay.callTicket()],
    ["account GET /api/call/server?room=a%26b", (relay) => relay.callServerJoin("a&b")],
    [
      'nobody POST /mint {"ticket":"t","room":"r"}',
      (relay) => relay.callMint(`https://${host}/mint`, "t", "r"),
    ],
    ["nobody GET /api/corpus?have=3", (relay) => relay.corpus(3)],
    ["nobody GET /api/health", (relay) => relay.inVerifyHealth()],
    ['account POST /api/in/verify/start {"platform":"android"}', (relay) => relay.inVerifyStart()],
    ["account GET /api/in/verify/status?platform=android&device_id=a", (relay) => relay.inVerifyStatus("a")],
    ["account POST /api/in/verify/sim_changed", (relay) => relay.inVerifySimChanged()],
    ['account POST /api/org/..%2Fa/leave {"day":1}', (relay) => relay.orgLeave("../a", { day: 1 })],
    ["account GET /api/account/data_region", (relay) => relay.dataRegion()],
    ['account PUT /api/account/data_region {"region":"in"}', (relay) => relay.tagDataRegion("in")],
    ["nobody GET /api/acd/region", (relay) => relay.acdRegion()],
    ["nobody GET /api/acd/bootstrap", (relay) => relay.acdBootstrap()],
    ["nobody GET /api/frontends", (relay) => relay.frontends()],
    ["device GET /api/board/code/mine", (relay) => relay.myVelmuraCode()],
    ['device POST /api/code/enrol-ticket {"pin":"p"}', (relay) => relay.webEnrolTicket("p")],
    ['device PUT /api/board/code/web-key {"ticket":"t","key":"k"}', (relay) => relay.putWebKey("k", "t")],
    ["device DELETE /api/board/code/web-key", (relay) => relay.deleteWebKey()],
    ["device GET /api/board/web/sessions", (relay) => relay.webSessions()],
    ["device DELETE /api/board/web/sessions/..%2Fa", (relay) => relay.endWebSessions("../a")],
    ["device DELETE /api/board/web/sessions", (relay) => relay.endWebSessions()],
    ["device POST /api/board/web/not-me {}", (relay) => relay.webNotMe()],
  ];
  // The calls go one after another, so that `asked` keeps the order of the table. Many fail on the
  // empty object they get back, which doesn't matter here, as only the request counts.
  for (const [, ask] of calls) await ask(relay).catch(() => {});
  // Comparing the whole list also shows that each call sends exactly one request: a second one, or
  // one that is missing, would shift the rest.
  expect(asked).toEqual(calls.map(([expected]) => expected));
  // Escaping leaves ".." as it is, since it has no slash, and it would still climb up the path. So
  // it has to be refused outright.
  await expect(relay.fetchBundle("..")).rejects.toThrow("can't be part of a path");
});

test("what the relay answers is read with care", async () => {
  const { answers, relay } = await staged();
  const flag = { targets: ["a"] };
  const code = { code: "abc", n: 3, web: true };
  const ips = ["1.2.3.4"];
  // The id "a" comes twice and the later entry wins, with the blank before "new" kept. The answer
  // of "b" is only a blank, so it is dropped, and one entry is left of three.
  const entries = [
    { id: "a", answer: "old", base: "b" },
    { id: "b", answer: " ", base: "b" },
    { id: "a", answer: " new", base: "b" },
  ];
  // Host "a" has no address but an empty text and is left out altogether. Only "b" remains.
  const frontends = [
    { host: "a", ips: [""] },
    { host: "b", ips },
  ];
  // A million addresses in one reply. The client is to keep the first 16 hosts and the first 16
  // addresses of each, so 256 in all, which is what `few` holds.
  const many = Array.from({ length: 1000 }, (_, at) => ({ host: `${at}`, ips: Array(1000).fill("1.1.1.1") }));
  const few = many.slice(0, 16).map(({ host, ips }) => [host, ips.slice(0, 16)] as const);
  // The endpoint has to belong to the cell that is named with it: "cell12" with a host under
  // "cell1" gives "refused_host". Blanks around the right host and its capital letter are tidied
  // away.
  const cell = (cell_id: string, endpoint: string) => ({ cell_id, endpoint });
  const cases: [ask: Ask, status: number, body: unknown, outcome: unknown][] = [
    [(relay) => relay.lostCheck("a"), 200, { pending: {}, flag }, { pending: { eraseAt: undefined }, flag }],
    [(relay) => relay.lostCheck("a"), 200, "<html>", { message: "the answer isn't JSON" }],
    [
      (relay) => relay.reportOtherDevicesLost("a"),
      200,
      { devices: 2.9, erase_at: time },
      { devices: 2, lane: "fast", eraseAt: at },
    ],
    [
      (relay) => relay.cancelLostReport(),
      403,
      { error: "pin_locked", until: "soon" },
      { message: "pin_locked", until: undefined },
    ],
    [(relay) => relay.rotationChain("a"), 200, { rotations: [1, { msg: "m" }] }, [{ msg: "m" }]],
    [(relay) => relay.rotationStatus(), 401, "", { message: "unauthorized" }],
    [(relay) => relay.rotationRequest({}), 202, { id: "1" }, { id: "1" }],
    [
      (relay) => relay.rotationRequest({}),
      409,
      { error: "rotation_locked", until: time },
      { code: "rotation_locked", until: at },
    ],
    [(relay) => relay.revokeDevice("a"), 200, "<!DOCTYPE html>", { code: "answered" }],
    [(relay) => relay.revokeDevice("a"), 502, "", { code: "answered" }],
    [(relay) => relay.rotationVeto(), 500, "<html>", { code: "answered" }],
    [(relay) => relay.rotationVeto(), 200, { why: "pin" }, "pin"],
    [(relay) => relay.checkPin("p"), 403, { error: "device_too_new", settles_in: 60.5 }, { settlesIn: 60 }],
    [(relay) => relay.putPin("p", ""), 200, {}, { message: 'no valid "share"' }],
    [
      (relay) => relay.previousShare(),
      425,
      { available_at: 5 },
      { message: "not_yet", availableAt: undefined },
    ],
    [
      (relay) => relay.putRecoveryBlob("k", "t", "b"),
      403,
      { error: "other_tag" },
      { message: "recovery slot is owned by another passkey" },
    ],
    [(relay) => relay.deleteRecoveryBlob("k", "t"), 404, { error: "empty" }, undefined],
    [(relay) => relay.deleteRecoveryBlob("k", "t"), 404, "404 page not found", { message: "recovery 404" }],
    [
      (relay) => relay.deleteAccount(),
      503,
      { error: "busy" },
      { message: expect.stringContaining("Nothing was changed") },
    ],
    [(relay) => relay.deleteAccount(), 503, "upstream reset", { code: "answered" }],
    [(relay) => relay.putDeviceList({}), 200, { seq: "7" }, { message: "dl_200" }],
    [(relay) => relay.turnCredentials(), 429, "", { error: "turn_budget" }],
    [(relay) => relay.callTicket(), 200, { ticket: "t" }, { ticket: "t" }],
    [(relay) => relay.callTicket(), 404, "", undefined],
    [
      (relay) => relay.corpus(3),
      200,
      { version: 4, book: { entries } },
      { version: 4, entries: new Map([["a", { answer: " new", base: "b" }]]) },
    ],
    [(relay) => relay.corpus(4), 200, { unchanged: true }, undefined],
    [(relay) => relay.inVerifyHealth(), 503, { in_verify: { mode: "off" } }, { mode: "off" }],
    [(relay) => relay.inVerifyStart(), 429, { error: "too_many" }, { error: "too_many" }],
    [(relay) => relay.inVerifyStart(), 502, "<html>", { error: "http_502" }],
    [(relay) => relay.orgLeave("a", {}), 404, "", 404],
    [(relay) => relay.orgLeave("a", {}), 200, "<html>", 0],
    [(relay) => relay.tagDataRegion("in"), 409, { region: "eu" }, "eu"],
    [(relay) => relay.dataRegion(), 200, { region: "EU" }, undefined],
    [
      (relay) => relay.acdBootstrap(),
      200,
      cell("cell12", " Relay.cell12.velmura.invalid "),
      { cellId: "cell12", endpoint: "relay.cell12.velmura.invalid", why: "ok" },
    ],
    [
      (relay) => relay.acdBootstrap(),
      200,
      cell("cell12", "relay.cell1.velmura.invalid"),
      { why: "refused_host" },
    ],
    [
      (relay) => relay.acdBootstrap(),
      200,
      cell("cell01", "relay.cell01.velmura.invalid"),
      { why: "bad_answer" },
    ],
    [(relay) => relay.acdBootstrap(), 200, "<html>", { why: "bad_answer" }],
    [(relay) => relay.acdBootstrap(), 404, "", { why: "http_404" }],
    [(relay) => relay.frontends(), 200, { frontends }, new Map([["b", ips]])],
    [(relay) => relay.frontends(), 200, { frontends: many }, new Map(few)],
    [(relay) => relay.health(), 204, "", false],
    [(relay) => relay.deleteBeacon(), 200, "<html>", false],
    [(relay) => relay.putBeaconAt("t", "b", 0), 200, "<html>", "http_200"],
    [(relay) => relay.myVelmuraCode(), 200, { ...code, web: { enrolled: true } }, { code, again: true }],
    [(relay) => relay.webEnrolTicket("p"), 429, { error: "pin_locked", until: time }, { until: at }],
    [(relay) => relay.webEnrolTicket("p"), 429, "", { message: "web_rate" }],
    [(relay) => relay.webSessions(), 200, { sessions: ["x", { id: 1 }] }, [{ id: 1 }]],
  ];
  for (const [ask, status, body, expected] of cases) {
    // One reply for each row, so a row's call may send only one request.
    answers.push({ status, body });
    const outcome = await ask(relay).catch((error: unknown) => error);
    // An error is held only to the fields that its row names, while a plain value has to match as
    // a whole, except that `toEqual` passes over undefined fields. The source of `ask` serves as
    // the message, since it tells which row has failed.
    if (outcome instanceof Error) expect(outcome, String(ask)).toMatchObject(expected as object);
    else expect(outcome, String(ask)).toEqual(expected);
  }
});

test("an account without a code gets one, unless the relay has had enough", async () => {
  const { answers, asked, relay } = await staged();
  // The code is missing, so the client asks for a new one within the same call and uses up both
  // replies. The new code says nothing of `web`, which then counts as false.
  answers.push({ status: 404, body: { error: "none" } }, { status: 200, body: { code: "abc", n: 3 } });
  expect(await relay.myVelmuraCode()).toEqual({ code: { code: "abc", n: 3, web: false }, again: true });
  answers.push({ status: 404, body: { error: "none" } }, { status: 429 });
  expect(await relay.myVelmuraCode()).toEqual({ code: undefined, again: false });
  // A 404 without the relay's own error code doesn't prove that the account has no code. The
  // client mints none then, but says that asking again is worthwhile.
  answers.push({ status: 404, body: "<html>" });
  expect(await relay.myVelmuraCode()).toEqual({ code: undefined, again: true });
  // Three calls but two mints: the page of HTML led to none.
  expect(asked.filter((line) => line.includes("mint"))).toHaveLength(2);
});

test("a relay that is asked too often is given time, but not for ever", async () => {
  const { answers, asked, clock, relay } = await staged();
  const busy = (after: string) => ({ status: 429, headers: { "retry-after": after } });
  answers.push(busy("1"), busy(" 60 "), busy("soon"));
  // The error is caught at once, because the promise is awaited only after the clock has been
  // moved. A rejection in between would otherwise count as unhandled.
  const leaving = relay.putProvision("rid", "sealed").catch((error: unknown) => error);
  // Each wait is added to those before it, and `count` is the total so far. The second request
  // comes 2 seconds after the first, the third 25 seconds later although the relay had asked for
  // 60, and then the client gives up.
  for (const [wait, count] of [
    [1.9, 1],
    [0.1, 2],
    [24.9, 2],
    [0.1, 3],
  ] as const) {
    await clock.skip(seconds(wait));
    expect(asked).toHaveLength(count);
  }
  expect(await leaving).toMatchObject({ name: "Error", message: "provision 429" });
});

test("a long answer may take its time on a slow line, but neither stand still nor come for ever", async () => {
  const { answers, clock, relay } = await staged();
  // A gap of 9 seconds passes and one of 11 doesn't, even after an earlier piece, so the silence
  // is measured anew from each piece. Twelve gaps of 9 make 108 seconds and fail too, although no
  // single gap is too long: the whole has a limit as well, which 27 seconds don't reach.
  const cases: [pauses: number[], outcome: unknown][] = [
    [[9, 9, 9], []],
    [[11], "timeout"],
    [[1, 11], "timeout"],
    [Array(12).fill(9), "timeout"],
  ];
  for (const [pauses, outcome] of cases) {
    answers.push({ status: 200, body: { rotations: [] }, pauses });
    const chain = relay.rotationChain("a").catch(({ code }) => code);
    // Longer than the slowest reply, which takes 108 seconds, so the server is done with one case
    // before the next begins.
    await clock.skip(seconds(120));
    expect(await chain).toEqual(outcome);
  }
});
