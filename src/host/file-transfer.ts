/*
 * Moves the contents of files between the disk and a page over HTTP, without holding a whole file
 * in memory. ShownFiles hands out random addresses and later answers requests for them, in ranges
 * if asked. transferFile takes or gives one file whole, by the path in the query. Both read
 * through the generator at the end, and both close the file even when the page hangs up midway.
 */
import type { FileHandle } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { addAbortSignal } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { NodeFiles } from "#platform/node/files/files.ts";
import { type OpenFile, PlatformError } from "#platform/platform.ts";
import { personal, serveRange } from "./byte-ranges.ts";
import { newSecret } from "./door.ts";

/** Files that the open window shows, each under an address that nobody can guess. */
export class ShownFiles {
  #shown = new Map<string, { path: string; contentType: string }>();
  /**
   * The same path with the same type gets the same address again, so a page that asks twice can
   * reuse what it has.
   */
  #names = new Map<string, string>();

  readonly addressOf = (path: string, contentType: string): string => {
    const asked = `${contentType} ${path}`;
    const name = this.#names.get(asked) ?? newSecret();
    this.#names.set(asked, name);
    this.#shown.set(name, { path, contentType });
    return `/shown/${name}`;
  };

  async serve(files: NodeFiles, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const found = this.#shown.get(request.url?.slice("/shown/".length) ?? "");
    if (!found) throw new PlatformError("missing", "no such file");
    const file = await files.open(found.path, "read");
    try {
      // The last byte of a range is included, the end for pieces is not: bytes 2 to 4 become a
      // read from 2 to 5, three bytes long.
      const read = (first: number, last: number) => pieces(file, first, last + 1);
      await serveRange({ size: file.size, contentType: found.contentType, read }, request, response);
    } finally {
      await file.close();
    }
  }
}

/** Whole files go between page and host in one stream each. */
export async function transferFile(
  files: NodeFiles,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const asked = new URL(request.url ?? "", "http://localhost").searchParams;
  const path = asked.get("path") ?? "";
  if (request.method === "PUT") {
    const body = addAbortSignal(files.late, request);
    // When writing fails, leaving the loop would otherwise destroy the request, and with it the
    // connection that the answer needs.
    const pieces = body.iterator({ destroyOnReturn: false });
    const write = async (file: FileHandle) => {
      for await (const piece of pieces) await file.writeFile(piece);
    };
    const written = asked.has("fill")
      ? files.fill(path, pieces)
      : files.replace(path, write, { exclusive: asked.has("exclusive") });
    // A browser reads the answer only once it has sent all, so after a failure the rest is taken and dropped.
    await written.finally(() => body.resume());
    response.writeHead(204, personal).end();
    return;
  }
  const file = await files.open(path, "read");
  try {
    response.writeHead(200, {
      ...personal,
      "content-type": "application/octet-stream",
      "content-length": file.size,
    });
    await pipeline(pieces(file, 0, file.size), response);
  } finally {
    await file.close();
  }
}

/**
 * Reads one MiB at a time, and the next only when the receiver wants more. A file of 2,500,000
 * bytes comes in three pieces, the last with 402,848 bytes. An empty one yields none.
 */
async function* pieces(file: OpenFile, from: number, end: number): AsyncGenerator<Uint8Array> {
  const size = 1 << 20;
  for (let at = from; at < end; at += size) yield await file.read(at, Math.min(size, end - at));
}
