import type { Clock, Timer } from "../clock.ts";
import type { Tasks } from "../platform.ts";
import { Serial } from "../serial.ts";
import type { NodeFiles } from "./files.ts";

interface Task {
  name: string;
  at: number;
  every?: number;
}

type Run = (name: string) => Promise<void>;

/** Keeps what is to be done later, and hands it to whoever lives when it falls due. */
export class NodeTasks implements Tasks {
  #path: string;
  #tasks = new Map<string, Task>();
  #timers = new Map<string, Timer>();
  #writes = new Serial();
  #attendant: Run | undefined;

  private constructor(
    private readonly files: NodeFiles,
    private readonly clock: Clock,
  ) {
    this.#path = `${files.support}/tasks.json`;
  }

  static async open(files: NodeFiles, clock: Clock): Promise<NodeTasks> {
    const tasks = new NodeTasks(files, clock);
    if (await files.stat(tasks.#path)) {
      const stored: Task[] = JSON.parse(new TextDecoder().decode(await files.read(tasks.#path)));
      for (const task of stored) tasks.#tasks.set(task.name, task);
    }
    return tasks;
  }

  schedule(task: Task): Promise<void> {
    this.#tasks.set(task.name, task);
    this.#arm(task);
    return this.#keep();
  }

  cancel(name: string): Promise<void> {
    this.#timers.get(name)?.stop();
    this.#timers.delete(name);
    return this.#tasks.delete(name) ? this.#keep() : Promise.resolve();
  }

  async attend(run: Run | undefined): Promise<void> {
    this.#attendant = run;
    for (const task of this.#tasks.values()) this.#arm(task);
  }

  stop(): void {
    for (const timer of this.#timers.values()) timer.stop();
    this.#timers.clear();
  }

  #arm(task: Task): void {
    this.#timers.get(task.name)?.stop();
    if (!this.#attendant) return;
    const wait = Math.max(0, task.at - this.clock.now());
    this.#timers.set(
      task.name,
      this.clock.after(wait, () => this.#due(task)),
    );
  }

  async #due(task: Task): Promise<void> {
    // Left until it is done: what a crash interrupts runs again.
    await this.#attendant?.(task.name);
    if (this.#tasks.get(task.name) !== task) return;
    if (task.every === undefined) await this.cancel(task.name);
    else await this.schedule({ ...task, at: this.clock.now() + task.every });
  }

  #keep(): Promise<void> {
    return this.#writes.run(() =>
      this.files.write(this.#path, new TextEncoder().encode(JSON.stringify([...this.#tasks.values()]))),
    );
  }
}
