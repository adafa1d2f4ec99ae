/*
 * Plays whole connections through a channel and compares the events it tells, the frames it sends
 * and the sockets it opens. Most tests use a scripted relay, where nothing is answered until the
 * test says so; two use a relay that runs, with a second device writing to the first. Time is a
 * test clock, so a wait passes only when a test skips it. Both helpers hand out events by emptying
 * one list, so each look shows only what is new, and a test has to look away events it doesn't
 * care about before the ones it compares.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import type { Fields } from "#platform/platform.ts";
import { minutes, seconds, TestClock } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { ScriptedRelay } from "#test/plain/scripted-relay.ts";
import { type ChannelOptions, RelayChannel } from "./relay-channel.ts";
import type { RelayEvent } from "./relay-event.ts";
import { noLimit } from "./relay-item.ts";
import { RelayProtocol } from "./relay-protocol.ts";
import { SealedLane } from "./sealed-lane.ts";

const netMeter = { out() {}, into() {}, reconnect() {} };

/** A channel and its lane, to which the relay says only what the test has it say. */
function scripted(options: Partial<ChannelOptions> = {}) {
  const clock = new TestClock();
  const queue = new ScriptedRelay();
  const strangers = new ScriptedRelay();
  const events: RelayEvent[] = [];
  const log: string[] = [];
  // Shared by lane and channel, so that one clock drives both. Only `http` differs, which keeps
  // the frames of the two apart: `strangers` gets the lane's, `queue` the channel's.
  const parts = {
    clock,
    netMeter,
    build,
    protocol: new RelayProtocol(),
    powSolver: { fetchAndSolve: async () => undefined },
    log: (category: string, event: string, fields?: Fields) =>
      void log.push(`${category} ${event} ${JSON.stringify(fields)}`),
  };
  const relayUrl = "https://relay.invalid/old";
  const lane = new SealedLane({ ...parts, http: strangers }, { relayUrl, onEvent() {} });
  const channel = new RelayChannel(
    { ...parts, http: queue },
    { relayUrl, token: "a/b", accountId: "me", lane, onEvent: (event) => events.push(event), ...options },
  );
  lane.connect();
  channel.connect();
  /** What was told since the last look. */
  const told = async () => {
    await clock.settle();
    return events.splice(0);
  };
  const join = async (settings: Fields = {}) => {
    await clock.settle();
    // The join has to be out before it can be answered, hence the settling above. Taking the
    // frames afterwards removes the join, so a test's first own frame is the one with reference
    // "2".
    queue.socket.letIn(settings);
    queue.socket.take();
    return told();
  };
  return { channel, clock, join, lane: strangers, log, queue, told };
}

/** A channel of a real device to a real relay, and somebody who writes to it. */
async function connected() {
  const [phone] = await phones(1);
  const { clock, platform, program, relay } = phone;
  const device = () => new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const me = await device();
  const writer = await device();
  const lane = await writer.lane();
  const events: RelayEvent[] = [];
  const channel = new RelayChannel(
    { clock, http: program.http, log: platform.log, netMeter, build, protocol: new RelayProtocol() },
    {
      relayUrl: relay.url,
      token: me.token,
      accountId: me.account.id,
      deviceId: me.id,
      deviceToken: () => me.deviceToken,
      onEvent: (event) => events.push(event),
    },
  );
  channel.connect();
  /** Waits for so many events. */
  const told = async (count: number) => {
    // Waits for a count, since the events come from a relay that isn't scripted. It doesn't end if
    // they never come, and `told(0)` returns at once with whatever is there.
    while (events.length < count) await clock.settle();
    return events.splice(0);
  };
  const write = (...texts: string[]) =>
    Promise.all(texts.map((ciphertext) => lane.push("sealed:send", { to: me.account.id, ciphertext })));
  // Takes the join out of the list, so that the tests start from an empty one.
  expect(await told(1)).toEqual([{ type: "joined" }]);
  return { channel, clock, relay, told, write };
}

test("an envelope comes again until it is acknowledged, and the relay says when to come back", async () => {
  const { channel, clock, relay, told, write } = await connected();
  await write("one", "two");
  const [one, two] = await told(2);
  expect([one, two]).toMatchObject([
    { type: "message", data: { ciphertext: "one", at: expect.stringMatching(/^20.*Z$/) } },
    { type: "message", data: { ciphertext: "two" } },
  ]);
  // Only the first is acknowledged. That is why the second, and it alone, follows the next join.
  if (one?.type === "message") channel.ack(String(one.data.id));
  await clock.settle();

  relay.test.drain(2500);
  // A wait that the relay asked for is kept to the millisecond: nothing at 2499, joined at 2500.
  const pause = { in: 1, attempt: 1, ms: 2500, drain: true };
  expect(await told(2)).toEqual([{ type: "closed" }, { type: "reconnecting", data: pause }]);
  await clock.skip(2499);
  expect(await told(0)).toEqual([]);
  await clock.skip(1);
  expect(await told(2)).toEqual([{ type: "joined" }, two]);
});

test("a relay that is away is asked less and less often, and least of all when nobody looks", async () => {
  const { channel, clock, relay, told } = await connected();
  relay.test.answer("/socket/websocket", 502);
  // Ends the good connection with no delay, which already counts as attempt 1. The first refused
  // try is therefore attempt 2.
  relay.test.drain(0);
  await told(2);
  await clock.skip(0);
  const steps: number[][] = [];
  while (steps.length < 8) {
    const [error, closed, reconnecting] = await told(3);
    expect(error).toEqual({ type: "error", error: "not upgraded to websocket, status code: 502" });
    expect(closed).toEqual({ type: "closed" });
    if (reconnecting?.type !== "reconnecting") throw new Error("it gave up");
    const { in: step, attempt, ms } = reconnecting.data;
    // The wait is spread between half the step and all of it: a step of 5 seconds gives 2500 to
    // 5000 ms.
    expect(ms).toBeGreaterThanOrEqual(step * 500);
    expect(ms).toBeLessThanOrEqual(step * 1000);
    steps.push([attempt, step]);
    // True from the sixth round on, so it first shows in the seventh, where the step goes from 12
    // to 300.
    channel.background = steps.length > 5;
    // Doesn't wait out the 300 seconds: the channel forgets its failures and tries at once. The
    // next pair thus starts at attempt 1, but with a step of 5 instead of 1, as it is still in the
    // background.
    if (steps.length === 7) channel.ensureConnected();
    else await clock.skip(ms);
  }
  expect(steps.join(" ")).toBe("2,2 3,3 4,5 5,8 6,12 6,12 6,300 1,5");
});

test("why the relay can't be reached is told without the account's token", async () => {
  const { channel, join, queue, told } = scripted();
  await join();
  queue.socket.end();
  await told();
  // The token "a/b" is quoted here as it stands in the address, encoded. The whole query has to go
  // from the message, not just a literal "a/b".
  queue.failure = new Error('"wss://relay.invalid/socket/websocket?token=a%2Fb&vsn=2.0.0" timed out');
  channel.ensureConnected();
  const [error] = await told();
  expect(error).toEqual({ type: "error", error: '"wss://relay.invalid/socket/websocket" timed out' });
});

test("a link that went dead is given up, and what it still says changes nothing", async () => {
  const { channel, clock, join, queue, told } = scripted();
  // A setting that differs from the default, so that it shows below if the late `letIn()` of the
  // dead link were heard: that would make `sealedOnly` false.
  await join({ sealed_only: true });
  channel.queryPresence("them");
  const dead = queue.socket;
  // The link falls silent at 59 seconds; at 67 nothing has been told yet, at 68 it is given up.
  await clock.skip(seconds(59));
  dead.dead = true;
  await clock.skip(seconds(8));
  expect(await told()).toEqual([]);
  await clock.skip(seconds(1));
  expect(await told()).toEqual([
    { type: "error", error: "heartbeat timeout — zombie socket, forcing reconnect" },
    { type: "closed" },
    { type: "reconnecting", data: expect.objectContaining({ in: 1, attempt: 1 }) },
  ]);

  // Reference "2" is the presence question from before. Neither its answer nor a second welcome
  // may count, now that the socket is given up.
  dead.answer("2", "ok");
  dead.letIn();
  await clock.skip(seconds(1));
  expect(queue.sockets).toHaveLength(2);
  // On the new socket only an answer to "1" lets the channel in, so this one leaves it waiting
  // until the join times out.
  queue.socket.answer("2", "ok");
  expect(await told()).toEqual([]);
  expect([channel.joined, channel.settings.sealedOnly]).toEqual([false, true]);
  await clock.skip(seconds(11));
  expect(await told()).toMatchObject([
    { type: "error", error: "connect timeout — forcing reconnect" },
    { type: "closed" },
    { type: "reconnecting", data: { attempt: 2 } },
  ]);
});

test("a long text may take minutes to come, and keeps nothing behind it back", async () => {
  const { channel, clock, join, queue, told } = scripted();
  await join();
  // The relay's answers are behind it.
  queue.socket.dead = true;
  // Not awaited yet, as it settles only with the relay's answer. There is no `seal` here, so the
  // envelope goes openly on the channel's own socket.
  const answer = channel.deliver({ to: "them", ciphertext: "one", type: "seal", wake: null });
  await clock.settle();
  const [[ref = ""] = []] = queue.socket.take();
  // 160 seconds without one whole frame, far longer than a silent link is given. Each part that
  // arrives must count as a sign of life.
  for (let part = 0; part < 40; part++) {
    await clock.skip(seconds(4));
    queue.socket.sayPart();
  }
  queue.socket.say("message:new", { id: "1", ciphertext: "long" });
  queue.socket.answer(ref, "ok");
  expect(await told()).toEqual([{ type: "message", data: { id: "1", ciphertext: "long" } }]);
  expect([await answer, queue.sockets.length]).toEqual(["taken", 1]);
});

test("whoever looks after the link every few seconds keeps it neither from dying nor from coming back", async () => {
  const { channel, clock, join, queue, told } = scripted();
  const probe = async (times: number) => {
    for (let count = 0; count < times; count++) {
      channel.probe();
      await clock.skip(seconds(4));
    }
  };
  await join();
  queue.socket.dead = true;
  // Two probes cover 8 seconds. If each one began the wait for an answer anew, the dead link would
  // never be noticed.
  await probe(2);
  expect(await told()).toMatchObject([{ type: "error" }, { type: "closed" }, { type: "reconnecting" }]);
  // While the new connection is being made, a probe must leave it alone; otherwise there would be
  // more than two sockets.
  await probe(2);
  expect(queue.sockets).toHaveLength(2);
  expect(await join()).toEqual([{ type: "joined" }]);
});

test("what is said without a connection waits in order, and the newest is kept", async () => {
  const { channel, clock, log, queue } = scripted({ deviceId: "d1", deviceToken: () => "secret" });
  // One more than the 200 that may wait, so "1" gives way and the first to leave is "2".
  for (let count = 1; count <= 201; count++) channel.ack(`${count}`);
  // Sends no frame of its own before the join; the join carries it as `pres`.
  channel.setPresPrivate(true);
  await clock.settle();
  expect(queue.socket.url).toBe("wss://relay.invalid/socket/websocket?token=a%2Fb&vsn=2.0.0");
  const caps = [
    "send_batch",
    "ephemeral",
    "wake_class",
    "routing",
    "lost",
    "board_gate",
    "presence_many",
    "chunked_media",
  ];
  expect(queue.socket.take()).toEqual([
    [
      "1",
      "phx_join",
      {
        build: 438,
        version: "1.0.0+438",
        platform: "android",
        rail: "web",
        inv: 1,
        device_id: "d1",
        device_token: "secret",
        pres: "private",
        proto: { v: 1, caps },
      },
    ],
  ]);
  // Being let in sends what waited: 200 frames with references "2" to "201". What is said after
  // that goes straight out as "202".
  queue.socket.letIn();
  channel.ack("later");
  const acknowledged = queue.socket.take().map(([ref, , { id }]) => [ref, id]);
  expect([acknowledged[0], ...acknowledged.slice(-2)]).toEqual([
    ["2", "2"],
    ["201", "201"],
    ["202", "later"],
  ]);
  expect(log).toEqual(['relay pending_drop {"cap":200,"kind":"message:ack"}']);
});

test("whoever hides while the relay is letting them in is hidden", async () => {
  const { channel, clock, queue } = scripted();
  await clock.settle();
  queue.socket.take();
  // The join has already left without `private`, and nothing can be pushed before the answer.
  // Being let in makes up for it; the second call finds the relay already told, so just one frame
  // leaves.
  channel.setPresPrivate(true);
  queue.socket.letIn();
  channel.setPresPrivate(true);
  expect(queue.socket.take()).toEqual([["2", "presence:mode", { private: true }]]);
});

test("a device that was turned away doesn't come back by itself", async () => {
  const { channel, clock, join, queue, told } = scripted();
  await join();
  const response = { reason: "awaiting_approval", request: { id: "r1" } };
  // No frame had reference "7": a refusal counts whichever reference it answers.
  queue.socket.answer("7", "error", response);
  expect(await told()).toEqual([{ type: "held", data: response }]);
  queue.socket.end();
  expect(await told()).toEqual([{ type: "closed" }]);
  channel.ensureConnected();
  // Long enough for any retry or heartbeat to show; a refusal stops both.
  await clock.skip(minutes(10));
  expect(queue.sockets).toHaveLength(1);
  expect(queue.socket.take()).toEqual([]);
});

test("many people's presence is asked for at once where the relay can tell it", async () => {
  const { channel, join, queue, told } = scripted();
  const ask = () => {
    // Gives the number of ids in each frame. A question about one person has no `account_ids` and
    // counts as 1.
    channel.queryPresenceMany(Array.from({ length: 130 }, (_, index) => `${index}`));
    return queue.socket.take().map(([, , { account_ids }]) => account_ids?.length ?? 1);
  };
  await join();
  expect(ask()).toEqual(Array(130).fill(1));
  // What the relay was last known to support stays when a join says nothing of it or gives no
  // list. Only the empty list takes it back, so the first three rounds ask in 64, 64 and 2, and
  // the last asks 130 times.
  const proto = [
    { caps: ["presence_many", "unheard_of"] },
    undefined,
    { caps: "presence_many" },
    { caps: [] },
  ];
  const asked: number[][] = [];
  for (const said of proto) {
    queue.socket.end();
    await told();
    channel.ensureConnected();
    await join(said && { proto: said });
    asked.push(ask());
  }
  expect(asked).toEqual([...Array(3).fill([64, 64, 2]), Array(130).fill(1)]);
});

test("what can be sealed goes over the lane, and the rest only where the relay allows it", async () => {
  const letter = (to: string, ciphertext = "?") => ({ to, ciphertext, type: "seal", wake: "msg" as const });
  /** What leaves on either way when the relay has these settings. */
  const send = async (settings: Fields) => {
    const held: number[] = [];
    const { channel, join, lane, queue } = scripted({
      // Covers each outcome of sealing: a failure and `undefined` both send the envelope openly,
      // where that is allowed.
      seal: async (to, text) => {
        if (to === "broken") throw new Error("no key");
        return to === "open" || to === "official" ? undefined : `ss1.${text}`;
      },
      officialAccountId: "official",
      onSealedOnlyHeld: (count) => held.push(count),
    });
    await join(settings);
    lane.socket.letIn();
    lane.socket.take();
    channel.sendBatch([letter("a", "1"), letter("broken"), letter("official"), letter("b", "2")], {
      until: noLimit,
    });
    channel.sendBatch([{ ...letter("c", "3"), wake: "none", dev: "d1", ephemeral: true }], {
      until: noLimit,
    });
    channel.sendBatch([letter("open")], { until: noLimit });
    channel.typing("a", false);
    // Sealing takes its turn in a queue, so the frames are complete only when it is idle. Typing
    // doesn't go through that queue, which is why it has reference "2" although it was called
    // last.
    await channel.sendChain;
    return { sealed: lane.socket.take(), open: queue.socket.take(), held };
  };

  const sealed = [
    ["2", "sealed:send_batch", { items: [letter("a", "ss1.1"), letter("b", "ss1.2")] }],
    ["3", "sealed:send", { ...letter("c", "ss1.3"), wake: "none", dev: "d1", ephemeral: true }],
  ];
  expect(await send({ caps: ["send_batch"] })).toEqual({
    sealed,
    open: [
      ["2", "typing", { to: "a", state: "stop" }],
      ["3", "message:send_batch", { items: [letter("broken"), letter("official")] }],
      ["4", "message:send", letter("open")],
    ],
    held: [],
  });
  // Typing isn't sent at all. "broken" and "open" stay here, one from each of two batches, hence
  // two counts of 1; the batch with "c" leaves nothing to hold and reports nothing. "official" is
  // alone then, so it goes as a single message.
  expect(await send({ sealed_only: true })).toEqual({
    sealed,
    open: [["2", "message:send", letter("official")]],
    held: [1, 1],
  });
});
