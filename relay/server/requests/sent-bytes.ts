import { once } from "node:events";
import type { ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { Refusal } from "./refusal.ts";

/** Sends each piece once the last one was taken, so that whoever doesn't read holds one alone. */
export async function sendBytes(
  response: ServerResponse,
  status: number,
  headers: Record<string, string>,
  bytes: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
): Promise<void> {
  const pieces = Readable.from(bytes, { objectMode: true, highWaterMark: 1 }).iterator();
  const done = new AbortController();
  const ended = once(response, "close", done).catch(() => {});
  try {
    // What can't be read at all is refused like anything else.
    let piece = await pieces.next();
    response.writeHead(status, { "content-type": "application/octet-stream", ...headers });
    for (; !piece.done && !response.destroyed && !response.socket?.destroyed; piece = await pieces.next()) {
      const taken = new Promise<void>((resolve) => response.write(piece.value, () => resolve()));
      await Promise.race([taken, ended]);
    }
    response.end();
  } catch (error) {
    if (!response.headersSent) throw error;
    // What came must not pass for the whole.
    response.destroy();
    if (!(error instanceof Refusal)) throw error;
  } finally {
    done.abort();
    await pieces.return?.();
  }
}
