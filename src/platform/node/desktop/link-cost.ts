import { powerShell } from "../systems/windows.ts";
import { type Machine, patiently, type Way } from "./machine.ts";

/** NetworkManager's words for yes, no, a guessed yes and a guessed no. */
const answers = new Map<unknown, boolean>([
  [1, true],
  [2, false],
  [3, true],
  [4, false],
]);

const networkManager: Way<boolean> = async (machine) => {
  const service = machine.bus("system", "org.freedesktop.NetworkManager", "/org/freedesktop/NetworkManager");
  return answers.get(await service.get("Metered"));
};

const networks = "Windows.Networking.Connectivity.NetworkInformation";
const printCost = powerShell(`
  $null = [${networks}, Windows.Networking.Connectivity, ContentType = WindowsRuntime]
  [${networks}]::GetInternetConnectionProfile().GetConnectionCost().NetworkCostType`);

// PowerShell takes seconds to start.
const windows = patiently<boolean>(10_000, async (machine, signal) => {
  const cost = await machine.run(printCost, signal);
  return /^(Fixed|Variable)$/.test(cost) || (cost === "Unrestricted" ? false : undefined);
});

/** Whether every byte may cost the user something, where the system tells. */
export function isMetered(machine: Machine): Promise<boolean | undefined> {
  return machine.ask(networkManager, windows);
}
