import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { parentPort, Worker, workerData } from "node:worker_threads";
import { BridgeEnd, type Frame } from "../../bridge/bridge-end.ts";

/** The folder of this program, found the same way from its sources and from what was built. */
export const programFolder = (() => {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, "package.json"))) folder = dirname(folder);
  return folder;
})();

/** A thread of this process, with a bridge to what it offers. */
export class Thread {
  readonly bridge: BridgeEnd;
  running = true;
  #worker: Worker;

  constructor(
    name: "store-thread" | "rows-thread" | "job-thread" | "archive-thread",
    data: unknown,
    failed: (error: unknown) => void,
    ended = () => {},
  ) {
    this.#worker = new Worker(join(programFolder, "dist/node", `${name}.js`), { workerData: data });
    this.bridge = new BridgeEnd((frame) => this.#worker.postMessage(frame), failed);
    this.#worker.on("message", (frame: Frame) => this.bridge.receive(frame));
    this.#worker.on("error", failed);
    this.#worker.on("exit", () => {
      this.running = false;
      this.bridge.end();
      ended();
    });
  }

  async stop(): Promise<void> {
    this.bridge.end();
    await this.#worker.terminate();
  }
}

/** The other end, inside the thread: what it was started with, and its bridge. */
export function insideThread<Data>(): { data: Data; bridge: BridgeEnd } {
  const port = parentPort;
  if (!port) throw new Error("this file is the start of a thread");
  const bridge = new BridgeEnd(
    (frame) => port.postMessage(frame),
    (error) => {
      throw error;
    },
  );
  port.on("message", (frame: Frame) => bridge.receive(frame));
  return { data: workerData, bridge };
}
