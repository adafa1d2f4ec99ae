import { backupTask } from "#features/backup/schedule/backup-schedule.ts";
import { lostTask } from "#features/security/lost/lost-device.ts";
import type { Machine } from "#features/updates/machine.ts";
import { QuietUpdate, quietUpdateTask } from "#features/updates/quiet-update.ts";
import type { Platform, Task } from "#platform/platform.ts";
import type { AppState } from "./app-state.ts";

type AccountTask = (app: AppState) => Promise<void>;

/** What is done in the background, by the name under which it is scheduled. A feature adds its row. */
const tasks = new Map<string, AccountTask>([
  [backupTask, (app) => app.backups.schedule.scheduledBackupIfDue()],
  [lostTask, (app) => app.lost.checkInBackground()],
]);

/** What is done in the background without an account, and is scheduled for `noAccount`. */
const machineTasks = new Map<string, (machine: Machine) => Promise<void>>([
  [quietUpdateTask, (machine) => new QuietUpdate(machine).runHeadless()],
]);

export async function runMachineTask(machine: Machine, { name }: Task): Promise<void> {
  const task = machineTasks.get(name);
  if (task) await task(machine);
  else machine.platform.log("error", "unknown_task", { name });
}

/** Nothing for a task that only another build knows. It counts as done, and no account needs to be open for that. */
export function accountTask({ name }: Task, log: Platform["log"]): AccountTask | undefined {
  const task = tasks.get(name);
  if (!task) log("error", "unknown_task", { name });
  return task;
}
