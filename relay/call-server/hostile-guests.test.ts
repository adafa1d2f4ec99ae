/*
 * Sets guests that misbehave or crowd in against a call, and checks that the others keep their
 * places and are answered soon. Most tests open a call and let guests in through the function they
 * get back, whose address says which line a guest comes from. One guest then sends too much or
 * something odd, and another shows by a ping or by joining that it is still served. Only the line
 * shares are tested without a call, on a clock moved by hand, so that their times come out exact.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { SessionDescription, SignalRequest } from "@livekit/protocol";
import { expect, onTestFinished, test } from "vitest";
import { crc32c } from "werift";
import { openCall } from "#test/calls/call-guests.ts";
import { callProcesses } from "#test/calls/call-processes.ts";
import { TestClock } from "#test/clock.ts";
import { LineShares } from "./line-shares.ts";

/** A packet of a data channel, with a sum that holds. */
function packet(...chunk: number[]): Buffer {
  const made = Buffer.from([0x13, 0x88, 0x13, 0x88, 0, 0, 0, 0, 0, 0, 0, 0, ...chunk]);
  // The sum is taken while its own four bytes are still zero, and only then written over them.
  made.writeUInt32LE(crc32c(made), 8);
  return made;
}

test("odd packets on a data channel end no call", async () => {
  const comeIn = await openCall();
  const before = callProcesses();
  const guest = await comeIn();
  // Data without its fields, and a chunk that is said to have no length, after which the next one would never come.
  for (const odd of [packet(0, 3, 0, 4), packet(11, 0, 0, 0), Buffer.of(1)]) await guest.send(odd);
  await comeIn();
  expect(callProcesses()).toEqual(before);
});

/**
 * The extra lines come last, so they belong to the one audio section, and the limit on sections
 * doesn't stop such an offer.
 */
const section = (more: string) => `v=0\r
o=- 1 1 IN IP4 127.0.0.1\r
s=-\r
t=0 0\r
a=group:BUNDLE 0\r
m=audio 9 UDP/TLS/RTP/SAVPF 111\r
c=IN IP4 0.0.0.0\r
a=ice-ufrag:abcd\r
a=ice-pwd:abcdefghijklmnopqrstuvwx\r
a=fingerprint:sha-256 ${Array(32).fill("AA").join(":")}\r
a=setup:actpass\r
a=mid:0\r
a=sendonly\r
a=rtcp-mux\r
a=rtpmap:111 opus/48000/2\r
${more}`;
const many = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => `${line(index)}\r\n`).join("");

test.for([
  ["candidates", many(15_000, (i) => `a=candidate:${i} 1 udp 1 10.0.${i >> 8}.${i & 255} 5000 typ host`)],
  ["sizes", many(45_000, (i) => `a=rid:${i} send`)],
] as const)("a description with too many %s holds nobody up", async ([, lines]) => {
  const comeIn = await openCall();
  const guest = await comeIn();
  const other = await comeIn();
  const sdp = section(lines);
  guest.say({ case: "offer", value: new SessionDescription({ type: "offer", sdp, id: 1 }) });
  const asked = performance.now();
  await expect.poll(() => guest.heard.some((message) => message.case === "answer")).toBe(true);
  // Sent only once the answer is there, so the four seconds cover both the long description and
  // the other guest's ping.
  other.say({ case: "ping", value: 1n });
  await expect.poll(() => other.heard.some((message) => message.case === "pong")).toBe(true);
  expect(performance.now() - asked).toBeLessThan(4000);
});

test("whoever never stops talking holds up nobody else, nor anybody who comes", async () => {
  const comeIn = await openCall();
  const talker = await comeIn("192.0.2.1");
  const other = await comeIn("192.0.2.2");
  const word = new SignalRequest({ message: { case: "ping", value: 1n } }).toBinary();
  const talk = setInterval(() => {
    // The bound on unsent bytes keeps the talker from filling this process's own memory.
    for (let i = 0; i < 5000 && talker.socket.bufferedAmount < 1_000_000; i++) talker.socket.send(word);
  });
  onTestFinished(() => clearInterval(talk));
  await sleep(1000);
  const asked = performance.now();
  other.say({ case: "ping", value: 1n });
  await expect.poll(() => other.heard.some((message) => message.case === "pong")).toBe(true);
  await comeIn("192.0.2.3");
  expect(performance.now() - asked).toBeLessThan(4000);
});

test.for([
  ["line", "192.0.2.1", "192.0.2.1", "192.0.2.1"],
  ["network", "2001:db8:1:1::1", "2001:db8:1:2::1", "2001:db8:1:3::1"],
] as const)("one %s can't take all places of the call server", async ([, first, second, third]) => {
  const comeIn = await openCall({ callGuests: 3 });
  const crowd = [await comeIn(first), await comeIn(second), await comeIn(third)];
  const others = [await comeIn("192.0.2.2"), await comeIn("192.0.2.3")];
  const isIn = ({ socket }: (typeof crowd)[number]) => socket.readyState === socket.OPEN;
  // Three places for five guests: the first of the crowd and both others fill them. The IPv6
  // guests differ in their fourth group, yet count as one line.
  await expect.poll(() => crowd.map(isIn)).toEqual([true, false, false]);
  expect(others.map(isIn)).toEqual([true, true]);
});

test("a line whose descriptions take long waits for that time, but only while others are there", async () => {
  const clock = new TestClock();
  const shares = new LineShares(clock);
  const start = clock.now();
  const begun: string[] = [];
  const a = shares.enter("a");
  const b = shares.enter("b");
  const describe = (guest: typeof a, name: string) =>
    guest.inTurn(async () => {
      begun.push(`${name} after ${clock.now() - start}`);
      await clock.sleep(600);
    });
  for (let i = 0; i < 4; i++) void describe(a, "a");
  void describe(b, "b");
  await clock.skip(3000);
  // The third piece of a's work already waits until 3600, and leaving now doesn't shorten that.
  b.leave();
  await clock.skip(3000);
  // The first piece ends at 600, so a has paid at 600 - 1000 + 600 / 0.3 = 1600. The second ends
  // at 2200 and adds 2000 to that, which gives 3600. By 4200 nobody else is there, so the fourth
  // follows at once.
  expect(begun).toEqual(["a after 0", "b after 0", "a after 1600", "a after 3600", "a after 4200"]);
});

test("somebody for whom a call has no place takes none from another call", async () => {
  const comeIn = await openCall({ callGuests: 3, callGuestsEach: 2 });
  // One line holds all three places, two in a full call and one in another.
  const guests = [await comeIn("192.0.2.1"), await comeIn("192.0.2.1"), await comeIn("192.0.2.1", "1")];
  guests.push(await comeIn("192.0.2.2"));
  expect(guests.map(({ socket }) => socket.readyState === socket.OPEN)).toEqual([true, true, true, false]);
});
