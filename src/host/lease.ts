import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { WebSocket } from "ws";
import type { Build } from "#build";
import { Serial } from "#core/serial.ts";
import { BackOff } from "#net/channel/back-off.ts";
import { BridgeEnd } from "#platform/bridge/bridge-end.ts";
import type { Hold, HostClipboard } from "#platform/bridge/surface.ts";
import {
  type Admission,
  calledBack,
  type Insistence,
  pack,
  takenOver,
  unpack,
} from "#platform/bridge/wire.ts";
import { logError } from "#platform/log-error.ts";
import type { NodePlatform } from "#platform/node/node-platform.ts";
import { type Platform, PlatformError, type Task } from "#platform/platform.ts";
import { openTab, openUpi } from "./browser.ts";
import type { HostNotices } from "./desktop/host-notices.ts";
import { newSecret } from "./door.ts";
import { HandedFiles } from "./handed-files.ts";
import { WaitingForWindow } from "./waiting-for-window.ts";

/** So long the calls of a page may take to end, once all that it opened has ended. */
const longestFarewell = 1000;

/** Either a link or the paths of files. */
export interface Opened {
  readonly link?: string | undefined;
  readonly files: readonly string[];
}

/** A page that was let in, with the platform that was opened for it. */
interface Holder {
  key: string;
  platform: NodePlatform;
  bridge?: BridgeEnd;
  socket?: WebSocket;
  holdsUnkept?: boolean;
}

export interface LeaseOptions {
  build: Build;
  log: Platform["log"];
  notices: HostNotices;
  openPlatform: () => Promise<NodePlatform>;
  /**
   * Listens to the relay while no page holds the account, until it is told to stop. Where a window rests, `callBack` has that take
   * the account back, and gives false once it is gone.
   */
  listen?:
    | ((platform: NodePlatform, stop: AbortSignal, callBack: (() => boolean) | undefined) => Promise<void>)
    | undefined;
  /** Does what falls due while no page is there, until it is told to stop. */
  runTask: (platform: NodePlatform, task: Task, stop: AbortSignal) => Promise<void>;
}

/**
 * One account, one live application. A page holds it for as long as its connection lasts, and all that it
 * opened ends with it; in between, the host has it for work that falls due.
 */
export class Lease {
  #arrival = Promise.withResolvers<void>();
  readonly openedLinks = new WaitingForWindow<string>();
  readonly handedFiles = new HandedFiles();
  #holder: Holder | undefined;
  #alone: { platform: NodePlatform; stop: AbortController } | undefined;
  /** A locked window that has let go of the account, so that the host can do this task. */
  #resting: { socket: WebSocket; task: Task } | undefined;
  #turns = new Serial();
  #stopped = false;

  constructor(private readonly options: LeaseOptions) {}

  /** The platform of the page that holds the account. */
  get holding(): NodePlatform | undefined {
    return this.#holder?.platform;
  }

  /** Something would be lost with that page. */
  get holdsUnkept(): boolean {
    return this.#holder?.holdsUnkept ?? false;
  }

  /** Settles once the next page has come in. */
  get nextArrival(): Promise<void> {
    return this.#arrival.promise;
  }

  /** Whether a window is there. One that rests is there too, and comes back as soon as it is called. */
  get hasWindow(): boolean {
    return this.#holder !== undefined || this.#resting !== undefined;
  }

  /** Has a window that rests take the account back, which ends what the host is doing. Gives whether there is one. */
  callBack(): boolean {
    this.#resting?.socket.close(calledBack);
    return this.#resting !== undefined;
  }

  /** Hands the window what the user has opened outside it, now or once there is one. */
  open({ link, files }: Opened): void {
    if (link) this.openedLinks.add(link);
    this.handedFiles.add(files);
    if (link || files.length > 0) this.callBack();
  }

  /** Does the first work of the host. Nobody gets the account before this is done. */
  begin(work: () => Promise<void>): Promise<void> {
    return this.#turns.run(work);
  }

  /** Lets a page in, unless another one is there and this one doesn't insist enough. */
  async admit(insists?: Insistence): Promise<Admission | undefined> {
    if (!insists) await this.#leaving();
    return this.#turns.run(async () => {
      const mayEndOther = insists === "anyway" || (insists !== undefined && !this.holdsUnkept);
      if (this.#holder?.socket && !mayEndOther) return undefined;
      await this.#end(takenOver);
      await this.#endAlone();
      const platform = await this.options.openPlatform().catch((error) => {
        // The host's own work has just ended for this page.
        if (!wasRefused(error)) void this.restWhenPossible();
        throw error;
      });
      const holder: Holder = { key: newSecret(), platform };
      platform.clock.after(10_000, () => holder.socket ?? this.#release(holder));
      this.#holder = holder;
      const { can, device, files } = platform;
      const { documents, support } = files;
      return {
        key: holder.key,
        build: this.options.build,
        facts: { canInstall: can.install, device, files: { documents, support } },
      };
    });
  }

  /** The platform of the page that holds the account, if `shown` accepts that page's key. */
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
    const failed = (error: unknown) => logError(this.options.log, "bridge", error);
    const bridge = new BridgeEnd((frame) => socket.send(pack(frame)), failed);
    holder.socket = socket;
    holder.bridge = bridge;
    this.#arrival.resolve();
    this.#arrival = Promise.withResolvers();
    for (const kind of [
      "files",
      "exports",
      "backupFolders",
      "streams",
      "callServers",
      "computerSounds",
      "fingerReader",
      "geoClue",
      "modems",
      "secrets",
      "vault",
      "http",
      "net",
      "servers",
      "jobs",
      "archives",
      "tasks",
      "installer",
      "background",
      "doNotDisturb",
      "contacts",
      "power",
    ] as const) {
      bridge.offer(kind, platform[kind]);
    }
    bridge.offer("deepLinks", this.openedLinks);
    bridge.offer("handedFiles", this.handedFiles);
    bridge.offer("clipboard", {
      files: async () => this.handedFiles.lend(await platform.clipboard.files()),
    } satisfies HostClipboard);
    bridge.offer("hostNotices", this.options.notices);
    bridge.offer("browser", { openTab, openUpi });
    bridge.offer("messageStores", { of: platform.messageStore.bind(platform) });
    bridge.offer("rowFiles", { of: platform.rowFile.bind(platform) });
    bridge.offer("eventLog", platform.eventLog);
    bridge.offer("hold", {
      // Not awaited, since the end of the connection waits for its calls.
      rest: (task) => void this.#rest(holder, task),
      noteUnkept(holds) {
        holder.holdsUnkept = holds;
      },
    } satisfies Hold);
    socket.on("message", (data: Buffer) => {
      try {
        bridge.receive(unpack(data));
      } catch (error) {
        failed(error);
        socket.close(1003);
      }
    });
    socket.on("error", failed);
    socket.on("close", () => {
      if (this.#resting?.socket === socket) this.#resting = undefined;
      void this.#release(holder);
    });
  }

  async #rest(holder: Holder, task: Task): Promise<void> {
    try {
      await this.#turns.run(async () => {
        const { socket } = holder;
        // A window that was closed meanwhile can't be called back any more.
        if (this.#holder !== holder || !socket || socket.readyState !== socket.OPEN) return;
        this.#resting = { socket, task };
        await this.#end();
        await this.#beAlone();
        await this.#alone?.platform.tasks.schedule(task);
      });
    } catch (error) {
      logError(this.options.log, "lease", error);
      this.callBack();
    }
  }

  /** While no page holds the account, the host runs due tasks itself. */
  rest(): Promise<void> {
    return this.#turns.run(async () => {
      if (!this.#holder && !this.#alone) await this.#beAlone();
    });
  }

  /**
   * Does what `rest` does, and tries again while that fails: at a login, the system's key ring may come up later than this program. Where
   * the ring is closed, the system asks the user for its password. Once they have refused, they aren't asked again before they open a window.
   */
  async restWhenPossible(): Promise<void> {
    const backOff = new BackOff();
    for (;;) {
      try {
        return await this.rest();
      } catch (error) {
        logError(this.options.log, "lease", error);
        if (wasRefused(error)) return;
        await sleep(backOff.next({ slowly: true }).ms, undefined, { ref: false });
      }
    }
  }

  stop(): Promise<void> {
    return this.#turns.run(async () => {
      this.#stopped = true;
      this.#resting?.socket.close(1001);
      await this.#end(1001);
      await this.#endAlone();
    });
  }

  /** A page that is loaded again may ask to come in before its old connection is seen to end. */
  async #leaving(): Promise<void> {
    const socket = this.#holder?.socket;
    if (socket && socket.readyState !== socket.CLOSED)
      await Promise.race([once(socket, "close"), sleep(1000)]);
  }

  async #release(holder: Holder): Promise<void> {
    try {
      await this.#turns.run(async () => {
        if (this.#holder === holder) await this.#end();
      });
    } catch (error) {
      logError(this.options.log, "lease", error);
    }
    await this.restWhenPossible();
  }

  async #end(code?: number): Promise<void> {
    const holder = this.#holder;
    if (!holder) return;
    this.openedLinks.leave();
    this.handedFiles.leave();
    this.options.notices.taps.leave();
    try {
      const finished = holder.bridge?.finish();
      await holder.platform.stop();
      // A job that still runs waits for the system, or for a drive that has vanished.
      await Promise.race([finished, sleep(longestFarewell, undefined, { ref: false })]);
    } finally {
      if (holder.socket !== this.#resting?.socket) holder.socket?.close(code);
      this.#holder = undefined;
    }
  }

  async #beAlone(): Promise<void> {
    if (this.#stopped) return;
    const platform = await this.options.openPlatform();
    const stop = new AbortController();
    this.#alone = { platform, stop };
    await platform.tasks.attend(async (task) => {
      try {
        await this.options.runTask(platform, task, stop.signal);
      } finally {
        const awaited = this.#resting?.task;
        if (awaited?.name === task.name && awaited.slot === task.slot) this.callBack();
      }
    });
    void this.#listen(platform, stop.signal);
  }

  async #listen(platform: NodePlatform, stop: AbortSignal): Promise<void> {
    const backOff = new BackOff();
    while (!stop.aborted) {
      try {
        return await this.options.listen?.(platform, stop, this.#resting && (() => this.callBack()));
      } catch (error) {
        if (!stop.aborted) logError(this.options.log, "wake_line_fail", error);
      }
      await platform.clock.sleep(backOff.next({ slowly: true }).ms, stop).catch(() => {});
    }
  }

  /** Stops the host's own background work. A task that is cut off stays due, and the page runs it again. */
  async #endAlone(): Promise<void> {
    // The window that comes in may be this one, which has let go of its socket then.
    this.#resting?.socket.close(takenOver);
    this.#resting = undefined;
    this.#alone?.stop.abort();
    await this.#alone?.platform.stop();
    this.#alone = undefined;
  }
}

/** The user hasn't given the system the password of its key ring. */
function wasRefused(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "denied";
}
