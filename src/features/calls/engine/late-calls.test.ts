/*
 * Plays calls between two friends whose wire, clock or program fails at an awkward moment, and
 * checks whether the callee rings. The tests break the line, move the shared test clock, mend the
 * line and then look at the phases that were seen. A call should ring while its caller still
 * waits, whatever the callee's clock says, and not after it was given up.
 */
import { expect, test } from "vitest";
import { callOf, engineOf, phasesOf } from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { callCid } from "./signalling/call-id.ts";

test.for(["cut", "swallow"] as const)(
  "a call over a dead wire (%s) rings only while its caller waits",
  async (how) => {
    const { a, b } = await friends();
    // Both times count from the start of the call. With 5 s and 20 min the caller hangs up at 5 s
    // and the wire is mended at 20 min; with 10 s and 10 s nobody hangs up, and the call is still
    // on when the wire returns.
    const callOver = async (waits: number, mendedAfter: number) => {
      a.wire[how]();
      // Not awaited here, since the call may not get through until the clock has moved and the
      // wire is mended.
      const placed = engineOf(a).startCall(idOf(b));
      await a.clock.skip(waits);
      if (mendedAfter > waits) await engineOf(a).hangUp();
      await a.clock.skip(mendedAfter - waits);
      a.wire.mend();
      const phases: string[] = [];
      const stop = engineOf(b).follow({ phase: (phase) => phases.push(phase) });
      await a.clock.skip(seconds(20));
      await placed;
      stop();
      return phases;
    };
    expect(await callOver(seconds(10), seconds(10))).toEqual(["incoming"]);
    // Both sides must be idle again, or the first call would disturb the second.
    await engineOf(a).hangUp();
    await a.clock.skip(minutes(1));
    expect(phasesOf(a, b)).toEqual(["idle", "idle"]);
    expect(await callOver(seconds(5), minutes(20))).toEqual([]);
  },
);

test("a call rings also right after the clock here was set ahead", async () => {
  const { a, b } = await friends();
  b.clockLead = minutes(60);
  const answer = b.relay.test.holdRequests("/api/health");
  await engineOf(a).startCall(idOf(b));
  await a.clock.skip(seconds(5));
  answer();
  await a.clock.settle();
  // The empty call log shows that the call wasn't put down as one that is already past.
  expect([phasesOf(b), b.app.calls.log.entries]).toEqual([["incoming"], []]);
  // The relay still wakes the user's other devices for it.
  expect(b.log.filter((line) => line.includes("ring_done"))).toEqual([]);
  await engineOf(a).hangUp();
  await a.clock.skip(seconds(3));

  // An answer that was given on its notice before it came counts.
  b.clockLead = minutes(120);
  // Keeps the call from arriving, so that the answer from the notice is there first.
  const release = a.relay.test.hold(idOf(b));
  await engineOf(a).startCall(idOf(b));
  await b.app.calls.answering.ringActionFor(callCid(callOf(a).callId), "answer");
  await release();
  await a.clock.skip(seconds(5));
  expect(phasesOf(a, b)).toEqual(["active", "active"]);
});

test("a call that was given up before its caller's program ended never rings, and the next word arrives", async () => {
  const { a, b } = await friends();
  // Without a session, the call is the first thing that is said.
  for (const address of [idOf(b), `${idOf(b)}|${b.app.devices.deviceId}`])
    await a.app.sessions.forget(address);
  a.wire.swallow();
  const placed = engineOf(a).startCall(idOf(b));
  await a.clock.skip(seconds(20));
  await engineOf(a).hangUp();
  await a.kill();
  // The program was ended in the middle of this call, so a rejection is no failure of the test.
  await placed.catch(() => {});
  await b.clock.skip(minutes(21));
  const phases: string[] = [];
  // Follows before the wire is mended, so that even a short ring would be seen.
  engineOf(b).follow({ phase: (phase) => phases.push(phase) });
  a.wire.mend();
  await a.start();
  // The abandoned call was to open the session, so this shows that later words can still be read
  // without it.
  await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  expect([phases, (await storedAt(b, a)).map(({ text }) => text)]).toEqual([[], ["hello"]]);
});
