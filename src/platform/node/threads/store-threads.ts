import { type Kind, surface } from "../../bridge/surface.ts";
import { Thread } from "./thread.ts";

type Call = readonly [name: string, args: unknown[]];
type Operations = Record<string, (...args: unknown[]) => Promise<unknown>>;

/** The databases of an account, and the threads in which they run. */
const threads = { messageStore: "store-thread", rowFile: "rows-thread" } as const;
export type Store = keyof typeof threads;

/** What a thread is told once, and the next one has to know too. The rest goes with the file that is open. */
const lasting = /^on[A-Z]/;
const ofOpenFile = /^(open|openStoreB|enableMirror|watchMessages)$/;

/**
 * A database in a thread beside its file. When the thread has ended by itself, the next call starts another, which opens the file
 * as it was.
 */
export class StoreThread {
  #thread: Thread;
  #told: Call[] = [];
  #isStopped = false;

  constructor(
    private readonly store: Store,
    private readonly data: unknown,
    private readonly failed: (error: unknown) => void,
  ) {
    this.#thread = this.#start();
  }

  remote<T>(): T {
    const names = Object.keys(surface[this.store satisfies Kind]);
    const calls = names.map((name) => [name, (...args: unknown[]) => this.#call([name, args])] as const);
    return Object.fromEntries(calls) as T;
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
    return new Thread(threads[this.store], this.data, this.failed);
  }

  #call(call: Call): Promise<unknown> {
    const [name] = call;
    if (!this.#thread.running && !this.#isStopped) {
      this.#thread = this.#start();
      // In the order in which they were made, and before this one.
      for (const told of this.#told) this.#pass(told).catch(this.failed);
    }
    if (name === "close") this.#told = this.#told.filter(([told]) => lasting.test(told));
    else if (lasting.test(name) || ofOpenFile.test(name))
      this.#told = [...this.#told.filter(([told]) => told !== name || name === "watchMessages"), call];
    return this.#pass(call);
  }

  #pass([name, args]: Call): Promise<unknown> {
    return this.#operations[name]?.(...args) ?? Promise.reject(new Error(`no ${name}`));
  }
}
