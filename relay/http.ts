/*
 * Turns an HTTP request into a call on the relay and writes the outcome back. The path picks a
 * route, the body is read whole under a size cap, the relay carries the call out, and the answer
 * leaves as JSON or as a stream of bytes. A thrown refusal becomes its own status and error code,
 * while other errors are reported to the relay and answered with 500.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { Answer, Call, type Calls, Routes } from "./calls.ts";
import { Refusal } from "./refusal.ts";
import type { Relay } from "./relay.ts";

/** Answers the calls that come over HTTP. */
export class HttpDoor {
  #routes: Routes;

  constructor(
    private readonly relay: Relay,
    groups: readonly Calls[],
  ) {
    this.#routes = new Routes(groups);
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = urlOf(request);
    try {
      const staged = this.relay.test?.staged(pathname);
      const answer = staged ?? (await this.#carryOut(request, pathname, searchParams));
      // By now the call has been carried out, so withholding the answer leaves its effects in
      // place.
      if (!this.relay.test?.withholds(pathname)) await send(response, answer);
    } catch (error) {
      if (error instanceof Refusal) {
        const { status, code, more, headers } = error;
        await send(response, new Answer(status, { error: code, ...more }, headers));
        return;
      }
      // Whoever asked has gone.
      if (!request.complete) return;
      // Reports no more than the first two parts of the path: GET /api/blobs/x becomes "GET
      // /api/blobs".
      this.relay.failed(`${request.method} ${pathname.split("/").slice(0, 3).join("/")}`, error);
      // Once the headers are out the status can't change, so cutting the connection is what shows
      // that the body is incomplete.
      if (response.headersSent) response.destroy();
      else await send(response, new Answer(500, { error: "failed" }));
    } finally {
      // What wasn't read would hold up whoever sends it.
      request.resume();
    }
  }

  async #carryOut(request: IncomingMessage, path: string, query: URLSearchParams): Promise<Answer> {
    const found = this.#routes.find(request.method ?? "", path);
    if (!found) throw new Refusal(404, "not_found");
    const bytes = await this.#read(request, path);
    const call = new Call(found.parts, query, request.headers, bytes);
    const answer = await this.relay.carryOut(() => found.run(call));
    return answer instanceof Answer ? answer : new Answer(200, answer);
  }

  /** Only who has a token may send much. */
  async #read(request: IncomingMessage, path: string): Promise<Uint8Array> {
    const { limits, rates, tokens } = this.relay;
    const token = tokens.of(request.headers);
    if (!token) rates.count(`open ${request.socket.remoteAddress}`, limits.openCallsPerMinute);
    const media = path.startsWith("/api/blobs") && token && tokens.find(token);
    // A file may come inside JSON, which makes it longer.
    const most = media ? limits.oneRequestBytes * 1.5 : limits.callBytes;
    const pieces: Buffer[] = [];
    let length = 0;
    // Leaving the loop early would otherwise destroy the request along with its socket, and the
    // 413 below could no longer be sent.
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      length += piece.length;
      if (length > most) throw new Refusal(413, "too_large", { max_bytes: limits.oneRequestBytes });
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  }
}

async function send(response: ServerResponse, { status, body, headers }: Answer): Promise<void> {
  if (Symbol.iterator in body) {
    response.writeHead(status, { "content-type": "application/octet-stream", ...headers });
    for (const piece of body as Iterable<Uint8Array>) {
      if (response.destroyed) return;
      // Waits for each piece to be written before taking the next, so a slow reader doesn't pile
      // them up in memory. A failed write resolves too, and the check above then ends the loop.
      await new Promise<void>((resolve) => response.write(piece, () => resolve()));
    }
    response.end();
    return;
  }
  response.writeHead(status, { "content-type": "application/json", ...headers });
  response.end(status === 204 ? undefined : JSON.stringify(body));
}

export function urlOf({ url = "/" }: IncomingMessage): URL {
  return URL.canParse(url, "http://relay") ? new URL(url, "http://relay") : new URL("http://relay/");
}
