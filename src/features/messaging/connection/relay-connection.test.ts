/*
 * Runs the link to the relay through wrong clocks, refusals, outages and stale tokens, and checks
 * what one connection gives away. Addresses, refusal texts and the inbox are tried alone, the
 * inbox with a hand-made app; the rest starts whole phones. There, `relay.test` sets what the
 * relay will answer or what time it has, the link is dropped and made again where a new join is
 * needed, and `clock.skip` lets the pauses of the connection pass. So the spans skipped here hang
 * on the pauses in the code under test: a longer pause there needs a longer skip here.
 */
import { expect, test } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { build } from "#build";
import { hasMovedTo } from "#features/security/new-words/typed-words.ts";
import type { Net } from "#platform/platform.ts";
import { engineOf, inCall } from "#test/calls/calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";
import { servePublic } from "#test/servers/server.ts";
import { Inbox } from "../receiving/inbox.ts";
import { effectiveRelayUrl, handshakeRefused, relayToKeep } from "./relay-address.ts";

/**
 * In seconds, like the rest of the table in which it stands.
 */
const day = 86_400;

test("an account finds its relay again, also this computer's own on another port, whichever is named for new ones", async () => {
  const net = { ownRelay: async () => "http://127.0.0.1:8469" } as Net;
  const own = { ...build, relay: "http://127.0.0.1:8467" };
  const named = { ...build, relay: "https://new.example", isRelayHere: false };
  // What an account at `own` keeps is `usualRelay`, not port 8467. Started with `own`, that equals
  // `relayToKeep(build)` and gives 8467; started with `named`, it doesn't, so `ownRelay()` is
  // asked and gives 8469. The last row loses its slash and is otherwise kept under both builds.
  const cases: [kept: string | undefined, atOwn: string, atNamed: string][] = [
    [undefined, own.relay, named.relay],
    [relayToKeep(own), own.relay, "http://127.0.0.1:8469"],
    [relayToKeep(named), named.relay, named.relay],
    ["http://127.0.0.1:8480/", "http://127.0.0.1:8480", "http://127.0.0.1:8480"],
  ];
  for (const [kept, ...urls] of cases)
    for (const [at, started] of [own, named].entries())
      expect(await effectiveRelayUrl(kept, { build: started, platform: { net } })).toBe(urls[at]);
});

test("a relay that turns the connection away is told from one that is in trouble", () => {
  const refused = "not upgraded to websocket";
  // A refusal without a status counts as one of the connection itself. With a status, only 401 and
  // 403 do, so 500 is left to the usual retries.
  const cases = [
    refused,
    `${refused}, status code: 401`,
    `${refused}, status code: 500`,
    "timed out",
    undefined,
  ];
  expect(cases.map(handshakeRefused)).toEqual([true, true, false, false, false]);
});

test("a relay whose certificate isn't trusted is told from one that is off", async () => {
  const host = "relay.example.invalid";
  const { server, url, dialler } = await servePublic(() => {}, host);
  const port = dialler[host]?.port ?? 0;
  // Only address and port are taken over from the entry that came with the server.
  const untrusted = { [host]: { address: "127.0.0.1", port } };
  const [known] = await phones(1, { registered: true, build: { dialler: untrusted } });
  const newcomer = await known.beside({ build: { dialler: untrusted, relay: url } });
  void newcomer.app.onboarding.quickStart();
  const { connection } = known.app;
  await connection.setRelayUrl(url);
  // `setRelayUrl` changes the address but not a link that stands, and `connectChannel` returns at
  // once while there is one. Without this line the old relay would stay connected.
  connection.disconnect();
  await connection.connectChannel();
  const why = async () => {
    await known.clock.skip(minutes(2));
    return [known, newcomer].map(({ app }) => [
      app.connection.netVerdict,
      app.program.reachability.lastFailure,
    ]);
  };
  expect(await why()).toEqual(Array(2).fill(["unreachable", "certificate"]));
  // The verdict stays "unreachable" with the server gone, so only `lastFailure` can tell the two
  // cases apart.
  server.close();
  expect(await why()).toEqual(Array(2).fill(["unreachable", "other"]));
});

test("the relay's time is known from its answers, however slow they are", async () => {
  const [{ app, clock }] = await phones(1);
  const { connection } = app;
  // An answer names only the second in which it was written. This one has just begun.
  await clock.skip(seconds(1) - (clock.now() % seconds(1)));
  // Seconds that the answer took, by which the computer's clock is ahead when it is read, and what is made of it.
  for (const [took, ahead, lead] of [
    [0, -120, -120],
    [0, 0, 0],
    [3600, 3599, 0],
    [1, 120, 120],
    [60, 150, 120],
    [0, -day, -day],
    [0, -3 * day, 0],
    [0, 0, 0],
  ] as const) {
    const now = clock.now();
    const date = new Date(clock.now() - seconds(ahead)).toUTCString();
    connection.noteRelayTime(now - seconds(took), date);
    // Without a date, or with one that can't be parsed, `note` returns before it touches the lead.
    connection.noteRelayTime(now);
    connection.noteRelayTime(now, "soon");
    // The margin can't be smaller: in the fourth row the lead ends 1999 ms short of 120 seconds.
    expect(Math.abs(now - connection.sharedNow - seconds(lead))).toBeLessThan(seconds(2));
    // An offer never passes for older than it is by the clock here.
    expect(connection.relayNow).toBeLessThanOrEqual(now);
  }
});

test("a clock that jumps is followed, as far as one can tell, until the relay has said what time it is", async () => {
  const [phone] = await phones(1, { registered: true });
  const { app, clock } = phone;
  const error = () => Math.round((app.connection.sharedNow - clock.now()) / 1000);
  // Minutes by which the clock is ahead from then on, and what is made of it at first.
  for (const [ahead, first] of [
    [-60, 0],
    [0, 0],
    [-2, 0],
    [90, 92],
    [0, 0],
  ] as const) {
    phone.clockLead = minutes(ahead);
    expect(Math.abs(error() - first * 60)).toBeLessThanOrEqual(1);
    // The housekeeping asks a doubtful clock's time every 45 seconds, so a minute holds at least
    // one question.
    await clock.skip(minutes(1));
    expect(Math.abs(error())).toBeLessThanOrEqual(1);
  }
});

test("what a relay has told while its clock was wrong lasts no longer than that", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  for (const lead of [-hours(9), 0]) {
    relay.test.clockLead = lead;
    await clock.skip(minutes(2));
    // A relay nine hours behind makes this computer's lead plus nine hours. That is within the two
    // days that are believed, so shared time goes back as far.
    expect(Math.abs(app.connection.sharedNow - clock.now() - lead)).toBeLessThan(seconds(2));
  }
});

test("a relay whose clock was wrong for less than a minute puts right what it has told meanwhile", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  await clock.skip(seconds(10));
  relay.test.clockLead = -hours(5);
  await clock.skip(seconds(20));
  // Asked outright, because `checkClock` asks only while the clock here is in doubt, and this one
  // hasn't jumped.
  await app.relay.health();
  expect(app.connection.sharedNow - clock.now()).toBeLessThan(-hours(4));
  await clock.skip(seconds(20));
  relay.test.clockLead = 0;
  await clock.skip(minutes(1));
  expect(Math.abs(app.connection.sharedNow - clock.now())).toBeLessThan(seconds(2));
});

test("what arrives too early is held once each, however much it is, and passed on in its order", async () => {
  const [passed, logged]: [unknown[], string[]] = [[], []];
  const app = {
    log: (_: string, event: string) => logged.push(event),
    aside: (_: string, work: Promise<void>) => work,
    incoming: { handleIncoming: async ({ id }: { id?: string }) => passed.push(id) > 0 },
  };
  let open = false;
  // The inbox gets a function, not a value, so that setting `open` later counts.
  const inbox = new Inbox(app as unknown as AppState, () => open);
  const ids = Array.from({ length: 310 }, (_, index) => String(index + 1));
  for (const id of [...ids, ...ids]) inbox.take({ id });
  // It has no id and isn't among what is passed on later: what is only of the moment isn't held.
  inbox.take({ ciphertext: "typing" });
  inbox.drain();
  expect(passed).toEqual([]);
  open = true;
  inbox.take({ id: "last" });
  // Nothing is awaited before this, so what was held must be handed on within `take` itself, and
  // before "last".
  expect(passed).toEqual([...ids, "last"]);
  expect(logged.filter((event) => event === "inbox_overflow")).toHaveLength(1);
});

test("a device that is turned away says why, and comes back once that is settled", async () => {
  const [{ app, clock, relay, log }] = await phones(1, { registered: true });
  const refused = async (reason: string, more = {}) => {
    // The refusal must be set before the link is made again, or the join would go through.
    relay.test.refuseNextJoin(reason, more);
    app.connection.disconnect();
    await app.connection.connectChannel();
    await clock.settle();
  };
  await refused("region_unavailable");
  expect([app.connection.channelJoined, app.onboarding.regionUnavailable]).toEqual([false, true]);
  relay.test.answer("/api/lost/check", 200, { pending: {} });
  await refused("lost_pending");
  // The answer names no time, and two days from now are expected, 2880 minutes.
  expect(app.connection.eraseAt).toBe(clock.now() + minutes(2 * 24 * 60));
  await refused("awaiting_approval", { request: { id: "r1" } });
  await refused("device_auth_required");
  expect(app.relayChannel).toBeUndefined();
  // As long as `proveDevice` waits after registering anew. The join that follows clears what the
  // earlier refusals left, in `noteJoined`.
  await clock.skip(3000);
  expect([app.connection.channelJoined, app.connection.eraseAt, app.onboarding.regionUnavailable]).toEqual([
    true,
    undefined,
    false,
  ]);
  await refused("app_expired", { until: "2030-01-01" });
  expect([app.connection.upgradeRequired, app.connection.upgradeUntil]).toEqual([true, "2030-01-01"]);
  // The pause after `noteUpgradeRequired`; the join after it takes the notice back.
  await clock.skip(minutes(30));
  expect([app.connection.upgradeRequired, app.connection.upgradeUntil]).toEqual([false, undefined]);
  expect(log.join("\n")).toContain("join_unproven");
});

test.each(["device_auth_required", "awaiting_approval"])(
  "a device that was registered anew and is still turned away tries again later: %s",
  async (reason) => {
    const [{ app, clock, relay }] = await phones(1, { registered: true });
    // Two refusals, since the first is mended at once. `proveDevice` mends only once a minute, so
    // after the second it falls back to `connectLater` and its 30 seconds.
    for (let time = 0; time < 2; time++) relay.test.refuseNextJoin(reason);
    app.connection.disconnect();
    await app.connection.connectChannel();
    await clock.settle();
    expect(app.connection.channelJoined).toBe(false);
    await clock.skip(minutes(1));
    expect(app.connection.channelJoined).toBe(true);
  },
);

test("a relay in trouble, or behind something that refuses, is come back to, with or without a token", async () => {
  const [phone] = await phones(1, { registered: true });
  const { app, clock, relay } = phone;
  const known = await app.secureStore.token.read();
  for (const [token, status] of [
    [known, 503],
    [known, 403],
    ["", 503],
  ] as const) {
    await phone.app.secureStore.token.save(token ?? "");
    // Each path fails once, so the next try, 30 seconds later, can succeed within the minute.
    for (const path of ["/api/me", "/api/login"]) relay.test.answer(path, status, {}, { times: 1 });
    await phone.restart();
    // `phone.app` is read anew from here, as `app` belongs to the run before the restart.
    await clock.skip(minutes(1));
    expect(phone.app.connection).toMatchObject({ channelJoined: true, relayStatus: "registered" });
  }
});

test("a token that opens nothing any more is replaced by a fresh one", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  await app.secureStore.token.save("expired");
  relay.test.close(app.relayAccountId ?? "");
  app.connection.disconnect();
  await app.connection.connectChannel();
  await clock.settle();
  expect(app.connection.channelJoined).toBe(true);
  // Shows that the fresh token opens the same account, not just some account.
  expect(await app.relay.me()).toBe(app.relayAccountId);
});

test("the anonymous lane rests while nobody looks, but not during a call", async () => {
  const { a } = await inCall();
  a.app.lifecycle.onAppPaused();
  const carries: (boolean | undefined)[] = [];
  // Each `end` runs after its reading. The first reading falls within the call, where `mayIdle` is
  // false; the second comes two minutes after hanging up.
  for (const end of [() => engineOf(a).hangUp(), () => {}]) {
    await a.clock.skip(minutes(2));
    carries.push(a.app.relayChannel?.carries);
    await end();
  }
  expect(carries).toEqual([true, false]);
});

test("no connection tells the relay both who somebody is and whose keys and photos they fetch", async () => {
  const { a, b } = await friends();
  for (const { wire } of [a, b]) wire.heard = new Map();
  await a.clock.skip(minutes(1));
  for (const [from, to] of [
    [a, b],
    [b, a],
  ] as const) {
    await sendPicture(from, to);
    await from.app.peerDevices.bundles.get(to.app.relayAccountId ?? "");
  }
  await a.clock.skip(minutes(1));
  for (const { app, wire } of [a, b]) {
    const token = (await app.secureStore.token.read()) ?? expect.fail("there is no account");
    const lines = [...(wire.heard?.values() ?? [])].map((line) => ({
      isOwn: line.includes(token),
      asked: new Set(line.match(/GET \/api\/(keys|b)\//g)),
    }));
    // Without a line that bears the token, the next check would pass on nothing.
    expect(lines.filter(({ isOwn }) => isOwn).length).toBeGreaterThan(0);
    expect(lines.filter(({ isOwn, asked }) => isOwn && asked.size > 0)).toEqual([]);
    expect(lines.some(({ asked }) => asked.size === 2)).toBe(true);
  }
});

test("a connection on which a device asks about others bears nothing that only its user's devices say", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const heard = new Map<object, string>();
  // Set only now, so that what the tablet said while it was being added isn't counted.
  tablet.wire.heard = heard;
  await sendPicture(a, b);
  await a.clock.skip(minutes(1));
  await tablet.app.peerDevices.bundles.get(idOf(b));
  await hasMovedTo(tablet.app, a.app.onboarding.recoveryPhrase.join(" "));
  const lines = [`GET /api/keys/${idOf(b)}`, `GET /api/keys/${idOf(a)}`, "/got HTTP"].map((asked) =>
    [...heard].flatMap(([line, text]) => (text.includes(asked) ? line : [])),
  );
  const [others = [], ...own] = lines;
  // Each kind must have been heard at least once, or two empty lists would pass for separate
  // connections.
  expect(lines.map(({ length }) => length > 0)).toEqual([true, true, true]);
  // Connections are compared as objects, the keys of `heard`, not by what was said on them.
  expect(own.flat().filter((line) => others.includes(line))).toHaveLength(0);
});
