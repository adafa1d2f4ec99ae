import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { groupEngineOf, heardBy, trioInCall, untilHeard } from "#test/calls/group-calls.ts";

test("everybody in a group's call hears everybody, and the last one is told that the others have left", async () => {
  const { a, b, c, gid } = await trioInCall();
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
  expect([a, b, c].map((phone) => groupEngineOf(phone).takeEndNotice())).toEqual([
    undefined,
    undefined,
    "Everyone left the call",
  ]);
  expect([a, b, c].flatMap(({ rtc }) => rtc.open)).toEqual([]);
  const logged = [a, b, c].map(({ app }) => app.calls.log.entries.map(({ connected }) => connected));
  expect(logged).toEqual([[true], [true], [true]]);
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
