/*
 * Runs one story of unplugged devices through a call between two and a call of a group, since both
 * use the same device handling. Each step builds on the state that the one before left, so their
 * order matters. What counts is what leaves on the connections and what the other side sees,
 * besides the call's own state.
 */
import { expect, test } from "vitest";
import { callOf, inCall } from "#test/calls/calls.ts";
import { groupEngineOf, trioInCall } from "#test/calls/group-calls.ts";
import type { ScriptedTrack } from "#test/calls/rtc.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const calls: [string, () => Promise<{ a: Phone; isSeen: () => boolean }>][] = [
  [
    "between two",
    async () => {
      const { a, b } = await inCall({ video: true });
      return { a, isSeen: () => callOf(b).peerCamOn };
    },
  ],
  [
    "of a group",
    async () => {
      const { a, b } = await trioInCall(true);
      await groupEngineOf(a).setCamera(true);
      return { a, isSeen: () => groupEngineOf(b).peerVideoOn(idOf(a)) };
    },
  ],
];

test.each(calls)("in a call %s, a device that is unplugged is replaced, or told of", async (_, enter) => {
  const { a, isSeen } = await enter();
  const { devices } = a.app.calls.live ?? {};
  const unplug = async (device: string) => {
    a.rtc.tracks.findLast((track) => track.isLive && track.device === device)?.end();
    await a.clock.settle();
  };
  /** The microphones that leave, one for each connection. */
  const heard = () =>
    a.rtc.connections
      .filter(({ state }) => state === "connected")
      .map(({ sending }) => sending.get("audio") as ScriptedTrack | undefined)
      .map((track) => track?.isLive && track.enabled && (track.id ?? "default"));
  // Repeats the expectation for each connected line, so it fits one connection or several.
  const each = (what: unknown) => heard().map(() => what);

  devices?.toggleMute();
  await unplug("microphone");
  // The replacement takes over the mute, so a live track that is disabled gives false here.
  expect(heard()).toEqual(each(false));
  devices?.toggleMute();
  expect(heard()).toEqual(each("default"));

  a.rtc.devices.microphone = "missing";
  await unplug("microphone");
  // Nothing could replace it, so the ended track is still the one being sent, and counts as
  // silent.
  expect([a.app.calls.live?.shown.microphoneLost, ...heard()]).toEqual([true, ...each(false)]);
  a.rtc.devices.microphone = "works";
  a.rtc.plugIn("Earbuds");
  await a.clock.settle();
  expect([a.app.calls.live?.shown.microphoneLost, ...heard()]).toEqual([false, ...each("Earbuds")]);
  a.rtc.plugIn();
  await a.clock.settle();
  expect(heard()).toEqual(each("default"));

  // The browser asks for the one that is left, and the user doesn't want to be heard there.
  const allow = a.rtc.ask();
  await unplug("microphone");
  // No microphone is there to disable yet; only the wish changes, and the track reads it when it
  // arrives.
  devices?.toggleMute();
  allow();
  await a.clock.settle();
  expect(heard()).toEqual(each(false));

  await unplug("camera");
  // Unlike a microphone, a lost camera isn't reopened by itself.
  expect([isSeen(), a.rtc.open]).toEqual([false, ["microphone"]]);
  expect(await devices?.setCamera(true)).toBeUndefined();
  await a.clock.settle();
  expect(isSeen()).toBe(true);

  a.rtc.devices.camera = "missing";
  // While the camera still counts as on, `setCamera(true)` would return without trying to open
  // one.
  await unplug("camera");
  await devices?.setCamera(true);
  expect(a.app.calls.live?.shown.cameraTrouble).toBe("failed");
});
