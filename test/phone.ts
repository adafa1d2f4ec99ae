import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { Relay } from "../relay/relay.ts";
import type { AppState } from "../src/app/app-state.ts";
import { Program } from "../src/app/program.ts";
import { build } from "../src/build.ts";
import { logLine } from "../src/platform/node/log.ts";
import { NodePlatform } from "../src/platform/node/node-platform.ts";
import type { Platform } from "../src/platform/platform.ts";
import { TestClock } from "./clock.ts";

/** A whole application without a window, in a folder of its own. */
export class Phone {
  readonly log: string[] = [];
  #machine: NodePlatform | undefined;
  #program: Program | undefined;

  constructor(
    readonly folder: string,
    readonly relay: Relay,
    readonly clock: TestClock,
  ) {}

  get app(): AppState {
    if (!this.#program) throw new Error("this phone is off");
    return this.#program.app;
  }

  get platform(): Platform {
    return this.app.program.platform;
  }

  async start(): Promise<void> {
    this.#machine = await NodePlatform.open({
      folder: this.folder,
      clock: this.clock,
      log: (category, event, fields) => this.log.push(logLine(category, event, fields)),
    });
    this.#program = new Program(watched(this.#machine, this.clock), { ...build, relay: this.relay.url });
    await this.#program.start();
  }

  async stop(): Promise<void> {
    await this.#program?.stop();
    await this.#machine?.stop();
    this.#program = undefined;
    this.#machine = undefined;
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
  }
}

/** Phones that are on, with one relay and one clock between them. They end with the test. */
export async function phones(count: number): Promise<Phone[]> {
  const clock = new TestClock();
  const relay = await Relay.start(0);
  onTestFinished(() => relay.stop());
  const made = Array.from({ length: count }, async () => {
    const phone = new Phone(await mkdtemp(join(tmpdir(), "velmura-phone-")), relay, clock);
    onTestFinished(async () => {
      await phone.stop();
      await rm(phone.folder, { recursive: true });
    });
    await phone.start();
    return phone;
  });
  return Promise.all(made);
}

/** Work on files, keys and the history always ends by itself, so the clock waits for it. */
function watched(machine: NodePlatform, clock: TestClock): Platform {
  return {
    can: machine.can,
    device: machine.device,
    clock,
    files: clock.watch(machine.files),
    secrets: clock.watch(machine.secrets),
    http: machine.http,
    net: machine.net,
    jobs: clock.watch(machine.jobs),
    tasks: clock.watch(machine.tasks),
    notices: machine.notices,
    desk: machine.desk,
    messageStore: (slot) => clock.watch(machine.messageStore(slot)),
    log: machine.log,
  };
}
