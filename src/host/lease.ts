import type { WebSocket } from "ws";
import type { Build } from "../build.ts";
import { factsOf, Link } from "../platform/bridge/link.ts";
import { type Admission, pack, takenOver, unpack } from "../platform/bridge/wire.ts";
import type { Timer } from "../platform/clock.ts";
import type { NodePlatform } from "../platform/node/node-platform.ts";
import { Serial } from "../platform/serial.ts";
import { newSecret } from "./door.ts";

interface Holder {
  tab: string;
  key: string;
  platform: NodePlatform;
  link?: Link;
  socket?: WebSocket;
  lateness?: Timer;
}

/**
 * One account, one live application. A page holds it for as long as its connection lasts, and all that it
 * opened ends with it; in between, the host has it for work that falls due.
 */
export class Lease {
  wasHeld = false;
  #holder: Holder | undefined;
  #idle: NodePlatform | undefined;
  #turns = new Serial();

  constructor(
    private readonly build: Build,
    private readonly openPlatform: () => Promise<NodePlatform>,
    private readonly runTask: (platform: NodePlatform, name: string) => Promise<void>,
  ) {}

  /** The machine as the page that holds the account has it. */
  get holding(): NodePlatform | undefined {
    return this.#holder?.platform;
  }

  /** Lets a page in: at once when it is the same tab that comes back, else when nobody is there or it insists. */
  admit(tab: string, insists: boolean): Promise<Admission | undefined> {
    return this.#turns.run(async () => {
      if (this.#holder && this.#holder.tab !== tab && !insists) return undefined;
      await this.#end(this.#holder, takenOver);
      await this.#rest(false);
      const platform = await this.openPlatform();
      const holder: Holder = { tab, key: newSecret(), platform };
      holder.lateness = platform.clock.after(10_000, () => this.release(holder));
      this.#holder = holder;
      const facts = Object.fromEntries(
        (["can", "device", "files"] as const).map((kind) => [kind, factsOf(kind, platform[kind])]),
      );
      return { key: holder.key, build: this.build, facts };
    });
  }

  /** Whoever shows the key of the page that holds the account. */
  holds(shown: (key: string) => boolean): NodePlatform | undefined {
    return this.#holder && shown(this.#holder.key) ? this.#holder.platform : undefined;
  }

  connect(socket: WebSocket): void {
    const holder = this.#holder;
    if (!holder || holder.socket) {
      socket.terminate();
      return;
    }
    const { platform } = holder;
    holder.lateness?.stop();
    holder.socket = socket;
    this.wasHeld = true;
    const link = new Link(
      (frame) => socket.send(pack(frame)),
      (error) => platform.log("error", "bridge", { err: String(error) }),
    );
    holder.link = link;
    for (const kind of ["files", "secrets", "http", "net", "jobs", "tasks"] as const) {
      link.offer(kind, platform[kind]);
    }
    link.offer("messageStores", { of: (slot: string) => platform.messageStore(slot) });
    link.offer("journal", { log: platform.log });
    socket.on("message", (data: Buffer) => link.receive(unpack(data)));
    socket.on("error", (error) => platform.log("error", "bridge", { err: error.message }));
    socket.on("close", () => this.release(holder));
  }

  /** The host takes back what this page had. */
  release(holder: Holder): Promise<void> {
    return this.#turns.run(async () => {
      if (this.#holder !== holder) return;
      await this.#end(holder);
      await this.#rest(true);
    });
  }

  /** Between two pages the host does what falls due. */
  rest(): Promise<void> {
    return this.#turns.run(() => this.#rest(true));
  }

  stop(): Promise<void> {
    return this.#turns.run(async () => {
      await this.#end(this.#holder, 1001);
      await this.#rest(false);
    });
  }

  async #end(holder: Holder | undefined, code?: number): Promise<void> {
    if (!holder) return;
    holder.lateness?.stop();
    const finished = holder.link?.finish();
    await holder.platform.stop();
    await finished;
    holder.socket?.close(code);
    this.#holder = undefined;
  }

  async #rest(on: boolean): Promise<void> {
    if (!on) {
      await this.#idle?.stop();
      this.#idle = undefined;
    } else if (!this.#idle) {
      const platform = await this.openPlatform();
      this.#idle = platform;
      await platform.tasks.attend((name) => this.runTask(platform, name));
    }
  }
}
