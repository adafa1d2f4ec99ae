import type { DiallerTable } from "../../build.ts";
import type { MessageStore } from "../../storage/message-store.ts";
import { type Clock, MachineClock } from "../clock.ts";
import {
  type Abilities,
  type Desk,
  type Device,
  type Notices,
  type Platform,
  PlatformError,
  type Remote,
} from "../platform.ts";
import { thisComputer } from "./device.ts";
import { NodeFiles } from "./files.ts";
import { NodeHttp } from "./http.ts";
import { JobThreads } from "./jobs.ts";
import { machineKey } from "./machine-key.ts";
import { NodeNet } from "./net.ts";
import { NodeSecrets } from "./secrets.ts";
import { NodeTasks } from "./tasks.ts";
import { Thread } from "./thread.ts";

export interface NodePlatformOptions {
  /** Everything of this Velmura lies in here. */
  folder: string;
  log: Platform["log"];
  clock?: Clock;
  dialler?: DiallerTable;
  keyRing?: boolean;
  /** Shows files to a window, where there is one. */
  link?: (path: string, contentType: string) => string;
}

/** The machine as one live application has it. All that was opened through it ends with `stop`. */
export class NodePlatform implements Platform {
  readonly can: Abilities = { notify: false, clipboard: false, share: false };
  readonly device: Device = thisComputer();
  readonly http: NodeHttp;
  readonly net: NodeNet;
  readonly jobs: JobThreads;
  readonly notices: Notices = { allowed: async () => false, show: noWindow, cancel: noWindow };
  readonly desk: Desk = { copy: noWindow, paste: noWindow, share: noWindow };
  readonly log: Platform["log"];
  #stores = new Map<string, Thread>();

  private constructor(
    readonly clock: Clock,
    readonly files: NodeFiles,
    readonly secrets: NodeSecrets,
    readonly tasks: NodeTasks,
    options: NodePlatformOptions,
  ) {
    this.log = options.log;
    this.net = new NodeNet(clock, options.dialler ?? {});
    this.http = new NodeHttp({ clock, files, net: this.net });
    this.jobs = new JobThreads(files.root, (error) => this.#threadFailed("jobs", error));
  }

  static async open(options: NodePlatformOptions): Promise<NodePlatform> {
    const clock = options.clock ?? machineClock(options.log);
    const files = new NodeFiles(options.folder, options.link);
    await files.prepare();
    const secrets = await NodeSecrets.open(files, await machineKey(files, options.keyRing ?? false));
    return new NodePlatform(clock, files, secrets, await NodeTasks.open(files, clock), options);
  }

  messageStore(slot: string): Remote<MessageStore> {
    let thread = this.#stores.get(slot);
    if (!thread?.running) {
      thread = new Thread("store-thread", { folder: this.files.support, slot }, (error) =>
        this.#threadFailed("message_store", error),
      );
      this.#stores.set(slot, thread);
    }
    return thread.link.remote("messageStore");
  }

  async stop(): Promise<void> {
    this.tasks.stop();
    await this.http.close();
    this.net.stop();
    await this.jobs.stop();
    for (const thread of this.#stores.values()) {
      await thread.link.remote<Remote<MessageStore>>("messageStore").close();
      await thread.stop();
    }
  }

  #threadFailed(thread: string, error: unknown): void {
    this.log("error", "thread", { thread, err: String(error) });
  }
}

export function machineClock(log: Platform["log"]): MachineClock {
  return new MachineClock(
    (ms, run) => {
      const timer = setTimeout(run, ms);
      return () => clearTimeout(timer);
    },
    (error) => log("error", "timer", { err: String(error) }),
  );
}

async function noWindow(): Promise<never> {
  throw new PlatformError("not-available", "there is no window");
}
