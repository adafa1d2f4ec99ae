import type { IncomingMessage, ServerResponse } from "node:http";
import { finished } from "node:stream/promises";
import { inOwnNetwork } from "#platform/node/net/own-network.ts";
import { isOver, unlessOver } from "#platform/over.ts";
import type { Relay } from "../../relay.ts";
import type { Files, KeptFile } from "../disk/files.ts";
import { lineOf } from "../shares/lines.ts";
import type { Connection } from "../shares/shares.ts";
import { Answer, Call, type Calls, Routes } from "./calls.ts";
import { Refusal } from "./refusal.ts";
import { sendBytes } from "./sent-bytes.ts";

/** How large a body may be, and what somebody is told who brings more. */
export interface Room {
  readonly most: number;
  readonly refusal?: string;
  readonly upload?: Upload | undefined;
}

/** A call that brings files. They are kept before it runs, and go again when it doesn't name them. */
interface Upload {
  readonly files: Files;
  /** What of the call is a file. Without this the whole body is one, which is never in memory. */
  readonly filesIn?: (call: Call) => readonly Uint8Array[];
  /** Takes the file out of a body while that comes. The call gets the rest. */
  readonly cutOut?: (body: AsyncIterable<Uint8Array>, rest: Uint8Array[]) => AsyncIterable<Uint8Array>;
  /** All has come, or will not. */
  readonly end?: () => void;
}

/** Answers the calls that come over HTTP. */
export class HttpDoor {
  #routes: Routes;
  readonly #running = new Set<Promise<Answer>>();

  constructor(
    private readonly relay: Relay,
    groups: readonly Calls[],
  ) {
    this.#routes = new Routes(groups);
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const connection = this.relay.shares.connection(request.socket, addressOf(request));
    // Behind an unread answer on the same connection, its own would lie in memory or keep a file open.
    if (!response.socket) await connection.waits((go) => response.once("socket", go));
    await unlessOver(connection.turn(() => this.#answer(request, response, connection)));
  }

  /** Once all connections are closed, the calls that they had begun still come to their end. */
  async idle(): Promise<void> {
    await Promise.allSettled(this.#running);
  }

  async #answer(request: IncomingMessage, response: ServerResponse, connection: Connection): Promise<void> {
    const { pathname, searchParams } = urlOf(request);
    const { cloud, published } = this.relay;
    try {
      if (this.relay.test) await this.relay.test.released(pathname);
      const staged = this.relay.test?.staged(pathname, request.method);
      if (!staged && published.serves(request)) return await published.send(request, response);
      if (!staged && cloud.links.serves(request))
        return await send(response, await this.#run(cloud.links.answer(request)));
      const answer = staged ?? (await this.#run(this.#carryOut(request, pathname, searchParams, connection)));
      const withheld = this.relay.test?.withheld(pathname, request.method);
      if (!withheld) await send(response, answer);
      else if (withheld.status) response.writeHead(withheld.status).end("<h1>No answer from the server</h1>");
    } catch (error) {
      if (error instanceof Refusal) {
        const { status, code, more, headers } = error;
        await discardRest(request);
        await send(response, new Answer(status, { error: code, ...more }, headers));
        return;
      }
      // Whoever asked has gone.
      if (isOver(error) || error === request.errored || (request.destroyed && !request.complete)) return;
      this.relay.failed(`${request.method} ${pathname.split("/").slice(0, 3).join("/")}`, error);
      if (response.headersSent) return void response.destroy();
      await discardRest(request);
      await send(response, new Answer(500, { error: "failed" }));
    } finally {
      // Discard the unread body, or the client would hang while sending it.
      request.resume();
    }
  }

  async #run(call: Promise<Answer>): Promise<Answer> {
    this.#running.add(call);
    try {
      return await call;
    } finally {
      this.#running.delete(call);
    }
  }

  async #carryOut(
    request: IncomingMessage,
    path: string,
    query: URLSearchParams,
    connection: Connection,
  ): Promise<Answer> {
    const found = this.#routes.find(request.method ?? "", path);
    if (!found) throw new Refusal(404, "not_found");
    const room = this.#mayBring(request, path);
    const { cutOut, files, filesIn } = room.upload ?? {};
    const kept: KeptFile[] = [];
    const pieces: Buffer[] = [];
    const rest: Uint8Array[] = [];
    try {
      if (files && !filesIn) {
        const body = this.#upTo(request, room);
        kept.push(await files.keep(cutOut?.(body, rest) ?? body));
      } else await this.#read(request, room, pieces, connection);
      const bytes = Buffer.concat([...pieces, ...rest]);
      const call = new Call(found.parts, query, request.headers, bytes, addressOf(request), kept);
      // To find a large one in JSON takes time as well.
      const brought = filesIn && (await connection.turn(async () => filesIn(call)));
      for (const file of brought ?? []) if (files) kept.push(await files.keep([file]));
      const answer = await connection.turn(() => this.relay.carryOut(() => found.run(call)));
      return answer instanceof Answer ? answer : new Answer(200, answer);
    } finally {
      room.upload?.end?.();
      await files?.drop(kept);
      for (const piece of pieces) connection.held -= piece.length;
    }
  }

  /** The largest body that this request may have. Only files and what goes to the board may be large. */
  #mayBring(request: IncomingMessage, path: string): Room {
    const { blobs, board, limits, rates, tokens, zidure } = this.relay;
    const caller = tokens.find(tokens.of(request.headers) ?? "");
    // Counted by account and address, since a stolen device has a token too, and its owner has to be heard.
    rates.count(`calls ${caller?.account} ${addressOf(request)}`, limits.callsPerMinute);
    const method = request.method ?? "";
    if (path.startsWith("/api/blobs")) {
      // Whose token has ended gets a new one and tries again, but would give up a file that is "too large".
      tokens.caller(request);
      return blobs.admit(method, path, request);
    }
    const forUpload = zidure.admit(method, path, request);
    if (forUpload) return forUpload;
    return { most: board.admit(method, path, addressOf(request)) ?? limits.callBytes };
  }

  async #read(request: IncomingMessage, room: Room, pieces: Buffer[], connection: Connection): Promise<void> {
    for await (const piece of this.#upTo(request, room)) {
      pieces.push(piece);
      connection.held += piece.length;
    }
  }

  async *#upTo(request: IncomingMessage, { most, refusal = "too_large" }: Room): AsyncGenerator<Buffer> {
    let length = 0;
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      length += piece.length;
      if (length > most) throw new Refusal(413, refusal, { max_bytes: this.relay.limits.oneRequestBytes });
      yield piece;
    }
  }
}

/**
 * Until all of the body has come. Clients that are still sending may miss an answer, and a proxy that gets one early closes
 * their connection.
 */
async function discardRest(request: IncomingMessage): Promise<void> {
  await finished(request.resume()).catch(() => {});
}

/**
 * The line by which a client asks. A TLS proxy passes on its address in a header. It runs on the same machine, or in a
 * container, which has a private address.
 */
export function addressOf({ headers, socket }: Pick<IncomingMessage, "headers" | "socket">): string {
  const { remoteAddress = "" } = socket;
  const behind = `${headers["x-forwarded-for"] ?? ""}`.split(/[\s,]/).at(-1);
  return lineOf(behind && inOwnNetwork(remoteAddress) ? behind : remoteAddress);
}

async function send(response: ServerResponse, { status, body, headers }: Answer): Promise<void> {
  if (Symbol.iterator in body || Symbol.asyncIterator in body)
    return sendBytes(response, status, headers, body as AsyncIterable<Uint8Array>);
  response.writeHead(status, { "content-type": "application/json", ...headers });
  response.end(status === 204 ? undefined : JSON.stringify(body));
}

export function urlOf({ url = "/" }: IncomingMessage): URL {
  return URL.canParse(url, "http://relay") ? new URL(url, "http://relay") : new URL("http://relay/");
}
