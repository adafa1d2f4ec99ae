import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import type { Seekable } from "#platform/node/net/media-streams.ts";
import { shownType } from "#platform/shown-type.ts";
import { everyAnswer } from "./door.ts";

export const personal = { ...everyAnswer, "cache-control": "no-store" };

/** Answers a picture or a player of the page, with the part that it asks for. */
export async function serveRange(
  content: Seekable | undefined,
  { headers: { range }, method }: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const empty = (status: number, more = {}) =>
    void response.writeHead(status, { ...personal, ...more }).end();
  if (!content || (method !== "GET" && method !== "HEAD")) return empty(404);
  const { contentType, size } = content;
  const part = parseRange(range, size);
  if (range !== undefined && !part) return empty(416, { "content-range": `bytes */${size}` });
  const [first, last] = part ?? [0, size - 1];
  const status = part ? 206 : 200;
  const headers = {
    "accept-ranges": "bytes",
    "content-type": shownType(contentType),
    "content-security-policy": "default-src 'none'; sandbox",
    "content-length": last - first + 1,
    ...(part && { "content-range": `bytes ${first}-${last}/${size}` }),
  };
  if (method === "HEAD") return empty(status, headers);
  const pieces = content.read(first, last);
  // Once the head has left, a failure can only cut the answer short.
  const beginning = await pieces.next().catch(() => undefined);
  if (!beginning) return empty(502);
  response.writeHead(status, { ...personal, ...headers });
  if (!beginning.done) response.write(beginning.value);
  await pipeline(pieces, response);
}

/** The first of the ranges in a header, with both of its ends. Nothing when it can't be read, or lies outside. */
export function parseRange(
  header: string | undefined,
  size: number,
): [first: number, last: number] | undefined {
  const [, from, to] = /^bytes=\s*(\d*)-(\d*)\s*(?:,|$)/.exec(header ?? "") ?? [];
  if (!from && !to) return undefined;
  const first = from ? Number(from) : Math.max(0, size - Number(to));
  const last = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return first <= last ? [first, last] : undefined;
}
