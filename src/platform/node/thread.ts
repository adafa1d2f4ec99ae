import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { parentPort, Worker, workerData } from "node:worker_threads";
import { type Frame, Link } from "../bridge/link.ts";

/** The folder of this program, found the same way from its sources and from what was built. */
export const programFolder = (() => {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, "package.json"))) folder = dirname(folder);
  return folder;
})();

/** A thread of this process, with a link to what it offers. */
export class Thread {
  readonly link: Link;
  running = true;
  #worker: Worker;

  constructor(name: "store-thread" | "job-thread", data: unknown, failed: (error: unknown) => void) {
    this.#worker = new Worker(join(programFolder, "dist/node", `${name}.js`), { workerData: data });
    this.link = new Link((frame) => this.#worker.postMessage(frame), failed);
    this.#worker.on("message", (frame: Frame) => this.link.receive(frame));
    this.#worker.on("error", failed);
    this.#worker.on("exit", () => {
      this.running = false;
      this.link.end();
    });
  }

  async stop(): Promise<void> {
    this.link.end();
    await this.#worker.terminate();
  }
}

/** The other end, inside the thread: what it was started with, and its link. */
export function insideThread<Data>(): { data: Data; link: Link } {
  const port = parentPort;
  if (!port) throw new Error("this file is the start of a thread");
  const link = new Link(
    (frame) => port.postMessage(frame),
    (error) => {
      throw error;
    },
  );
  port.on("message", (frame: Frame) => link.receive(frame));
  return { data: workerData, link };
}
