import type { IncomingMessage, RequestListener } from "node:http";
import { createServer, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { type DiallerTable, localCallServer } from "#build";
import type { Relay, RelayOptions } from "../relay.ts";
import { ownSecret } from "../server/disk/own-secret.ts";
import { Answer, type Call, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { CallProcess } from "./call-process.ts";
import { type OwnCertificate, ownCertificate } from "./own-certificate.ts";
import { type Grant, isRoom, readToken, Tickets, type TokenKey, tokenFor } from "./tokens.ts";

export interface CallServerOptions {
  /** A call goes over the server from so many people on. */
  readonly from: number;
  /** Where applications on this computer find it by TLS; 0 takes a free port. */
  readonly port: number;
  /** "wss://relay.example.org", where something in front of the relay speaks TLS for it. */
  readonly url?: string | undefined;
  /** A LiveKit server that is to be used in place of the relay's own. */
  readonly service?: (TokenKey & { readonly url: string }) | undefined;
}

const lookEvery = 30_000;
/** Until those who came through the door have heard that it closes. */
const farewellMs = 500;

/** What a connection needs to be served: the relay's own handlers for requests and sockets. */
export interface Serving {
  request: RequestListener;
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/**
 * Forwards the sound and pictures of large calls, which it can't decode: their members seal every frame. It is the relay's own,
 * or a LiveKit server that the settings name.
 */
export class CallServer {
  readonly #tickets = new Tickets();
  #process: CallProcess | undefined;
  #options: CallServerOptions | undefined;
  #key: TokenKey | undefined;
  #answers = false;
  #door: Server | undefined;
  /** The door itself knows only those who still ask by HTTP. */
  readonly #atDoor = new Set<Duplex>();
  #certificate: OwnCertificate | undefined;
  #looks: { stop(): void } | undefined;

  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/call/ticket": (call) => {
      const url = this.#admit(call);
      const mint = `${url.replace(/^wss/, "https")}/api/call/mint`;
      return { mint, url, ticket: this.#tickets.issue(this.relay.clock.now()) };
    },

    "POST /api/call/mint": (call) => {
      const { clock } = this.relay;
      const room = call.body.text("room");
      if (!isRoom(room)) throw new Refusal(400, "bad_room");
      if (!this.#tickets.redeem(call.body.text("ticket"), clock.now())) throw new Refusal(403, "bad_ticket");
      return { token: this.#tokenFor(room) };
    },

    "GET /api/call/server": (call) => {
      const url = this.#admit(call);
      return { url, token: this.#tokenFor(call.query.get("room") ?? "") };
    },

    // Clients ask this when they were refused, to learn why.
    "GET /rtc/validate": (call) => new Answer(this.#grantOf(call.query) ? 200 : 401),
  };

  /** What somebody who joins the relay is told. Whoever comes through a proxy can't reach a server that is only known here. */
  offerTo(isOutside: boolean): { calls?: { server_from: number } } {
    return this.#urlFor(isOutside) && this.#options ? { calls: { server_from: this.#options.from } } : {};
  }

  /** How applications on this computer find the relay's own server. */
  get dialler(): DiallerTable {
    if (!this.#door || !this.#certificate) return {};
    const { port } = this.#door.address() as AddressInfo;
    return { [localCallServer.host]: { address: "127.0.0.1", port, ca: this.#certificate.cert } };
  }

  /** Where it can't run, the relay goes on without it. */
  async start(
    { callServer, folder, turnAddress, host = "127.0.0.1" }: RelayOptions,
    serving: Serving,
  ): Promise<void> {
    if (!callServer) return;
    this.#options = callServer;
    try {
      if (callServer.service) return this.#follow(callServer.service);
      this.#key = { name: "velmura", secret: await ownSecret(folder, "call-secret") };
      this.#certificate = await ownCertificate(folder);
      const door = createServer(this.#certificate, serving.request).on("upgrade", serving.upgrade);
      door.on("connection", (socket) => {
        this.#atDoor.add(socket);
        socket.once("close", () => this.#atDoor.delete(socket));
      });
      await new Promise<void>((resolve, reject) => {
        door.once("error", reject).listen(callServer.port, "127.0.0.1", resolve);
      });
      this.#door = door;
      this.#recallEarly();
      const orders = { reached: turnAddress ?? host, key: this.#key, limits: this.relay.limits };
      this.#process = new CallProcess(orders, (error) => this.relay.failed("call server", error));
      await this.#process.start();
    } catch (error) {
      this.relay.failed("call server", error);
    }
  }

  /** Lets the relay's own server serve a connection. False when there is none. */
  pass(request: IncomingMessage, raw: Duplex, head: Buffer): boolean {
    void this.#process?.pass(request, raw, head);
    return this.#process !== undefined;
  }

  async stop(): Promise<void> {
    this.#looks?.stop();
    this.#answers = false;
    this.#process?.stop();
    this.#process = undefined;
    const door = this.#door;
    this.#door = undefined;
    if (!door) return;
    const closed = new Promise((resolve) => door.close(resolve));
    door.closeAllConnections();
    await Promise.race([closed, sleep(farewellMs)]);
    for (const socket of this.#atDoor) socket.destroy();
    await closed;
  }

  /** Looks again and again whether the call server is there: somebody else's may come and go. */
  #follow(service: TokenKey & { readonly url: string }): void {
    this.#key = service;
    const look = async () => {
      const signal = AbortSignal.timeout(5000);
      const answer = await fetch(service.url.replace(/^wss/, "https"), { signal }).catch(() => undefined);
      const answered = this.#answers;
      this.#answers = answer?.ok === true;
      if (this.#answers && !answered) this.#recallEarly();
    };
    this.#looks = this.relay.clock.every(lookEvery, look);
    look();
  }

  /**
   * Has everybody join anew who joined before the call server was there: they could hold only small calls for as long as their connection
   * lasts.
   */
  #recallEarly(): void {
    for (const socket of this.relay.online.all)
      if (!socket.knowsCallServer && this.#urlFor(socket.isOutside)) socket.close();
  }

  #admit(call: Call): string {
    const { limits, rates, tokens } = this.relay;
    const { account } = tokens.caller(call);
    rates.count(`call tickets ${account}`, limits.callTicketsPerMinute);
    const url = this.#urlFor("x-forwarded-for" in call.headers);
    if (!url) throw new Refusal(503, "call_server_unavailable");
    return url;
  }

  #urlFor(isOutside: boolean): string | undefined {
    if (this.#answers) return this.#options?.service?.url;
    if (!this.#door) return undefined;
    return this.#options?.url ?? (isOutside ? undefined : `wss://${localCallServer.host}`);
  }

  #tokenFor(room: string): string {
    if (!this.#key || !isRoom(room)) throw new Refusal(400, "bad_room");
    return tokenFor(room, this.#key, this.relay.clock.now());
  }

  #grantOf(query: URLSearchParams): Grant | undefined {
    return this.#key && readToken(query.get("access_token") ?? "", this.#key, this.relay.clock.now());
  }
}
