import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { bridgeProtocol, longestFrame } from "#platform/bridge/wire.ts";
import { Desktop } from "#platform/node/desktop/desktop.ts";
import type { Machine } from "#platform/node/desktop/machine.ts";
import { NodePlatform, type NodePlatformOptions } from "#platform/node/node-platform.ts";
import { PlatformError, type PlatformErrorCode } from "#platform/platform.ts";
import { serveRange } from "./byte-ranges.ts";
import { DesktopNotices } from "./desktop/desktop-notices.ts";
import type { HostNotices, Ring } from "./desktop/host-notices.ts";
import { ringBy } from "./desktop/own-sounds.ts";
import { ToastNotices } from "./desktop/toast-notices.ts";
import { bearer, Door, everyAnswer, same } from "./door.ts";
import { ShownFiles, transferFile } from "./file-transfer.ts";
import type { HostInstaller } from "./installer/installer.ts";
import { Lease, type LeaseOptions } from "./lease.ts";
import { builtPage, livePage, type ServePage } from "./page-files.ts";

export interface HostOptions
  extends Pick<NodePlatformOptions, "desktop" | "folder" | "eventLog" | "keyRing" | "loginItem" | "ownRelay">,
    Pick<LeaseOptions, "build" | "listen" | "runTask"> {
  port: number;
  dev: boolean;
  installer?: HostInstaller | undefined;
  /** Links that begin with "velmura:" come to this one, and not to another of this user's. */
  opensLinks?: boolean | undefined;
  /** Nobody waits for this start, as at a login. What it needs may come up later. */
  unattended?: boolean;
  /** Opens a window. A host that was told to open none has no such function. */
  openWindow?: ((host: Host) => void) | undefined;
  /** The secret of the last start, if that one crashed or was updated. Its windows may use it to come back. */
  earlierSecret?: string | undefined;
  /** Like the application, a relay brings its files up to date, which an earlier build can't read then. */
  startRelay?: (() => Promise<void>) | undefined;
}

/** Of the paths of files that are opened at once. A command line can't be longer on any system. */
const longestList = 4_000_000;

/** The program on the computer that serves the page and does for it what a browser can't. */
export class Host {
  readonly door: Door;
  readonly lease: Lease;
  #servers: Server[] = [];
  #sockets = new WebSocketServer({
    noServer: true,
    maxPayload: longestFrame,
    perMessageDeflate: false,
    handleProtocols: () => bridgeProtocol,
  });
  #shown = new ShownFiles();
  readonly #notices: HostNotices;
  readonly #machine: Machine;

  #servePage: ServePage = (_, response) => reply(response, 503);

  private constructor(private readonly options: HostOptions) {
    const { build, eventLog, folder, installer, keyRing, listen, loginItem, ownRelay, runTask } = options;
    const desktop = options.desktop ?? Desktop.within(join(folder, "home"));
    const notices = this.#noticesOf(options, desktop);
    this.#machine = desktop.machine;
    this.#notices = notices;
    this.door = new Door(options.port, options.earlierSecret);
    const openPlatform = () => {
      this.#shown = new ShownFiles();
      const { addressOf } = this.#shown;
      const { dialler } = build;
      return NodePlatform.open({
        folder,
        eventLog,
        keyRing: keyRing ?? false,
        dialler,
        ownRelay,
        addressOf,
        installer,
        notices,
        desktop,
        loginItem,
      });
    };
    this.lease = new Lease({ build, log: eventLog.log, listen, notices, openPlatform, runTask });
  }

  #noticesOf({ eventLog: { log }, folder, opensLinks = false }: HostOptions, desktop: Desktop): HostNotices {
    const reveal = () => this.#reveal();
    const ring: Ring = (sound, stop) => ringBy({ desktop, folder, log }, sound, stop);
    return desktop.hasToasts && !desktop.machine.hasBus("session")
      ? new ToastNotices(desktop, log, opensLinks, reveal, ring)
      : new DesktopNotices(desktop.machine, reveal, ring);
  }

  /** When another program has the port, `isTaken` knows the error. */
  static async start(options: HostOptions): Promise<Host> {
    const host = new Host(options);
    await host.lease.begin(async () => {
      await host.#listen();
      const { port, dev, build } = options;
      host.#servePage = dev ? await livePage(port) : builtPage(port, build.testing);
      await options.startRelay?.();
      options.installer?.cameUp();
    });
    if (options.unattended) void host.lease.restWhenPossible();
    else await host.lease.rest();
    return host;
  }

  async stop(): Promise<void> {
    await this.lease.stop();
    await this.#notices.stop();
    await this.#machine.close();
    for (const server of this.#servers) {
      server.close();
      server.closeAllConnections();
    }
  }

  /** Opens a window unless a page is there, and gives whether it did. */
  #reveal(): boolean {
    const { openWindow } = this.options;
    this.lease.callBack();
    if (!openWindow || this.lease.hasWindow) return false;
    openWindow(this);
    return true;
  }

  /** Listens on both loopback addresses, or a stranger could answer on the one to which "localhost" leads first. */
  async #listen(): Promise<void> {
    for (const address of ["127.0.0.1", "::1"]) {
      const server = createServer((request, response) => this.#answer(request, response));
      server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
      try {
        await new Promise<void>((resolve, reject) => {
          server.once("error", reject).listen(this.options.port, address, resolve);
        });
      } catch (error) {
        if (address === "::1" && !isTaken(error)) continue;
        for (const open of this.#servers) open.close();
        throw error;
      }
      this.#servers.push(server);
    }
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (!this.door.admits(request)) return reply(response, 403);
      const path = request.url?.split("?")[0] ?? "/";
      const platform = this.lease.holds((key) => bearer(request, key));
      if (path.startsWith("/shown/")) {
        const { holding } = this.lease;
        if (holding) await this.#shown.serve(holding.files, request, response);
        else reply(response, 404);
      } else if (path.startsWith("/handed/")) {
        await this.lease.handedFiles.serve(request, response);
      } else if (path.startsWith("/stream/")) {
        await serveRange(this.lease.holding?.streams.at(path), request, response);
      } else if (path.startsWith("/call-server/")) {
        const status = await this.lease.holding?.callServers.ask(request.url ?? "");
        reply(response, status ?? 404);
      } else if (path === "/file") {
        if (platform) await transferFile(platform.files, request, response);
        else reply(response, 401);
      } else if (request.method === "POST") {
        await this.#admit(path, request, response);
      } else if (request.method === "GET" || request.method === "HEAD") {
        this.#servePage(request, response);
      } else reply(response, 405);
    } catch (error) {
      const failure = error instanceof PlatformError ? error : new PlatformError("failed", String(error));
      if (response.headersSent) response.destroy();
      else reply(response, statusOf(failure.code), { code: failure.code, message: failure.message });
    }
  }

  async #admit(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const asked = await bodyOf(request, this.door.knows(request) ? longestList : 1000);
    if (path === "/enter") {
      const secret = await this.door.trade(asked.ticket ?? "", request);
      return secret ? reply(response, 200, { secret }) : reply(response, 401);
    }
    if (path === "/prove")
      return reply(response, 200, { proofs: await this.door.prove(asked.challenge ?? "") });
    if (!this.door.knows(request)) return reply(response, 401);
    if (path === "/address") {
      if (asked.link && this.#notices.takesLink(asked.link))
        return reply(response, 200, { handedOver: true });
      const files: string[] = JSON.parse(asked.files ?? "[]");
      if (asked.window === "yes" && !asked.link && files.length === 0) this.#notices.noteStart();
      const isTaken = (asked.link !== undefined || files.length > 0) && this.lease.hasWindow;
      const handedOver = isTaken || (asked.window === "yes" && this.#reveal());
      this.lease.open({ link: asked.link, files });
      const address = this.door.newAddress({ inCommandLine: asked.window === "yes" });
      return reply(response, 200, { address, handedOver });
    }
    if (path !== "/lease") return reply(response, 404);
    const insists = (["unless-lost", "anyway"] as const).find((how) => how === asked.insists);
    const admission = await this.lease.admit(insists);
    const { holdsUnkept } = this.lease;
    return admission ? reply(response, 200, admission) : reply(response, 409, { holdsUnkept });
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The client may be gone before the refusal reaches it, and an unhandled socket error would end the process.
    socket.on("error", () => {});
    const key = request.headers["sec-websocket-protocol"]?.split(/, */)[1] ?? "";
    const isOurs = this.door.admits(request);
    if (isOurs && request.url?.startsWith("/call-server/")) {
      const sockets = this.lease.holding?.callServers;
      if (sockets) sockets.carry(request, socket, head);
      else socket.destroy();
      return;
    }
    const admitted = isOurs && request.url === "/bridge";
    if (!admitted || !this.lease.holds((expected) => same(key, expected))) {
      socket.end("HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n");
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (open: WebSocket) => this.lease.connect(open));
  }
}

/** Windows says EACCES of a port that a program has for itself alone, or that it keeps for virtual machines. */
export function isTaken(error: unknown): boolean {
  const { code = "", syscall } = error as NodeJS.ErrnoException;
  return syscall === "listen" && ["EACCES", "EADDRINUSE"].includes(code);
}

function reply(response: ServerResponse, status: number, body?: unknown): void {
  response.writeHead(status, {
    ...everyAnswer,
    "cache-control": "no-store",
    "content-type": "application/json",
  });
  response.end(body === undefined ? "{}" : JSON.stringify(body));
}

/** A small object of texts, as the page's first calls send it. */
async function bodyOf(
  request: IncomingMessage,
  longest: number,
): Promise<Record<string, string | undefined>> {
  let text = "";
  for await (const piece of request.setEncoding("utf8")) {
    text += piece;
    if (text.length > longest) throw new PlatformError("failed", "too long");
  }
  const body: unknown = text ? JSON.parse(text) : {};
  if (typeof body !== "object" || body === null) return {};
  return Object.fromEntries(Object.entries(body).filter(([, value]) => typeof value === "string"));
}

function statusOf(code: PlatformErrorCode): number {
  return { missing: 404, exists: 409, outside: 403, full: 507 }[code as string] ?? 500;
}
