import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Power, PowerFacts } from "../../platform.ts";
import { powerShell } from "../systems/windows.ts";
import { type Machine, patiently, type Way } from "./machine.ts";

/** The service has moved, and newer systems may have it under the new name alone. */
const profiles = ["net.hadess.PowerProfiles", "org.freedesktop.UPower.PowerProfiles"].map(
  (name): Way<PowerFacts> =>
    async (machine) => {
      const service = machine.bus("system", name, `/${name.replaceAll(".", "/")}`);
      const saver = (await service.get("ActiveProfile")) === "power-saver";
      const slowedBy = await service.get("PerformanceDegraded").catch(() => "");
      return { saver, ...(slowedBy === "high-operating-temperature" && { thermal: "serious" }) };
    },
);

const processInfo = `
  ObjC.import("Foundation");
  const { isLowPowerModeEnabled, thermalState } = $.NSProcessInfo.processInfo;
  JSON.stringify([isLowPowerModeEnabled, thermalState])`;
const thermalStates = ["nominal", "fair", "serious", "critical"];

const mac = patiently<PowerFacts>(5000, async (machine, signal) => {
  const answer = await machine.run(["osascript", "-l", "JavaScript", "-e", processInfo], signal);
  const [saver, heat]: [boolean, number] = JSON.parse(answer);
  const thermal = thermalStates[heat];
  return { saver: Boolean(saver), ...(thermal && { thermal }) };
});

const printSaver = powerShell(
  "[Windows.System.Power.PowerManager, Windows.System.Power, ContentType = WindowsRuntime]::EnergySaverStatus",
);

// PowerShell takes seconds to start.
const windows = patiently<PowerFacts>(10_000, async (machine, signal) => ({
  saver: (await machine.run(printSaver, signal)) === "On",
}));

/** What browsers don't tell: they only know how full the battery is, and whether it is being charged. */
export class NodePower implements Power {
  constructor(private readonly machine: Machine) {}

  async read(): Promise<PowerFacts | undefined> {
    const [facts, tempC] = await Promise.all([
      this.machine.ask(...profiles, mac, windows),
      this.machine.ask(batteryTemperature),
    ]);
    return tempC === undefined ? facts : { ...facts, tempC };
  }
}

/** Linux has it in tenths of a degree, where the battery measures it. */
async function batteryTemperature(machine: Machine): Promise<number | undefined> {
  const folder = join(machine.root, "sys/class/power_supply");
  const battery = (await readdir(folder)).find((name) => /^bat/i.test(name));
  return battery ? Number(await readFile(join(folder, battery, "temp"), "latin1")) / 10 : undefined;
}
