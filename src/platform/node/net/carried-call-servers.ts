/*
 * Lets a page talk to its call server through a local address that stands for the server's URL.
 * Opening a server gives out such an address, which works until it is closed or everything is
 * stopped. A request is matched against the open addresses and one exact path, then either
 * answered with the server's status or turned into two WebSockets that pass messages both ways.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import type { CallServers } from "../../bridge/surface.ts";
import { type Http, type OpenStream, PlatformError } from "../../platform.ts";

/** Descriptions of a large call grow, but stay far below this. */
const longestMessage = 4_000_000;
const askLimit = 8000;

/** Carries what a page's calls say to their call server, and nothing else to nowhere else. */
export class CarriedCallServers implements CallServers {
  /** The servers, by the address that the page has for them. Nobody can guess it. */
  readonly #open = new Map<string, string>();
  readonly #sockets = new WebSocketServer({
    noServer: true,
    maxPayload: longestMessage,
    perMessageDeflate: false,
  });

  constructor(private readonly http: Http) {}

  async open(url: string): Promise<OpenStream> {
    if (!URL.canParse(url) || new URL(url).protocol !== "wss:")
      throw new PlatformError("refused", "a call server is reached only through TLS");
    const address = `/call-server/${randomBytes(16).toString("hex")}`;
    // Without its last slash, as the path that is added begins with one.
    this.#open.set(address, url.replace(/\/$/, ""));
    return { address, close: async () => void this.#open.delete(address) };
  }

  stop(): void {
    this.#open.clear();
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  /** Asks the server why it refused a token. The answer is its status alone. */
  async ask(asked: string): Promise<number> {
    const url = this.#urlOf(asked, "/rtc/validate")?.replace(/^wss/, "https");
    if (!url) return 404;
    const answer = await this.http.send({
      method: "GET",
      url,
      limits: { connect: askLimit, answer: askLimit },
    });
    await answer.close();
    return answer.status;
  }

  async carry(request: IncomingMessage, raw: Duplex, head: Buffer): Promise<void> {
    const refuse = (status: number) => raw.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\n\r\n`);
    const url = this.#urlOf(request.url ?? "", "/rtc");
    if (!url) return void refuse(404);
    let pass = (_: string | Uint8Array) => {};
    // The server is reached before the page is upgraded, so that a refusal can still go to the
    // page as a status; 502 stands for failures without one.
    const server = await this.http
      .webSocket({ url, limits: { connect: askLimit }, onMessage: (data) => pass(data) })
      .catch((error: PlatformError) => void refuse(error.status ?? 502));
    if (!server) return;
    raw.once("close", () => server.close().catch(() => {}));
    // The page may have left during the wait for the server. Its close event may be over by then,
    // and the listener above wouldn't hear it.
    if (raw.destroyed) return void server.close();
    this.#sockets.handleUpgrade(request, raw, head, (page) => {
      pass = (data) => page.send(data);
      page.on("error", () => page.terminate());
      page.on("message", (data: Buffer, isBinary) => {
        server.send(isBinary ? new Uint8Array(data) : data.toString()).catch(() => page.terminate());
      });
      server.closed().then(() => page.close());
    });
  }

  #urlOf(asked: string, wanted: string): string | undefined {
    // "/call-server/ab/rtc?x=1" gives "/call-server/ab", "/rtc" and "?x=1". Text that doesn't
    // match leaves an empty address, which is never in the map.
    const [, address = "", path, query = ""] = /^(\/call-server\/[0-9a-f]+)([^?]*)(\?.*)?$/.exec(asked) ?? [];
    const server = this.#open.get(address);
    return server !== undefined && path === wanted ? server + path + query : undefined;
  }
}
