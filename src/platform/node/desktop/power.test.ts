/*
 * Checks how NodePower, and isMetered beside it, read each system's own form of answer. The Linux
 * test adds services and battery files step by step to one desktop, so its later expectations
 * build on the earlier ones. The other test feeds in printed text for macOS and Windows.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { homeWith } from "#test/home-with.ts";
import { mac } from "../systems/mac.ts";
import { windows } from "../systems/windows.ts";
import { isMetered } from "./link-cost.ts";
import { NodePower } from "./power.ts";

test("Linux tells under either name of the service whether it saves power, and how hot and full the battery is", async () => {
  const desktop = await Desktop.start(await emptyFolder());
  onTestFinished(() => desktop.stop());
  const { machine, system } = desktop;
  const power = new NodePower(machine);
  expect(await power.read()).toBeUndefined();
  // Only the newer name answers here, and without PerformanceDegraded, which must cost the thermal
  // state alone and not the whole reading.
  system.services["org.freedesktop.UPower.PowerProfiles"] = { ActiveProfile: ["s", "power-saver"] };
  expect(await power.read()).toEqual({ saver: true });
  const battery = join(machine.root, "sys/class/power_supply/BAT0");
  await mkdir(battery, { recursive: true });
  await writeFile(join(battery, "temp"), "312\n");
  // Both names answer from now on and disagree; the expected `saver: false` shows that the older
  // one, first in the list, wins.
  system.services["net.hadess.PowerProfiles"] = {
    ActiveProfile: ["s", "balanced"],
    PerformanceDegraded: ["s", "high-operating-temperature"],
  };
  // The temperature is 312 / 10. With no capacity or status file yet, level and charging are
  // absent.
  expect(await power.read()).toEqual({ saver: false, thermal: "serious", tempC: 31.2 });
  await writeFile(join(battery, "capacity"), "5\n");
  await writeFile(join(battery, "status"), "Discharging\n");
  expect(await power.read()).toMatchObject({ tempC: 31.2, level: 5, charging: false });
});

test("what macOS and Windows print of power and of the link's cost is understood", async () => {
  const onMac = await homeWith(mac, ["osascript"]);
  await onMac.answer("osascript", "[true,0]\n");
  expect(await new NodePower(onMac.desktop.machine).read()).toEqual({ saver: true, thermal: "nominal" });
  const onWindows = await homeWith(windows, ["powershell"]);
  const { machine } = onWindows.desktop;
  await onWindows.answer("powershell", "On\r\n");
  expect(await new NodePower(machine).read()).toEqual({ saver: true });
  // An unknown cost has to stay undefined, distinct from a link known to be free.
  for (const [cost, metered] of [
    ["Variable", true],
    ["Unrestricted", false],
    ["Unknown", undefined],
  ] as const) {
    await onWindows.answer("powershell", `${cost}\r\n`);
    expect(await isMetered(machine), cost).toBe(metered);
  }
});
