import type { Task, Tasks } from "#platform/platform.ts";
import type { AppState } from "./app-state.ts";

/** What is done in the background, by the name under which it is scheduled. A feature adds its row. */
const tasks = new Map<string, (app: AppState) => Promise<void>>([
  ["pin_reset_ready", ({ accountPin }) => accountPin.endResetWait()],
]);

export async function runTask(app: AppState, { name }: Task): Promise<void> {
  const task = tasks.get(name);
  if (task) await task(app);
  else app.program.platform.log("error", "unknown_task", { name });
}

/** For an account that leaves this computer. */
export async function cancelTasks(scheduled: Tasks, slot: string): Promise<void> {
  for (const name of tasks.keys()) await scheduled.cancel({ name, slot });
}
