/*
 * Plays whole group calls between simulated phones that share a relay and a clock moved by hand,
 * and checks who hears whom after members leave, block each other or lose their network. A typical
 * test starts with three phones in a call, disturbs the wire to the relay or the paths between
 * phones, skips some time and compares what `heardBy` gives. The lengths of the skips matter,
 * since connections are given up and replaced by time.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { groupEngineOf, heardBy, trioInCall, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { groupChat, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

test("everybody in a group's call hears everybody, and the last one is told that the others have left", async () => {
  const { a, b, c, gid } = await trioInCall();
  // Each string is for one phone, in the order given, and lists the positions of those it hears:
  // "02" means that b hears a and c. A dash stands for nobody.
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  const keys = [a, b, c].map(({ rtc }) => rtc.connections.map(({ frameKey }) => frameKey !== undefined));
  expect(keys).toEqual([
    [true, true],
    [true, true],
    [true, true],
  ]);

  await groupEngineOf(a).leave();
  await untilHeard(b);
  expect(heardBy(a, b, c)).toEqual(["-", "2", "1"]);
  expect(groupEngineOf(a).infoFor(gid)?.participants.size).toBe(2);
  await groupEngineOf(b).leave();
  await untilHeard(b);
  expect(heardBy(a, b, c)).toEqual(["-", "-", "-"]);
  // Only c was left alone; a and b went by themselves. Reading takes the notice away, and it is
  // given only within ten seconds of being noted, so no long skip may come before this.
  expect([a, b, c].map((phone) => groupEngineOf(phone).takeEndNotice())).toEqual([
    undefined,
    undefined,
    "Everyone left the call",
  ]);
  expect([a, b, c].flatMap(({ rtc }) => rtc.open)).toEqual([]);
  const logged = [a, b, c].map(({ app }) => app.calls.log.entries.map(({ connected }) => connected));
  expect(logged).toEqual([[true], [true], [true]]);
});

test("who blocks another member during a call and they lose each other, also when one comes back, until the block is taken back", async () => {
  const { a, b, c, gid } = await trioInCall();
  await c.app.blocks.setBlocked(idOf(b), true);
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "0", "0"]);
  await groupEngineOf(b).leave();
  await untilHeard(a);
  await groupEngineOf(b).join(gid);
  await untilHeard(a);
  // Time for a connection that shouldn't come: checked at once, the pair's silence would prove
  // little.
  await a.clock.skip(minutes(1));
  expect(heardBy(a, b, c)).toEqual(["12", "0", "0"]);

  await c.app.blocks.setBlocked(idOf(b), false);
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("two hear each other once a block from before the call is taken back", async () => {
  const { a, b, c, gid } = await trio();
  await c.app.blocks.setBlocked(idOf(b), true);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  for (const phone of [b, c]) {
    await groupEngineOf(phone).join(gid);
    await untilHeard(a);
  }
  await a.clock.skip(minutes(1));
  expect(heardBy(a, b, c)).toEqual(["12", "0", "0"]);
  await c.app.blocks.setBlocked(idOf(b), false);
  // What the one sealed for the other meanwhile was never opened, so the two may have to agree on new keys.
  await a.clock.skip(seconds(30));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("who lost the relay while somebody joined, and the newcomer, hear each other once it is back", async () => {
  const { a, b, c, gid } = await trioInCall();
  await groupEngineOf(c).leave();
  await untilHeard(a);
  b.wire.cut();
  await groupEngineOf(c).join(gid);
  await a.clock.skip(seconds(35));
  // Only the wire to the relay is cut, so a and b still hear each other, but b and c can't agree
  // on a connection.
  expect(heardBy(a, b, c)).toEqual(["12", "0", "0"]);
  b.wire.mend();
  await a.clock.skip(seconds(30));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);

  // What they say of their network later is about the connection that there is.
  const { connection } = c.rtc;
  // The time is in seconds, so b's connections report a round trip of 900 ms, which c then shows
  // as somebody else's poor network.
  for (const { reports } of b.rtc.connections)
    reports.push({ type: "candidate-pair", nominated: true, currentRoundTripTime: 0.9 });
  await a.clock.skip(seconds(30));
  expect(groupEngineOf(c).shown?.banner).toMatchObject({ mine: false, net: "poor" });
  expect([c.rtc.connection === connection, connection.state]).toEqual([true, "connected"]);
});

test("an answer that comes late, as over a narrow line, still counts, and then has time to lead to a path", async () => {
  const { a, b, c, answer } = await joinsSlowly();
  for (const { rtc } of [a, b]) rtc.hasPath = false;
  await a.clock.skip(seconds(22));
  answer();
  await a.clock.skip(seconds(5));
  for (const { rtc } of [a, b]) rtc.connection.become("connected");
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  // Closed connections count as well: a and b had two each and got one more for c's return, while
  // c had two and got two more. Higher numbers would mean that one was replaced during the wait.
  expect([a, b, c].map(({ rtc }) => rtc.connections.length)).toEqual([3, 3, 4]);
});

test("whose path breaks for a second isn't taken for gone, also when it took long to find", async () => {
  const { a, b, c, answer } = await joinsSlowly();
  // Only the connections of the second join: the first two of c belong to the stay that has ended.
  const ends = [a.rtc.connection, b.rtc.connection, ...c.rtc.connections.slice(-2)];
  for (const { rtc } of [a, b, c]) rtc.hasPath = false;
  await a.clock.skip(seconds(22));
  answer();
  await a.clock.skip(seconds(10));
  for (const end of ends) end.become("connected");
  // Counted from the first skip, the break lasts from second 59 to 61 (22 + 10 + 27, then 2), only
  // 27 seconds after the path was found.
  await a.clock.skip(seconds(27));
  for (const end of ends) end.become("disconnected");
  await a.clock.skip(seconds(2));
  for (const end of ends) end.become("connected");
  await a.clock.skip(seconds(5));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test.each(["opened", "answered"])(
  "whoever has %s the connections, and has no network until all are given up, is heard by everybody again",
  async (what) => {
    const { a, b, c } = await trioInCall();
    const away = what === "opened" ? a : b;
    const comeBack = losesNetwork(away, a, b, c);
    await a.clock.skip(seconds(95));
    comeBack();
    await a.clock.skip(seconds(30));
    expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  },
);

test("whoever comes back is heard again, also when it takes the other a while to learn which servers lead there", async () => {
  const { a, b, gid } = await trio();
  const { test: relay } = a.relay;
  // The lower id decides who comes back, not the order that `trio` gives; as both must hear each
  // other, the last check reads the same either way.
  const [back, other] = idOf(a) < idOf(b) ? [a, b] : [b, a];
  // Has to come before the 429 is set: `back` asks for the servers while the relay still gives
  // them, and `other` starts the call when it refuses.
  await back.app.calls.iceServers.callIceServers();
  relay.answer("/api/turn", 429);
  await groupEngineOf(other).start(gid);
  await a.clock.settle();
  await groupEngineOf(back).join(gid);
  await untilHeard(a);
  const comeBack = losesNetwork(back, a, b);
  await a.clock.skip(seconds(95));
  const release = relay.holdRequests("/api/turn");
  // Without this, an earlier request would end the wait below at once, before anybody has asked
  // since the return.
  relay.asked.clear();
  comeBack();
  while (!relay.asked.has("/api/turn")) await a.clock.skip(seconds(1));
  await a.clock.skip(seconds(2));
  release();
  await a.clock.skip(seconds(30));
  expect(heardBy(a, b)).toEqual(["1", "0"]);
});

test("those who find no way to each other any more are out of the call in a few minutes, though the relay still carries their words", async () => {
  const { a, b, c } = await trioInCall();
  for (const { rtc } of [a, b, c]) rtc.hasPath = false;
  for (const { rtc } of [a, b, c]) for (const end of rtc.connections) end.become("failed");
  await a.clock.skip(minutes(6));
  expect(heardBy(a, b, c)).toEqual(["-", "-", "-"]);
  expect([a, b, c].flatMap(({ rtc }) => rtc.open)).toEqual([]);
});

test("an answer that comes just after its connection was given up leads to another one", async () => {
  const { a, b, c } = await trioInCall();
  const comeBack = losesNetwork(b, a, b, c);
  await a.clock.skip(seconds(65));
  // Holds what c sends during the 25 seconds after b's return, so that c's answer comes too late
  // for its connection.
  const answer = c.wire.stall("up");
  comeBack();
  await a.clock.skip(seconds(25));
  answer();
  await a.clock.skip(seconds(10));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("each new connection gets longer to find a path than the last, however quick its answer", async () => {
  const { a, b, c } = await trioInCall();
  for (const { rtc } of [a, b]) rtc.hasPath = false;
  a.rtc.connections.find(({ state }) => state === "connected")?.fail();
  await a.clock.skip(seconds(40));
  // Taken before the next skip: had either side given its connection up in those 15 seconds, these
  // would be the old ones, and connecting them would bring nobody back.
  const ends = [a.rtc.connection, b.rtc.connection];
  await a.clock.skip(seconds(15));
  for (const end of ends) end.become("connected");
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("an answer that comes once there is another offer isn't taken for the answer to that", async () => {
  const { a, b, c, answer } = await joinsSlowly();
  // Six seconds more than in the tests above, where an answer after 22 still found its own offer
  // waiting.
  await a.clock.skip(seconds(28));
  answer();
  await a.clock.skip(seconds(2));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("on a poor line, the others are told of it without the device list, which they have read with the call's first words", async () => {
  const { a } = await trioInCall();
  for (const { reports } of a.rtc.connections)
    reports.push({ type: "candidate-pair", nominated: true, currentRoundTripTime: 0.9 });
  await a.clock.skip(seconds(5));
  const { received } = a.relay.test;
  // Empties the relay's own array, which goes on filling, so that the call's first words, device
  // list included, are left out of the measure.
  received.length = 0;
  await a.clock.skip(seconds(20));
  // `Math.max` of nothing is minus infinity, which would pass the next check, so there must be
  // messages to measure.
  expect(received.length).toBeGreaterThan(3);
  expect(Math.max(...received.map(({ ciphertext }) => ciphertext.length))).toBeLessThan(7000);
});

test("whoever was taken out of a group can't call it, and the microphone stays closed", async () => {
  const { a, b, gid } = await trio();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
  await a.clock.settle();
  expect([await groupEngineOf(b).start(gid), b.rtc.tracks]).toEqual([false, []]);
});

test("a call whose screen was closed, by whatever it was, goes on in the bar above the pages", async () => {
  const { a } = await trioInCall();
  const { groupSurface } = a.app.calls;
  await a.app.settings.set("switcherPrivacy", true);
  // Behind another window, only the call's own screen isn't covered.
  const isCovered = () => layersOf(a.app).includes("switcherCover");
  groupSurface.groupCallScreenMounted(true);
  expect([groupSurface.isDocked, isCovered()]).toEqual([false, false]);
  groupSurface.groupCallScreenMounted(false);
  expect([groupSurface.isDocked, isCovered()]).toEqual([true, true]);
});

/** Until the function that it gives is called. Those who are in the call with them only notice that their paths have broken. */
function losesNetwork({ rtc, wire }: Phone, ...all: Phone[]): () => void {
  rtc.hasPath = false;
  wire.cut();
  // The phone that is away has to be in the list too, or its own ends wouldn't be marked. With
  // three phones, the connection between the two who stay online breaks as well and has to
  // recover.
  for (const phone of all) for (const end of phone.rtc.connections) end.become("disconnected");
  return () => {
    rtc.hasPath = true;
    wire.mend();
  };
}

/** The third comes back to the call, and what they say then waits for `answer`. */
async function joinsSlowly() {
  const { a, b, c, gid } = await trioInCall();
  await groupEngineOf(c).leave();
  await untilHeard(a);
  const { received } = a.relay.test;
  received.length = 0;
  await groupEngineOf(c).join(gid);
  // Waits without moving the clock until c's first message has reached the relay. Only then is the
  // wire stalled: earlier, the join itself would be held back, and the others would have nothing
  // to respond to.
  while (received.length === 0) await new Promise(setImmediate);
  const answer = c.wire.stall("up");
  await a.clock.settle();
  return { a, b, c, answer };
}
