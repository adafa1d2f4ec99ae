/*
 * Reads whether the computer saves power, how hot it is and how its battery stands. `read` asks
 * two questions side by side: the power state, with one way for each service name or system, and
 * the battery's files. Their answers are merged, so either can be missing without losing the
 * other.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Power, PowerFacts } from "../../platform.ts";
import { powerShell } from "../systems/windows.ts";
import { type Machine, patiently, type Way } from "./machine.ts";

/** The service has moved, and newer systems may have it under the new name alone. */
const profiles = ["net.hadess.PowerProfiles", "org.freedesktop.UPower.PowerProfiles"].map(
  (name): Way<PowerFacts> =>
    async (machine) => {
      // The object's path follows from the name: net.hadess.PowerProfiles lies at
      // /net/hadess/PowerProfiles.
      const service = machine.bus("system", name, `/${name.replaceAll(".", "/")}`);
      const saver = (await service.get("ActiveProfile")) === "power-saver";
      // Caught here, unlike the profile above: without a profile this way has no answer, but
      // without this property only `thermal` is left out.
      const slowedBy = await service.get("PerformanceDegraded").catch(() => "");
      return { saver, ...(slowedBy === "high-operating-temperature" && { thermal: "serious" }) };
    },
);

const processInfo = `
  ObjC.import("Foundation");
  const { isLowPowerModeEnabled, thermalState } = $.NSProcessInfo.processInfo;
  JSON.stringify([isLowPowerModeEnabled, thermalState])`;
/**
 * The order matters: macOS gives its thermal state as a number from 0 to 3, which is the index
 * here.
 */
const thermalStates = ["nominal", "fair", "serious", "critical"];

const mac = patiently<PowerFacts>(5000, async (machine, signal) => {
  const answer = await machine.run(["osascript", "-l", "JavaScript", "-e", processInfo], signal);
  const [saver, heat]: [boolean, number] = JSON.parse(answer);
  // A number beyond the list gives undefined, and the key is then left out.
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

/** What not every browser tells, and none where there is no window. */
export class NodePower implements Power {
  constructor(private readonly machine: Machine) {}

  async read(): Promise<PowerFacts | undefined> {
    const [facts, charge] = await Promise.all([
      this.machine.ask(...profiles, mac, windows),
      this.machine.ask(battery),
    ]);
    // Spreading undefined facts adds nothing, so a battery alone still gives an answer.
    return charge ? { ...facts, ...charge } : facts;
  }
}

/** Linux has files of what the battery tells, the temperature in tenths of a degree. Not every battery has them all. */
async function battery({ root }: Machine): Promise<PowerFacts | undefined> {
  const folder = join(root, "sys/class/power_supply");
  // Only the first match is read, so a second battery doesn't count.
  const name = (await readdir(folder)).find((one) => /^bat/i.test(one));
  if (!name) return undefined;
  const read = (what: string) =>
    readFile(join(folder, name, what), "latin1").then(
      (text) => text.trim(),
      () => "",
    );
  const [level, status, temp] = await Promise.all([read("capacity"), read("status"), read("temp")]);
  // These are still texts, so a level of "0" is truthy and kept; only an empty or unreadable file
  // drops its key.
  return {
    ...(level && { level: Number(level) }),
    ...(status && { charging: status !== "Discharging" }),
    ...(temp && { tempC: Number(temp) / 10 }),
  };
}
