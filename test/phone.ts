import { onTestFinished } from "vitest";
import type { TestRelay } from "../relay/relay.ts";
import type { AppState } from "../src/app/app-state.ts";
import { Program } from "../src/app/program.ts";
import { type Build, build } from "../src/build.ts";
import { pqKat } from "../src/crypto/pq-self-test.ts";
import { openEventLog } from "../src/platform/node/event-log.ts";
import { NodePlatform } from "../src/platform/node/node-platform.ts";
import type { Platform } from "../src/platform/platform.ts";
import { type EventLog, lineOf } from "../src/storage/event-log.ts";
import { TestClock } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import { startRelay } from "./relay.ts";

export interface PhoneOptions {
  build?: Partial<Build>;
  /** What a test puts in the place of the machine's own parts. */
  parts?: Partial<Platform>;
}

/** A whole application without a window, in a folder of its own. */
export class Phone {
  readonly log: string[] = [];
  #eventLog: EventLog | undefined;
  #machine: NodePlatform | undefined;
  #program: Program | undefined;

  constructor(
    readonly folder: string,
    readonly relay: TestRelay,
    readonly clock: TestClock,
    private readonly options: PhoneOptions,
  ) {}

  get program(): Program {
    if (!this.#program) throw new Error("this phone is off");
    return this.#program;
  }

  get app(): AppState {
    return this.program.app;
  }

  get platform(): Platform {
    return this.program.platform;
  }

  async start(): Promise<void> {
    const thisBuild = { ...build, relay: this.relay.url, ...this.options.build };
    const { clock, folder } = this;
    const eventLog = await openEventLog(folder, thisBuild, clock);
    void eventLog.follow((event) => this.log.push(lineOf(event)), new AbortController().signal);
    this.#eventLog = eventLog;
    this.#machine = await NodePlatform.open({ folder, clock, dialler: thisBuild.dialler, eventLog });
    const platform = { ...watched(this.#machine, this.clock), ...this.options.parts };
    this.#program = await Program.open(platform, thisBuild);
    await this.#program.start();
    await this.clock.settle();
  }

  async stop(): Promise<void> {
    await this.#program?.stop();
    await this.#machine?.stop();
    await this.#eventLog?.flush();
    this.#program = undefined;
    this.#machine = undefined;
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
  }
}

/** Phones that are on, with one relay and one clock between them. They end with the test. */
export async function phones(count: 1, options?: PhoneOptions): Promise<[Phone]>;
export async function phones(count: 2, options?: PhoneOptions): Promise<[Phone, Phone]>;
export async function phones(count: 3, options?: PhoneOptions): Promise<[Phone, Phone, Phone]>;
export async function phones(count: number, options?: PhoneOptions): Promise<Phone[]>;
export async function phones(count: number, options: PhoneOptions = {}): Promise<Phone[]> {
  // The clock doesn't see its vectors being loaded, and would move on before the phone is ready.
  await pqKat.run();
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder() });
  const made = Array.from({ length: count }, async () => {
    const phone = new Phone(await emptyFolder(), relay, clock, options);
    onTestFinished(async () => {
      await phone.stop();
      const faults = phone.log.filter((line) => /\[error\] (timer|thread|moment_)/.test(line));
      if (faults.length > 0) throw new Error(`faults that nobody waited for:\n${faults.join("\n")}`);
      const leaks = phone.log.filter((line) => /[\w+/=-]{32,}|\w@[\w-]+\.\w/.test(line));
      if (leaks.length > 0) throw new Error(`people or keys in the log:\n${leaks.join("\n")}`);
    });
    await phone.start();
    return phone;
  });
  return Promise.all(made);
}

/** The clock sees what Node does by itself. Threads of our own it has to be told of: their work always ends. */
function watched(machine: NodePlatform, clock: TestClock): Platform {
  const { can, device, files, secrets, http, net, jobs, tasks, notices, desk, pictures, front } = machine;
  const { log, eventLog } = machine;
  return {
    ...{ can, device, clock, files, secrets, http, net, tasks, notices, desk, pictures, front },
    ...{ log, eventLog },
    jobs: clock.watch(jobs),
    messageStore: (slot) => clock.watch(machine.messageStore(slot)),
  };
}
