/*
 * Checks the call's wording and its place among the window's layers. The table tests call plain
 * functions, and the others run whole apps against a test clock that is moved by hand, so what
 * depends on time happens at the skips.
 */
import { expect, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import { inCall, pickUp, ring, untilConnected } from "#test/calls/calls.ts";
import { seconds } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { sendFile } from "#test/send-media.ts";
import { elapsed } from "./elements/elapsed.ts";
import { callNetBanner } from "./net-banner.ts";

// Part seconds are dropped, so 59,999 ms is still 59 seconds. 3,725,000 ms is 3,600 + 120 + 5
// seconds, and a negative span reads as zero.
test.each([
  [-5000, "00:00"],
  [59_999, "00:59"],
  [3_599_000, "59:59"],
  [3_725_000, "1:02:05"],
])("a call of %i ms reads %s", (ms, text) => {
  expect(elapsed(ms)).toBe(text);
});

// This side's own poor connection is named before the peer's absence.
test.each([
  ["poor", "offline", "Poor connection"],
  ["good", "offline", ["{0}’s network is unavailable", "Ada"]],
  ["good", "good", undefined],
] as const)("with this side %s and the peer %s, the banner says %j", (own, peer, text) => {
  expect(callNetBanner(own, peer, "Ada")?.text).toEqual(text);
});

test("a call is docked only while it is connected, and its end comes back to the whole window", async () => {
  const { a, b } = await friends();
  await ring(a, b);
  // Asked for while it still rings, this is forgotten: CallScreen clears the wish at each later
  // phase that isn't active. The other side asks after accepting, so its wish lasts until the call
  // connects.
  await a.app.calls.screen.setCallMinimized(true);
  expect(layersOf(a.app)).toContain("call");
  await b.app.calls.engine.accept();
  await b.app.calls.screen.setCallMinimized(true);
  await b.clock.skip(untilConnected);
  expect([a, b].map(({ app }) => app.calls.screen.isDocked)).toEqual([false, true]);
  expect(layersOf(b.app)).not.toContain("call");

  await a.app.calls.engine.hangUp();
  await b.clock.settle();
  expect(layersOf(b.app)).toContain("call");
  await b.clock.skip(seconds(3));
  await ring(a, b);
  await pickUp(b);
  // The earlier call was docked, and the new one must not inherit that.
  expect(b.app.calls.screen.isDocked).toBe(false);
});

test("an update that is required waits for the end of a call", async () => {
  const { a } = await inCall();
  a.app.connection.upgradeRequired = true;
  expect(layersOf(a.app)).not.toContain("update");
  await a.app.calls.engine.hangUp();
  await a.clock.skip(seconds(3));
  expect(layersOf(a.app)).toContain("update");
});

test("a file from the other side is told of during the call for four seconds, and a text isn't", async () => {
  const { a, b } = await inCall();
  await say(a, b, "Look");
  expect(b.app.calls.screen.callNotice).toBeUndefined();
  await sendFile(a, b);
  await b.clock.settle();
  expect([a, b].map(({ app }) => app.calls.screen.callNotice)).toEqual([
    undefined,
    "Received an attachment · in this call’s records",
  ]);
  // Matches the 4000 ms for which CallScreen keeps a notice.
  await b.clock.skip(seconds(4));
  expect(b.app.calls.screen.callNotice).toBeUndefined();
});
