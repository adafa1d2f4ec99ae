/*
 * Checks where the sound of a call goes as devices come and go, using scripted phones and a clock
 * that is settled after each change, so that the routes have reacted before they are read.
 */
import { expect, test } from "vitest";
import { inCall, pickUp, ring } from "#test/calls/calls.ts";
import { befriendAll, heardBy, untilHeard } from "#test/calls/group-calls.ts";
import type { ScriptedTrack } from "#test/calls/rtc.ts";
import { friends } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";

test("a call moves to a headset that is plugged in and back when it is pulled, and to no other output by itself", async () => {
  const { a, b } = await friends();
  a.rtc.plugIn("Monitor");
  await ring(a, b);
  await pickUp(b);
  // Takes the full list of outputs, so a device that is left out counts as pulled. It returns the
  // output in use, where undefined is the default, and the route.
  const heardAfter = async (...outputs: string[]) => {
    a.rtc.plugIn(...outputs);
    await a.clock.settle();
    return [a.rtc.output, a.app.calls.routes.route];
  };
  expect(await heardAfter("Monitor", "USB Speakers")).toEqual([undefined, "speaker"]);
  expect(await heardAfter("Monitor", "Earbuds")).toEqual(["Earbuds", "headset"]);
  expect(await heardAfter("Monitor")).toEqual([undefined, "speaker"]);
});

test("the chosen output lasts for one call, and one that fails isn't shown as being in use", async () => {
  const { a } = await inCall();
  const { engine, routes } = a.app.calls;
  a.rtc.plugIn("Built-in Audio");
  const options = await routes.availableAudioRoutes();
  expect(options.map(({ label }) => label)).toEqual(["Speaker", "Built-in Audio"]);
  // Each option is chosen in turn, so the last, "Built-in Audio", is the one in use. The next
  // choice names a device that doesn't exist and must leave it there.
  for (const option of options) await routes.setAudioRoute(option);
  await routes.setAudioRoute({ route: "headset", label: "Gone", id: "gone" });
  expect([a.rtc.output, routes.routeDeviceId]).toEqual(["Built-in Audio", "Built-in Audio"]);

  await engine.hangUp();
  // Plugged in after hanging up: with no call, nothing moves to it, and the earlier choice is gone
  // too.
  a.rtc.plugIn("Earbuds");
  await a.clock.settle();
  expect([a.rtc.output, routes.route]).toEqual([undefined, "speaker"]);
});

test.each([1, 2])("a call goes on at the headset when %i of the two add somebody", async (adding) => {
  const [a, b, c] = await phones(3, { registered: true });
  await befriendAll(a, b, c);
  await befriendAll(b, c);
  await ring(a, b);
  await pickUp(b);
  for (const { rtc } of [a, b]) rtc.plugIn("Earbuds");
  await a.clock.settle();
  // With 1 only the first phone adds somebody; with 2 both do so at the same time.
  const adders = [a, b].slice(0, adding);
  await Promise.all(adders.map(({ app }) => app.calls.people.addToOneToOneCall([idOf(c)])));
  await untilHeard(a);
  await untilHeard(a);
  expect(heardBy(a, b)).toEqual(["1", "0"]);
  // Both ends are checked, whoever did the adding: the sound must come out at the headset, and the
  // microphone being sent must be that of the headset and still live.
  const devices = [a, b].map(({ rtc }) => {
    const microphone = rtc.connection.sending.get("audio") as ScriptedTrack;
    return [rtc.output, microphone.id, microphone.isLive];
  });
  expect(devices).toEqual([a, b].map(() => ["Earbuds", "Earbuds", true]));
});
