import type { Machine } from "#features/updates/machine.ts";
import { QuietUpdate, quietUpdateTask } from "#features/updates/quiet-update.ts";
import type { Task } from "#platform/platform.ts";
import type { AppState } from "./app-state.ts";

/** What is done in the background, by the name under which it is scheduled. A feature adds its row. */
const tasks = new Map<string, (app: AppState) => Promise<void>>();

/** The same for what needs no account, and is scheduled for `noAccount`. */
const machineTasks = new Map<string, (machine: Machine) => Promise<void>>([
  [quietUpdateTask, (machine) => new QuietUpdate(machine).runHeadless()],
]);

export async function runMachineTask(machine: Machine, { name }: Task): Promise<void> {
  const task = machineTasks.get(name);
  if (task) await task(machine);
  else machine.platform.log("error", "unknown_task", { name });
}

export async function runTask(app: AppState, { name }: Task): Promise<void> {
  const task = tasks.get(name);
  if (task) await task(app);
  else app.program.platform.log("error", "unknown_task", { name });
}
