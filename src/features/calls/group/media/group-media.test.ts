/*
 * Plays group calls of three scripted devices and checks which pictures go out on each connection,
 * what the other members see of it, and which devices are left open at the end. The clock is
 * scripted too, so the waits in Leg, a look every 2 seconds and a new trial after 20, pass by
 * skipping time.
 */
import { expect, test } from "vitest";
import { groupEngineOf, trioInCall, untilHeard } from "#test/calls/group-calls.ts";
import type { ScriptedTrack } from "#test/calls/rtc.ts";
import { seconds } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";

test("the camera, and the screen in its place, go to all without a new offer, and to whoever joins meanwhile", async () => {
  const { a, b, c, gid } = await trioInCall();
  // Connections that aren't connected are left out, so the one that c had before it joined again
  // doesn't count as a third.
  const shown = () =>
    a.rtc.connections
      .filter(({ state }) => state === "connected")
      .map(({ sending }) => (sending.get("video") as ScriptedTrack | undefined)?.device);
  const engine = groupEngineOf(a);
  expect(await engine.setCamera(true)).toBeUndefined();
  await untilHeard(a);
  expect([shown(), groupEngineOf(b).peerVideoOn(idOf(a))]).toEqual([["camera", "camera"], true]);

  await engine.live?.screen.startScreenShare();
  await a.clock.settle();
  expect([shown(), groupEngineOf(b).current?.screenPeers.has(idOf(a))]).toEqual([
    ["screen", "screen"],
    false,
  ]);
  // Right after the start b hasn't marked the screen yet; it has once these two seconds are over.
  await a.clock.skip(seconds(2));
  expect(groupEngineOf(b).current?.screenPeers.has(idOf(a))).toBe(true);

  await groupEngineOf(c).leave();
  await groupEngineOf(c).join(gid, { muted: true });
  await untilHeard(a);
  expect([shown(), groupEngineOf(c).current?.screenPeers.has(idOf(a))]).toEqual([["screen", "screen"], true]);
  expect(engine.current?.mutedPeers.has(idOf(c))).toBe(true);
  // The camera goes off while the screen is in its place, so the end of the screen must not bring
  // it back.
  await engine.setCamera(false);
  await engine.live?.screen.stopScreenShare();
  await a.clock.settle();
  expect([shown(), a.rtc.open]).toEqual([[undefined, undefined], ["microphone"]]);
  expect(groupEngineOf(b).peerVideoOn(idOf(a))).toBe(false);
});

test("pictures give way on a direct connection that loses much of the voice, and come back after it", async () => {
  const { a } = await trioInCall(true);
  const [toB, toC] = a.rtc.connections.filter(({ state }) => state === "connected");
  /** What the other side reports, every five seconds. */
  const lose = async (...shares: number[]) => {
    for (const fractionLost of shares) {
      // A leg passes over a report whose time it has already seen, so each one needs a time of its
      // own. Five seconds hold at least two looks.
      const timestamp = a.clock.now();
      if (toB) toB.reports = [{ type: "remote-inbound-rtp", kind: "audio", fractionLost, timestamp }];
      await a.clock.skip(seconds(5));
    }
  };
  const shown = () =>
    [toB, toC].map((one) => (one?.sending.get("video") as ScriptedTrack | undefined)?.device);
  // Both are below 0.15, the share from which a report counts as bad.
  await lose(0.1, 0.1);
  expect(shown(), "as on any Wi-Fi").toEqual(["camera", "camera"]);
  await lose(0.4);
  expect(shown(), "as after a second without a line").toEqual(["camera", "camera"]);
  // The 0 breaks the row. The second 0.4 makes the pictures give way, and each later one sets the
  // 20 seconds anew; otherwise they would be back before the sixth is over.
  await lose(0, 0.4, 0.4, 0.4, 0.4, 0.4, 0.4);
  expect(shown()).toEqual([undefined, "camera"]);
  // Since the last bad report 25 seconds have passed by the end of this, enough for the wait of 20
  // even if that report was read 2 seconds late.
  await lose(0, 0, 0, 0);
  expect(shown()).toEqual(["camera", "camera"]);

  // The pictures have given way again and their 20 seconds still run, so it is the new track that
  // ends the wait.
  await lose(0.4, 0.4, 0);
  await groupEngineOf(a).live?.screen.startScreenShare();
  await a.clock.settle();
  expect(shown(), "what is new is tried at once").toEqual(["screen", "screen"]);
});

test("a path that is slow from the beginning is for the voices first, and one that was held up isn't", async () => {
  const { a, b, c, gid } = await trioInCall(true);
  const slow = { type: "candidate-pair", nominated: true, currentRoundTripTime: 0.9 };
  const [toB, toC] = a.rtc.connections.filter(({ state }) => state === "connected");
  const shown = ({ sending } = a.rtc.connection) =>
    (sending.get("video") as ScriptedTrack | undefined)?.device;
  // A round trip of 0.9 seconds is above the limit of 0.5, but this leg has judged its first path
  // already.
  toB?.reports.push(slow);
  toB?.become("disconnected");
  toB?.become("connected");
  await a.clock.settle();
  expect(shown(toB)).toBe("camera");

  await groupEngineOf(c).leave();
  await untilHeard(a);
  // Holds the new connection back, so that the slow reading is in place before it becomes
  // connected.
  a.rtc.hasPath = false;
  await groupEngineOf(c).join(gid);
  await a.clock.settle();
  expect(a.rtc.connection).not.toBe(toC);
  a.rtc.connection.reports.push(slow);
  a.rtc.connection.become("connected");
  await a.clock.settle();
  expect([shown(), groupEngineOf(b).phase]).toEqual([undefined, "active"]);
  await a.clock.skip(seconds(20));
  expect(shown()).toBe("camera");
});

test("a call that was left while its microphone, camera or screen was being allowed opens none of them", async () => {
  const { a, b, c, gid } = await trioInCall();
  for (const phone of [a, c]) await groupEngineOf(phone).leave();
  await untilHeard(a);
  const allow = a.rtc.ask();
  const joining = groupEngineOf(a).join(gid);
  // The one who was left has ended the call meanwhile.
  await groupEngineOf(b).leave();
  await a.clock.settle();
  // The microphone is allowed only now, when the call is over, so joining gives false and the late
  // track has to be stopped.
  allow();
  expect([await joining, groupEngineOf(a).phase, a.rtc.open]).toEqual([false, "idle", []]);

  // Nor does a question that is never answered hold up the next call.
  a.rtc.ask();
  const unanswered = groupEngineOf(a).start(gid);
  await groupEngineOf(a).leave();
  expect(await unanswered).toBe(false);
  // Asks and allows at once, so that the next start doesn't wait for an answer.
  a.rtc.ask()();

  await groupEngineOf(a).start(gid);
  // Screen and camera wait for the same answer, which comes after the call was left.
  const allowPictures = a.rtc.ask();
  const showing = [groupEngineOf(a).live?.screen.startScreenShare(), groupEngineOf(a).setCamera(true)];
  await groupEngineOf(a).leave();
  allowPictures();
  await a.clock.settle();
  expect([await Promise.all(showing), a.rtc.open]).toEqual([[undefined, undefined], []]);
});
