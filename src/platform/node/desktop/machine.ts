import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { access, constants } from "node:fs/promises";
import { delimiter, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { minute } from "#core/durations.ts";
import { PlatformError } from "../../platform.ts";
import type { Command, Given } from "../systems/system.ts";
import { type Bus, BusConnection, BusObject, busPath } from "./bus.ts";

/** So long the computer may take over an answer, all ways together. */
const moment = 2000;

/** A way that hung rests for so long, so that whoever asks often isn't held up each time. */
const rest = minute;

/** An opener that starts the program itself may run as long as that does. One that fails exits within this time. */
const failsWithin = 3000;

/** An address book with a photo on each card can be this long. */
const longestOutput = 100_000_000;

/** One way to ask. It gives nothing, or fails, where the computer doesn't know it. */
export type Way<T> = ((machine: Machine, signal: AbortSignal) => Promise<T | undefined>) & {
  /** In milliseconds. */
  readonly patience?: number;
};

/** For a way that takes longer than a moment, as when the system asks the user. */
export function patiently<T>(patience: number, way: Way<T>): Way<T> {
  return Object.assign<Way<T>, { patience: number }>((machine, signal) => way(machine, signal), { patience });
}

/** What the computer has to offer beside files: its programs, and the services on its buses. */
export class Machine {
  readonly #resting = new WeakMap<object, number>();

  constructor(
    readonly env: NodeJS.ProcessEnv,
    /** Where the system's own files begin. */
    readonly root = "/",
    private readonly connections = new Map<Bus, Promise<BusConnection>>(),
    private readonly end?: AbortSignal,
  ) {}

  /** This computer for somebody who waits for its answers only until then. */
  until(end: AbortSignal): Machine {
    return new Machine(this.env, this.root, this.connections, end);
  }

  /**
   * Asks the computer. The first way that knows it counts; nothing where none does. Never fails, and gives up after two seconds,
   * unless a way takes longer.
   */
  async ask<T>(...ways: Way<T>[]): Promise<T | undefined> {
    const end = this.end ? [this.end] : [];
    const soon = within(moment, ...end);
    for (const way of ways) {
      const signal = way.patience ? within(way.patience, ...end) : soon;
      if (signal.aborted || performance.now() < (this.#resting.get(way) ?? 0)) continue;
      const asked = way(this, signal);
      const answer = await inTime(asked, signal);
      if (answer !== undefined) return answer;
      if (!soon.aborted || way.patience) continue;
      this.#resting.set(way, performance.now() + rest);
      // The program that was asked was only being started.
      asked.then((late) => late !== undefined && this.#resting.delete(way)).catch(() => {});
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
    // Trying to start a program costs far more than seeing that there is none. Windows adds the ends of their names itself.
    if (process.platform !== "win32" && !(await this.installed([[program]])))
      throw Object.assign(new Error(`this computer has no ${program}`), { code: "ENOENT" });
    const answer = promisify(execFile)(program, args, {
      env: { ...this.env, ...env },
      maxBuffer: longestOutput,
      signal,
    });
    // A program that ends without reading its input has nothing against that.
    answer.child.stdin?.on("error", () => {}).end(input);
    const { stdout } = await answer;
    return stdout.replace(/\r?\n$/, "");
  }

  /** The first of these commands whose program is there. */
  async installed(commands: readonly Command[]): Promise<Command | undefined> {
    const folders = (this.env.PATH ?? "").split(delimiter);
    for (const command of commands)
      for (const folder of folders) {
        const isThere = access(resolve(folder, command[0]), constants.X_OK).then(() => true);
        if (await isThere.catch(() => false)) return command;
      }
    return undefined;
  }

  /** Starts a program that goes on by itself. False when there is none, or it fails at once. */
  async start([program, ...args]: Command, good = [0]): Promise<boolean> {
    // Windows' file manager takes a quotation mark only where it expects one, which is inside an argument.
    const how = { env: this.env, windowsVerbatimArguments: program === "explorer" };
    // Detached, so that what it opens doesn't end with this program.
    const started = spawn(program, args, { ...how, stdio: "ignore", detached: true });
    started.unref();
    const [code] = await Promise.race([once(started, "exit"), sleep(failsWithin, [0])]).catch(() => []);
    return good.includes(code);
  }

  /** Lets go of the buses. The next question connects anew. */
  async close(): Promise<void> {
    const open = await Promise.allSettled(this.connections.values());
    for (const one of open) if (one.status === "fulfilled") one.value.close();
  }

  #connect(which: Bus): Promise<BusConnection> {
    const open = this.connections.get(which);
    if (open) return open;
    const path = busPath(which, this.env);
    const forget = () => void this.connections.delete(which);
    const opening = path
      ? BusConnection.open(path)
      : Promise.reject(new PlatformError("not-available", `this computer has no ${which} bus`));
    this.connections.set(which, opening);
    opening.then((connection) => connection.whenClosed(forget), forget);
    return opening;
  }
}

/** Aborted after this time, or with one of these. `AbortSignal.any` would forget an `AbortSignal.timeout` that nobody else holds. */
export function within(time: number, ...ends: AbortSignal[]): AbortSignal {
  const late = new AbortController();
  setTimeout(() => late.abort(), time).unref();
  return AbortSignal.any([late.signal, ...ends]);
}

async function inTime<T>(answer: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  const late = new Promise<undefined>((resolve) => {
    signal.addEventListener("abort", () => resolve(undefined), { once: true });
  });
  return Promise.race([answer.catch(() => undefined), late]);
}
