/*
 * Checks how SealedLane joins, sends, rests and recovers when its connection breaks. Nearly all
 * tests use `scripted`, where the test plays the relay by hand: it takes the frames that the lane
 * wrote, answers them by their ref and moves a TestClock. Time stands still between those steps,
 * so their order decides what the lane sees. The last test instead runs a lane and a RelayChannel
 * against a test relay, through a Wire that can be cut.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { minutes, seconds, TestClock } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { ScriptedRelay } from "#test/plain/scripted-relay.ts";
import { Wire } from "#test/wire.ts";
import type { PowSolution } from "../pow-solver.ts";
import { RelayChannel } from "./relay-channel.ts";
import { noLimit } from "./relay-item.ts";
import { RelayProtocol } from "./relay-protocol.ts";
import { type LaneOptions, SealedLane } from "./sealed-lane.ts";
import { WireSeen } from "./wire-seen.ts";

const anyTime = { until: noLimit };

const netMeter = { out() {}, into() {}, reconnect() {} };
const letter = (ciphertext: string, to = "them") => ({ to, ciphertext, type: "seal", wake: null });
/**
 * The end isn't included: letters(0, 3) gives 0, 1 and 2. The running number is the ciphertext, so
 * a test can tell from it which letters arrived and in what order.
 */
const letters = (from: number, to: number, reader?: string) =>
  Array.from({ length: to - from }, (_, index) => letter(`${from + index}`, reader));

/** A lane to which the relay says only what the test has it say. `work` does what the relay asks of strangers. */
function scripted({
  work = [],
  ...options
}: Partial<LaneOptions> & { work?: Promise<PowSolution | undefined>[] } = {}) {
  const clock = new TestClock();
  const relay = new ScriptedRelay();
  const events: string[] = [];
  // Each request takes the next piece of work. Once the list is empty the answer is undefined,
  // which stands for work that couldn't be done.
  const powSolver = { fetchAndSolve: async () => work.shift() };
  const lane = new SealedLane(
    { clock, http: relay, log() {}, netMeter, powSolver, protocol: new RelayProtocol() },
    { relayUrl: "http://127.0.0.1:1", onEvent: (event) => events.push(event), ...options },
  );
  /** What was told since the last look. */
  const told = async () => {
    await clock.settle();
    return events.splice(0);
  };
  // Settling first gives the lane time to open its socket and ask to join. That request is then
  // taken away, so the next `take` shows just what followed the join.
  const join = async (response = {}) => {
    await clock.settle();
    relay.socket.take();
    relay.socket.letIn(response);
    return told();
  };
  lane.connect();
  return { clock, join, lane, relay, told };
}

test("what got no answer before the connection broke goes again, but not for ever", async () => {
  const { clock, join, lane, relay, told } = scripted();
  await join();
  lane.sendBatch(letters(0, 1250), anyTime);
  const sizes = relay.socket.take().map(([ref, , { items }]) => [ref, items.length]);
  expect(sizes).toEqual([
    ["2", 600],
    ["3", 600],
    ["4", 50],
  ]);
  relay.socket.end();
  expect(await told()).toEqual(["closed"]);
  await clock.skip(seconds(1));
  expect(await told()).toEqual(["resent:1250"]);
  // Of the 1250 letters without an answer the last 400 are kept for another try and the first 850
  // are given up, which is why the first to go again is number 850. They count as resent once they
  // have left, after the next join.
  expect([lane.failed, lane.resent]).toEqual([850, 0]);

  relay.socket.take();
  relay.socket.letIn();
  const again = relay.socket.take();
  expect(again).toHaveLength(400);
  expect(again[0]).toEqual(["5", "sealed:send", letter("850")]);
  expect([lane.failed, lane.resent, lane.quiet]).toEqual([850, 400, false]);
  relay.socket.answer("5", "ok");
  relay.socket.answer("6", "error", { reason: "no_recipient" });
  expect(await told()).toEqual(["joined", "send_error:no_recipient"]);

  await clock.skip(seconds(31));
  relay.socket.end();
  await clock.skip(seconds(1));
  relay.socket.letIn();
  expect(relay.socket.take().map(([, event]) => event)).toEqual(["phx_join"]);
  // One of the 400 was taken and one refused; the other 398 lost their second connection and don't
  // get a third try. That makes 850 + 1 + 398 = 1249 failed, and nothing but the join is sent.
  expect([lane.failed, lane.quiet]).toEqual([1249, true]);
});

test("a slow line has all the time that it needs for what was sent at once", async () => {
  const { clock, join, lane, relay } = scripted();
  await join();
  // Heartbeats are behind the letters as well.
  relay.socket.dead = true;
  const answers = letters(0, 20).map((one) => lane.deliver(one));
  // The last answer comes 100 seconds after the letters were sent. As long as answers keep coming
  // the lane has to stay on its one socket, however late each of them is.
  for (const [index, [ref]] of relay.socket.take().entries()) {
    await clock.skip(seconds(5));
    // One stays without an answer, which doesn't count as on its way once later ones have theirs.
    if (index !== 2) relay.socket.answer(ref, "ok");
  }
  const expected = answers.map((_, index) => (index === 2 ? "later" : "taken"));
  expect(await Promise.all(answers)).toEqual(expected);
  expect(relay.sockets).toHaveLength(1);
});

test("a long text may take a minute to leave, and a line that has died under it is given up all the same", async () => {
  const { clock, join, lane, relay } = scripted();
  await join();
  relay.socket.dead = true;
  const [long, lost] = [0, 1].map(() => lane.deliver(letter("x".repeat(900_000))));
  await clock.skip(seconds(80));
  // The first letter's answer comes after 80 seconds and still counts. The second never gets one,
  // so within the next two minutes the lane reports it as "later" and opens a new socket.
  const [[ref = ""] = []] = relay.socket.take();
  relay.socket.answer(ref, "ok");
  expect([await long, relay.sockets.length]).toEqual(["taken", 1]);
  await clock.skip(minutes(2));
  expect([await lost, relay.sockets.length > 1]).toEqual(["later", true]);
});

test("whoever sends in a hurry doesn't keep the lane from joining", async () => {
  // A promise runs its executor at once, so `solve` is already the real one when the lane asks for
  // the work. The test can thus hold the solution back for as long as it likes.
  let solve = (_: PowSolution) => {};
  const work = new Promise<PowSolution>((resolve) => {
    solve = resolve;
  });
  const { clock, lane, relay, told } = scripted({ work: [work] });
  lane.send(letter("1"), anyTime);
  await clock.settle();
  lane.sendBatch(letters(2, 4), anyTime);
  relay.socket.answer("1", "error", { reason: "pow_required" });
  // For 20 seconds a letter a second comes in while the work is still being done. None of them may
  // leave early or start another join.
  for (let count = 4; count < 24; count++) {
    lane.send(letter(`${count}`), anyTime);
    await clock.skip(seconds(1));
  }
  const solution = { challenge: "c", sig: "s", nonce: "1" };
  solve(solution);
  expect(await told()).toEqual(["pow"]);
  const proto = new RelayProtocol().joinPayload;
  expect(relay.socket.take()).toEqual([
    ["1", "phx_join", { proto }],
    ["1", "phx_join", { proto, pow: solution }],
  ]);
  relay.socket.letIn();
  const sent = relay.socket.take().map(([, event, { ciphertext }]) => [event, ciphertext]);
  // The letters that waited leave in the order they were given, one to a frame, also those handed
  // over as a batch: 1, then 2 and 3, then 4 to 23.
  expect(sent).toEqual(letters(1, 24).map(({ ciphertext }) => ["sealed:send", ciphertext]));
  expect(relay.sockets).toHaveLength(1);
});

test("a lane that isn't let in comes back later", async () => {
  const solution = { challenge: "c", sig: "s", nonce: "1" };
  const { clock, lane, relay, told } = scripted({
    work: [Promise.resolve(undefined), Promise.resolve(solution)],
  });
  const refuse = async (reason: string) => {
    await clock.settle();
    relay.socket.answer("1", "error", { reason });
    const events = await told();
    await clock.skip(seconds(5));
    return events;
  };
  // Work that can't be done closes the connection. Work that is done is sent on the same socket,
  // but if the relay then asks for more, the lane closes instead of solving again.
  expect(await refuse("pow_required")).toEqual(["pow", "error:pow unavailable", "closed"]);
  expect(await refuse("pow_required")).toEqual(["pow"]);
  expect(await refuse("pow_required")).toEqual(["error:join pow_required", "closed"]);
  expect(await refuse("too_many")).toEqual(["error:join too_many", "closed"]);
  // Three of the four refusals that follow one another end a connection, and each time five
  // seconds are enough for a new one: 1 + 3 = 4 sockets.
  expect(relay.sockets).toHaveLength(4);
  expect(await lane.settled(0)).toBe(false);
});

test("in the background the lane rests when it has nothing to do", async () => {
  let inCall = true;
  const { clock, join, lane, relay, told } = scripted({ mayIdle: () => !inCall });
  await join();
  lane.background = true;
  await clock.skip(seconds(20));
  lane.send(letter("1"), anyTime);
  relay.socket.answer("2", "ok");
  expect(await lane.settled(0)).toBe(true);
  // The waits add up to 60 seconds after the letter: nothing at 30, when the call still forbids
  // resting, nothing at 59, and "idle" at 60.
  for (const [wait, events] of [
    [30, []],
    [29, []],
    [1, ["idle"]],
  ] as const) {
    await clock.skip(seconds(wait));
    relay.socket.say("drain", {});
    expect(await told()).toEqual(events);
    inCall = false;
  }
  // A resting lane doesn't reconnect by itself, even in ten minutes. The next letter is what opens
  // the second socket.
  await clock.skip(minutes(10));
  expect(relay.sockets).toHaveLength(1);
  lane.send(letter("2"), anyTime);
  await join();
  // Heartbeats count too, and so does what another connection carried.
  expect(relay.socket.take()).toEqual([["5", "sealed:send", letter("2")]]);
});

test("a large group gets its letter in portions, and what waits leaves as what it was", async () => {
  const { join, lane, relay } = scripted();
  const group = (count: number) => ({ ...letter("?"), to: Array.from({ length: count }, () => "a") });
  lane.sendGroup(group(2), anyTime);
  expect(lane.supportsGroup).toBe(false);
  await join({ caps: ["send_group"], group_cap: 2000, cap: 2 });
  expect(lane.supportsGroup).toBe(true);
  // With a group cap of 2000 the 5000 recipients become 2000, 2000 and 1000. A group of nobody
  // sends no frame, and a cap of 2 splits the three letters into two and one.
  lane.sendGroup(group(5000), anyTime);
  lane.sendGroup(group(0), anyTime);
  lane.sendBatch(letters(0, 3), anyTime);
  expect(relay.socket.take().map(([, event, payload]) => [event, payload])).toEqual([
    ["sealed:send_group", group(2)],
    ["sealed:send_group", group(2000)],
    ["sealed:send_group", group(2000)],
    ["sealed:send_group", group(1000)],
    ["sealed:send_batch", { items: letters(0, 2) }],
    ["sealed:send_batch", { items: letters(2, 3) }],
  ]);
});

test("all letters arrive once, though the network is gone for a minute in their midst", async () => {
  const [phone] = await phones(1);
  const { clock, program, relay } = phone;
  const me = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  relay.test.limits.workBits = 8;
  const wire = new Wire(relay.url);
  const { http, netMeter, powSolver } = program;
  const parts = { clock, http, log() {}, netMeter, build, powSolver, protocol: new RelayProtocol() };
  // Lane and channel both go through the wire, so one cut takes away the sender's and the reader's
  // connection together.
  const lane = new SealedLane(parts, { relayUrl: await wire.url(), onEvent() {} });
  const seen = new WireSeen();
  const read: string[] = [];
  const channel = new RelayChannel(parts, {
    relayUrl: await wire.url(),
    token: me.token,
    accountId: me.account.id,
    deviceId: me.id,
    deviceToken: () => me.deviceToken,
    onEvent(event) {
      if (event.type !== "message") return;
      const { id, ciphertext } = event.data;
      // A letter that was sent twice is read once, but acknowledged each time; otherwise the relay
      // would hand it over again at the next join.
      if (!seen.wasOpened(String(ciphertext))) read.push(String(ciphertext));
      seen.opened(String(ciphertext));
      channel.ack(String(id));
    },
  });
  const until = async (isSo: () => boolean) => {
    while (!isSo()) await clock.settle();
  };
  lane.connect();
  channel.connect();
  await until(() => lane.joined && channel.joined);

  lane.sendBatch(letters(0, 100, me.account.id), anyTime);
  await until(() => lane.quiet);
  // These get through, but their sender doesn't learn of it.
  relay.test.withholdReply("sealed:send_batch");
  // The reader has these hundred, yet the lane must take them for lost and send them again after
  // the break. Without `seen` they would stand in `read` twice.
  lane.sendBatch(letters(100, 200, me.account.id), anyTime);
  await until(() => read.length === 200);
  wire.cut();
  await until(() => !lane.joined && !channel.joined);
  lane.sendBatch(letters(200, 300, me.account.id), anyTime);
  await clock.skip(seconds(10));
  lane.sendBatch(letters(300, 400, me.account.id), anyTime);
  await clock.skip(seconds(50));
  wire.mend();
  // The clock has to move here, because the new connections wait for their time; `until` merely
  // settles what is already due.
  while (read.length < 400 || !lane.quiet) await clock.skip(seconds(1));
  // Comparing the whole list checks the order as well: the letters written during the break must
  // come after those from before it.
  expect(read).toEqual(letters(0, 400).map(({ ciphertext }) => ciphertext));
});
