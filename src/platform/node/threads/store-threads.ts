import { threadEnded } from "#storage/history/report.ts";
import { standIn } from "../../bridge/stand-in.ts";
import { gives } from "../../bridge/surface.ts";
import { Thread } from "./thread.ts";

type Call = readonly [name: string, args: unknown[]];
type Operations = Record<string, (...args: unknown[]) => Promise<unknown>>;

/** The databases of an account, and the threads in which they run. */
const threads = { messageStore: "store-thread", rowFile: "rows-thread" } as const;
export type Store = keyof typeof threads;

/**
 * A database in a thread beside its file. When the thread has ended by itself, the next call starts another. That has to open the
 * file again, but whoever was listening goes on hearing.
 */
export class StoreThread {
  #thread: Thread;
  readonly #listening: Call[] = [];
  #isStopped = false;

  constructor(
    private readonly store: Store,
    private readonly data: unknown,
    private readonly failed: (error: unknown) => void,
  ) {
    this.#thread = this.#start();
  }

  remote<T extends object>(): T {
    return standIn((...call) => this.#call(call));
  }

  /** The thread may crash before it answers, which closes the file too. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    if (!this.#thread.running) return;
    await this.#operations.close?.().catch(() => {});
    await this.#thread.stop();
  }

  get #operations(): Operations {
    return this.#thread.bridge.remote<Operations>(this.store);
  }

  #start(): Thread {
    return new Thread(threads[this.store], this.data, this.failed, () => this.#ended());
  }

  #ended(): void {
    if (this.#isStopped) return;
    for (const [name, [tell]] of this.#listening)
      if (name === "onError") (tell as (operation: string, detail: string) => void)(threadEnded, this.store);
  }

  #call(call: Call): Promise<unknown> {
    if (!this.#thread.running && !this.#isStopped) {
      this.#thread = this.#start();
      for (const one of this.#listening) this.#pass(one).catch(this.failed);
    }
    if (gives(this.store, call[0]) === "kept") this.#listening.push(call);
    return this.#pass(call);
  }

  #pass([name, args]: Call): Promise<unknown> {
    return this.#operations[name]?.(...args) ?? Promise.reject(new Error(`no ${name}`));
  }
}
