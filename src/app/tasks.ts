import type { Task } from "../platform/platform.ts";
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
