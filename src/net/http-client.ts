import type { Build } from "#build";
import { errorText, loggablePath } from "#platform/log-text.ts";
import {
  type HttpAnswer,
  type HttpClient,
  type HttpRequest,
  type OpenSocket,
  type Platform,
  PlatformError,
  type WebSocketRequest,
} from "#platform/platform.ts";
import { isThisComputer } from "./address.ts";
import { RelayDialler } from "./channel/relay-dialler.ts";
import { protocolHeader } from "./channel/relay-protocol.ts";
import { ask, type Reply } from "./exchange.ts";
import type { Reachability } from "./health/reachability.ts";

/**
 * The one way to the relay and to Velmura's other services: `program.http`, which is a new one for each account that is opened.
 * What an account asks of its relay has names of its own: `app.relay.revokeDevice(id)`.
 *
 *     const reply = await http.ask({ method: "GET", url: `${service}${pathOf`/packs/${id}`}` }, 10_000);
 *     if (reply.status === 200) show(reply.json);
 *
 * Any status is an answer. What fails is the way there, with a `PlatformError`: "timeout", "lookup", "reset",
 * "refused", "tls", or "aborted" by the request's `signal`. Bodies are bytes: `utf8(JSON.stringify(…))`.
 */
export class VelmuraHttp {
  #client: Promise<HttpClient> | undefined;

  private constructor(
    private readonly platform: Platform,
    private readonly dialler: RelayDialler,
  ) {}

  static of(platform: Platform, build: Build, reachability: Reachability): VelmuraHttp {
    return new VelmuraHttp(platform, new RelayDialler(platform, build, reachability));
  }

  /**
   * A client that finds its way in the same manner, with connections of its own. For requests that mustn't be known as the account's: over
   * one connection, the relay would see them beside its token.
   */
  apart(): VelmuraHttp {
    return new VelmuraHttp(this.platform, this.dialler);
  }

  /** The whole answer within so many milliseconds. */
  ask(request: HttpRequest, limit: number): Promise<Reply> {
    return ask(this, this.platform.clock, request, limit);
  }

  /** Gives the answer as soon as it begins. Without a signal or limits it waits for ever. */
  async send(request: HttpRequest): Promise<HttpAnswer> {
    const { clock, log } = this.platform;
    const { method } = request;
    const begin = clock.steady();
    const facts = () => ({ p: loggablePath(request.url), ms: Math.round(clock.steady() - begin) });
    const url = readUrl(request.url);
    try {
      refusePlain(url);
      const headers = { ...request.headers, "x-velmura-proto": protocolHeader };
      const answer = await (await this.#shared()).send({ ...request, headers });
      const length = answer.headers["content-length"];
      const { p, ms } = facts();
      log("http", method.toLowerCase(), { p, s: answer.status, ms, ...(length && { b: Number(length) }) });
      return answer;
    } catch (error) {
      log("http", "fail", { m: method, ...facts(), err: errorText(error) });
      throw error;
    }
  }

  /** Gives the link once the handshake is done; `signal` gives it up before. A refusal has its `status`. */
  async dialSocket(request: WebSocketRequest): Promise<OpenSocket> {
    refusePlain(readUrl(request.url));
    return (await this.#shared()).webSocket(request);
  }

  /** Where each host can be reached when its name can't be trusted. Replaces what was known before. */
  applyFrontends(frontends: ReadonlyMap<string, readonly string[]>): void {
    this.dialler.applyFrontends(frontends);
  }

  #shared(): Promise<HttpClient> {
    this.#client ??= this.platform.http.client({ dial: this.dialler.dial });
    return this.#client;
  }
}

/** People may type the address of a relay. */
function readUrl(text: string): URL {
  if (!URL.canParse(text)) throw new PlatformError("failed", "not an address of the web");
  return new URL(text);
}

/** Tokens travel in these requests, so they leave this computer only encrypted. */
function refusePlain({ protocol, hostname }: URL): void {
  if (/^(http|ws):$/.test(protocol) && !isThisComputer(hostname))
    throw new PlatformError("refused", `only an encrypted connection may leave this computer: ${hostname}`);
}
