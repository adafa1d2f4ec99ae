import { minute } from "#core/durations.ts";
import { Serial } from "#core/serial.ts";
import type { Clock, Timer } from "../clock.ts";
import { logError } from "../log-error.ts";
import { noAccount, type Platform, type Task, type Tasks } from "../platform.ts";
import type { NodeFiles } from "./files/files.ts";

type Run = (task: Task) => Promise<void>;

interface KeptTask extends Task {
  /** When one that is repeated was scheduled. It doesn't wait for a clock that was set back since, as by a thief. */
  since?: number;
}

/** A task that failed is tried again after so long at most. */
const patience = 15 * minute;
/**
 * The pause after the first failure of a task that is done once, such as a reminder that the desktop couldn't show yet. After each further one
 * it is three times as long.
 */
const firstPause = 5000;

/** Stores scheduled tasks, and runs each when it falls due through the handler that was given to `attend`. */
export class NodeTasks implements Tasks {
  #path: string;
  #tasks = new Map<string, KeptTask>();
  #timers = new Map<string, Timer>();
  #writes = new Serial();
  #accountRuns = new Serial();
  #briefRuns = new Serial();
  #otherRuns = new Serial();
  #attendant: Run | undefined;
  /** How long those that are done once have waited last. */
  readonly #pauses = new Map<string, number>();

  private constructor(
    private readonly files: NodeFiles,
    private readonly clock: Clock,
    private readonly log: Platform["log"],
  ) {
    this.#path = `${files.support}/tasks.json`;
  }

  static async open(files: NodeFiles, clock: Clock, log: Platform["log"]): Promise<NodeTasks> {
    const tasks = new NodeTasks(files, clock, log);
    if (await files.stat(tasks.#path)) {
      const text = new TextDecoder().decode(await files.read(tasks.#path));
      try {
        const stored: KeptTask[] = JSON.parse(text);
        tasks.#tasks = new Map(stored.map((task) => [nameOf(task), task]));
      } catch (error) {
        // A damaged list counts as an empty one: losing it is better than an application that doesn't start.
        logError(log, "tasks_unreadable", error);
      }
    }
    return tasks;
  }

  schedule(task: Task, { keepExisting = false } = {}): Promise<void> {
    const known = this.#tasks.get(nameOf(task));
    // A task that was set while the clock was ahead would wait for that day.
    if (keepExisting && known && known.at <= task.at + (task.every ?? 0)) return Promise.resolve();
    const kept = task.every === undefined ? task : { ...task, since: this.clock.now() };
    this.#tasks.set(nameOf(task), kept);
    this.#arm(kept);
    return this.#keep();
  }

  cancel(task: Pick<Task, "name" | "slot">): Promise<void> {
    this.#timers.get(nameOf(task))?.stop();
    return this.#tasks.delete(nameOf(task)) ? this.#keep() : Promise.resolve();
  }

  async cancelAll(slot: string): Promise<void> {
    const own = [...this.#tasks.values()].filter((task) => task.slot === slot);
    await Promise.all(own.map((task) => this.cancel(task)));
  }

  async attend(run: Run): Promise<void> {
    this.#attendant = run;
    for (const task of this.#tasks.values()) this.#arm(task);
  }

  /** Hands out nothing more; what is being done stays due. */
  async stop(): Promise<void> {
    this.#attendant = undefined;
    for (const timer of this.#timers.values()) timer.stop();
    await this.#writes.idle();
  }

  #arm(task: KeptTask): void {
    this.#timers.get(nameOf(task))?.stop();
    if (!this.#attendant) return;
    const ofAccount = task.isBrief ? this.#briefRuns : this.#accountRuns;
    const runs = task.slot === noAccount ? this.#otherRuns : ofAccount;
    const timer = this.clock.at(task.at, () => runs.run(() => this.#do(task)), task.since);
    this.#timers.set(nameOf(task), timer);
  }

  async #do(task: Task): Promise<void> {
    const still = () => this.#attendant && this.#tasks.get(nameOf(task)) === task;
    if (!still()) return;
    let wait = task.every;
    try {
      await this.#attendant?.(task);
      this.#pauses.delete(nameOf(task));
    } catch (error) {
      wait = Math.min(task.every ?? this.#nextPause(task), patience);
      // A task that was cut off, as by a window that came in, is taken up again.
      if ((error as Error).name !== "AbortError") logError(this.log, "task", error, { name: task.name });
    }
    if (!still()) return;
    const kept =
      wait === undefined ? this.cancel(task) : this.schedule({ ...task, at: this.clock.now() + wait });
    // Until the next start, it counts all the same.
    await kept.catch((error) => logError(this.log, "tasks_unsaved", error));
  }

  #nextPause(task: Task): number {
    const last = this.#pauses.get(nameOf(task));
    const pause = last === undefined ? firstPause : Math.min(last * 3, patience);
    this.#pauses.set(nameOf(task), pause);
    return pause;
  }

  #keep(): Promise<void> {
    return this.#writes.run(() =>
      this.files.write(this.#path, new TextEncoder().encode(JSON.stringify([...this.#tasks.values()]))),
    );
  }
}

function nameOf({ name, slot }: Pick<Task, "name" | "slot">): string {
  return `${slot}/${name}`;
}
