import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { PlatformError } from "../../platform.ts";
import type { Command, Given } from "../systems/system.ts";
import { type Bus, BusConnection, BusObject, busPath } from "./bus.ts";

/** So long the computer may take over an answer, all ways together. */
const moment = 2000;

/** One way to ask. It gives nothing, or fails, where the computer doesn't know it. */
type Way<T> = ((machine: Machine, signal: AbortSignal) => Promise<T | undefined>) & {
  /** In milliseconds. */
  readonly patience?: number;
};

/** For a way that takes longer than a moment, as when the system asks the user. */
export function patiently<T>(patience: number, way: Way<T>): Way<T> {
  return Object.assign<Way<T>, { patience: number }>((machine, signal) => way(machine, signal), { patience });
}

/** What the computer has to offer beside files: its programs, and the services on its buses. */
export class Machine {
  readonly #connections = new Map<Bus, Promise<BusConnection>>();

  constructor(readonly env: NodeJS.ProcessEnv) {}

  /**
   * Asks the computer. The first way that knows it counts; nothing where none does. Never fails, and gives up after two seconds,
   * unless a way takes longer.
   */
  async ask<T>(...ways: Way<T>[]): Promise<T | undefined> {
    const soon = AbortSignal.timeout(moment);
    for (const way of ways) {
      const signal = way.patience ? AbortSignal.timeout(way.patience) : soon;
      const answer = signal.aborted ? undefined : await inTime(way(this, signal), signal);
      if (answer !== undefined) return answer;
    }
    return undefined;
  }

  /** An object of a service on this bus. */
  bus(which: Bus, name: string, path: string, patience?: number): BusObject {
    return new BusObject(() => this.#connect(which), name, path, patience);
  }

  hasBus(which: Bus): boolean {
    return busPath(which, this.env) !== undefined;
  }

  /** Gives what the program prints. Fails when it does, or isn't there. */
  async run(
    [program, ...args]: Command,
    signal: AbortSignal,
    { input = "", env }: Given = {},
  ): Promise<string> {
    const answer = promisify(execFile)(program, args, { env: { ...this.env, ...env }, signal });
    // One that ends without reading it has nothing against that.
    answer.child.stdin?.on("error", () => {}).end(input);
    const { stdout } = await answer;
    return stdout.replace(/\r?\n$/, "");
  }

  /** Lets go of the buses. The next question connects anew. */
  async close(): Promise<void> {
    const open = await Promise.allSettled(this.#connections.values());
    for (const one of open) if (one.status === "fulfilled") one.value.close();
  }

  #connect(which: Bus): Promise<BusConnection> {
    const open = this.#connections.get(which);
    if (open) return open;
    const path = busPath(which, this.env);
    const forget = () => void this.#connections.delete(which);
    const opening = path
      ? BusConnection.open(path)
      : Promise.reject(new PlatformError("not-available", `this computer has no ${which} bus`));
    this.#connections.set(which, opening);
    opening.then((connection) => connection.whenClosed(forget), forget);
    return opening;
  }
}

async function inTime<T>(answer: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  const late = new Promise<undefined>((resolve) => {
    signal.addEventListener("abort", () => resolve(undefined), { once: true });
  });
  return Promise.race([answer.catch(() => undefined), late]);
}
