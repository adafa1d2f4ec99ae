/*
 * Feeds fixed traffic, readings and interface names to three gauges of network health and expects
 * exact results. The traffic meter gets a test clock, so its hourly reports can be checked without
 * waiting; the call meter and the network guess depend on nothing but their input.
 */
import { expect, test } from "vitest";
import type { Fields } from "#platform/platform.ts";
import { minutes, TestClock } from "#test/clock.ts";
import { CallNetMeter, type CallNetReading } from "./call-net-meter.ts";
import { NetMeter } from "./net-meter.ts";
import { currentNetworkGuess } from "./network-guess.ts";

test("traffic is counted for the user since the start, and told to the log each hour that has any", async () => {
  const clock = new TestClock();
  const logged: [string, string, (Fields | undefined)?][] = [];
  const meter = new NetMeter({ clock, log: (...event) => void logged.push(event) });
  await clock.skip(minutes(90));
  expect(meter.lines()).toEqual([
    "Since the app started (90 min): sent 0 KB, received 0 KB.",
    "Messages on the wire: 0",
    "Reconnects: 0",
    "Heartbeats: 0",
  ]);

  // The first count starts the timer, so this hour runs from minute 90 to 150. Sent are 2,001,000
  // / 1024, rounded to 1954; received are 1,053,695 / 1024, rounded to 1029.
  meter.out("message:new", 2_000_000);
  meter.out("heartbeat", 1000);
  meter.into("sealed:batch", 1_048_575);
  meter.into("message:ack", 2048);
  meter.into("presence_state", 3072);
  meter.reconnect();
  await clock.skip(minutes(61));
  // At minute 151 this frame starts a second hour; the quiet time after it brings no third report.
  meter.out("typing", 1024);
  await clock.skip(minutes(200));
  expect(logged).toEqual([
    ["net", "hour", { out_kb: 1954, in_kb: 1029, frames: 5, reconnects: 1 }],
    ["net", "hour", { out_kb: 1, in_kb: 0, frames: 1, reconnects: 0 }],
  ]);
  // The kind "message" joins both directions, 2,000,000 + 1,048,575. Heartbeat and typing fall
  // outside the three largest.
  expect(meter.lines()).toEqual([
    "Since the app started (351 min): sent 1.9 MB, received 1.0 MB.",
    "Messages on the wire: 6",
    "Reconnects: 1",
    "Heartbeats: 1",
    "Most data: message 2.9 MB, presence 3 KB, receipt 2 KB",
  ]);
});

test("a call's network turns poor or good after two readings in a row", () => {
  const bad = { roundTrip: 0.7 };
  const good = { roundTrip: 0.1 };
  // An empty reading leaves the counts alone, so the good ones on either side of it still make a
  // pair.
  const cases: [readings: CallNetReading[], poor: boolean[]][] = [
    [
      [bad, bad, good, {}, good],
      [false, true, true, true, false],
    ],
    [
      [bad, good, bad],
      [false, false, false],
    ],
    // 5 of 50 packets are lost each time; of 8 nothing can be told.
    [
      [
        { lost: 0, received: 0 },
        { lost: 5, received: 45 },
        { lost: 8, received: 50 },
        { lost: 13, received: 95 },
      ],
      [false, false, false, true],
    ],
    [
      [{ remoteLoss: 0.09 }, { remoteLoss: 0.09 }],
      [false, true],
    ],
  ];
  const meter = new CallNetMeter();
  for (const [readings, poor] of cases) {
    expect(readings.map((reading) => meter.feed(reading))).toEqual(poor);
    meter.reset();
  }
});

test.each([
  [["wlan0", "rmnet_data1"], "wifi+cellular"],
  [["en0"], "wifi"],
  [["TUN0", "eth0"], "other:tun0,eth0"],
  [[], "none"],
])("interfaces %s mean %s", async (names, guess) => {
  const interfaces = names.map((name) => ({ name, addresses: ["fe80::1", "10.0.0.2"] }));
  // Has only a link-local address, so it must not turn "none" or "other" into "wifi".
  const unconnected = { name: "wlan1", addresses: ["169.254.1.1"] };
  expect(await currentNetworkGuess({ interfaces: async () => [...interfaces, unconnected] })).toBe(guess);
});
