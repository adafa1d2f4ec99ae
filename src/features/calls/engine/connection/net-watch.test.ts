/*
 * Runs the watcher on a test clock against one peer whose round trip stays at 0.9 s, and records
 * when the others are told. The pauses between tellings must stay short of the silence after which
 * a listener assumes a good network.
 */
import { expect, test } from "vitest";
import { seconds, TestClock } from "#test/clock.ts";
import { NetWatch, type WatchedCall } from "./net-watch.ts";

test("others hear of a poor network again before they take silence for good news, however long each look takes", async () => {
  const clock = new TestClock();
  const call = {
    clock,
    state: { ownNet: "good" },
    step: <Value>(work: Promise<Value>) => work,
    set: (change: object) => Object.assign(call.state, change),
    log() {},
    app: { connection: { channelJoined: true } },
  };
  const slow = [{ type: "remote-inbound-rtp", kind: "audio", roundTripTime: 0.9 }];
  const told: number[] = [];
  let looks = 0;
  const watch = new NetWatch(call as unknown as WatchedCall, {
    async stats() {
      // A telling after a slow look and the next after a quick one lie about 6000 - 190 = 5810 ms
      // apart.
      await clock.sleep(++looks % 4 === 0 ? 200 : 10);
      return [["bea", slow]];
    },
    tell: () => told.push(clock.steady()),
    changed() {},
  });
  watch.start();
  await clock.skip(seconds(60));
  const pauses = told.slice(1).map((at, i) => at - (told[i] ?? 0));
  // Without this, an empty list would pass below, as its maximum is -Infinity.
  expect(pauses.length).toBeGreaterThan(5);
  // Beyond 8 s, they would. Words take their time on such a line.
  expect(Math.max(...pauses)).toBeLessThan(seconds(7));
});
