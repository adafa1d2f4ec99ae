/*
 * Plays the location service on a system bus and records when the search starts and stops. It
 * checks that two callers share one search, and that unusable answers end as "not-available".
 */
import { expect, onTestFinished, test } from "vitest";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { GeoClue } from "./geo-clue.ts";

test("the computer looks for its position only while somebody waits for that", async () => {
  const service = "org.freedesktop.GeoClue2";
  const calls: string[] = [];
  let known: unknown;
  const desktop = await Desktop.start(await emptyFolder(), {
    system: {
      [`${service}.Manager`]: { GetClient: () => ["o", "/client/1"] },
      [`${service}.Client`]: {
        Start: (_, path) => {
          // Start is refused until DesktopId has been set, which holds the search to that order.
          if (known !== "velmura") throw new Error(`${service}.Error.AccessDenied`);
          calls.push("Start");
          // The signal goes out before Start is answered, so a search that began to follow it only
          // after Start would miss the position.
          desktop.system.tell(`${service}.Client.LocationUpdated`, path, "oo", "/", "/location/1");
          return undefined;
        },
        Stop: () => void calls.push("Stop"),
      },
      [`${service}.Location`]: { Latitude: ["d", 52.52], Longitude: ["d", 13.405] },
      "org.freedesktop.DBus.Properties": {
        Set: ([, name, value]) => {
          if (name === "DesktopId") known = (value as [unknown, unknown[]])[1][0];
          return undefined;
        },
      },
    },
  });
  onTestFinished(() => desktop.stop());
  const geoClue = new GeoClue(desktop.machine);
  const berlin = { lat: 52.52, lon: 13.405 };
  expect(await Promise.all([geoClue.position(), geoClue.position()])).toEqual([berlin, berlin]);
  expect(calls).toEqual(["Start", "Stop"]);
  const { services } = desktop.system;
  // The first fault turns the latitude "?" into NaN; the second leaves GetClient without an
  // answer.
  for (const fault of [
    { [`${service}.Location`]: { Latitude: ["s", "?"], Longitude: ["d", 1] } },
    { [`${service}.Manager`]: {} },
  ] as const) {
    Object.assign(services, fault);
    await expect(geoClue.position()).rejects.toMatchObject({ code: "not-available" });
  }
});
