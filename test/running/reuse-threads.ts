// Starting a thread costs as much as all the rest of a phone's start, and a phone has several. So in tests a thread
// that has ended waits for the next phone, and runs the same file once more. The threads of windows are not touched.

import { EventEmitter } from "node:events";
import { syncBuiltinESMExports } from "node:module";
import threads, { MessageChannel, type MessagePort, type WorkerOptions } from "node:worker_threads";

const { Worker } = threads;
const idle = new Map<string, threads.Worker[]>();

/** As much of a `Worker` as `Thread` uses. */
class ReusedWorker extends EventEmitter {
  #worker: threads.Worker;
  #port: MessagePort;
  #ended = false;
  #onError = (error: Error) => this.emit("error", error);
  #onExit = () => this.#end();

  constructor(
    private readonly file: string,
    workerData: unknown,
  ) {
    super();
    const { port1, port2 } = new MessageChannel();
    this.#port = port1.on("message", (message) => this.emit("message", message));
    this.#worker = idle.get(file)?.pop() ?? new Worker(new URL("reused-thread.js", import.meta.url));
    this.#worker.on("error", this.#onError).on("exit", this.#onExit).unref();
    this.#worker.postMessage({ file, workerData, parentPort: port2 }, [port2]);
  }

  postMessage(...message: Parameters<MessagePort["postMessage"]>): void {
    this.#port.postMessage(...message);
  }

  async terminate(): Promise<void> {
    if (this.#ended) return;
    this.#end();
    idle.set(this.file, [...(idle.get(this.file) ?? []), this.#worker]);
  }

  #end(): void {
    this.#ended = true;
    this.#worker.off("error", this.#onError).off("exit", this.#onExit);
    this.#port.removeAllListeners("message").close();
    this.emit("exit");
  }
}

threads.Worker = new Proxy(Worker, {
  construct: (_, [file, options]: [string, WorkerOptions?]) =>
    /-thread\.js$/.test(file) ? new ReusedWorker(file, options?.workerData) : new Worker(file, options),
});
syncBuiltinESMExports();
