import type { IncomingMessage, ServerResponse } from "node:http";
import { addAbortSignal } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { NodeFiles } from "#platform/node/files.ts";
import { type OpenFile, PlatformError } from "#platform/platform.ts";
import { everyAnswer, newSecret } from "./door.ts";

const personal = { ...everyAnswer, "cache-control": "no-store" };

/** Files that the open window shows, each under an address that nobody can guess. */
export class ShownFiles {
  #shown = new Map<string, { path: string; type: string }>();
  #names = new Map<string, string>();

  readonly addressOf = (path: string, contentType: string): string => {
    const asked = `${contentType} ${path}`;
    const name = this.#names.get(asked) ?? newSecret();
    this.#names.set(asked, name);
    // Only media types: anything else could run as a document with the rights of our page.
    const type = /^(image|audio|video)\/[\w.+-]+$/.test(contentType)
      ? contentType
      : "application/octet-stream";
    this.#shown.set(name, { path, type });
    return `/shown/${name}`;
  };

  async serve(files: NodeFiles, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const found = this.#shown.get(request.url?.slice("/shown/".length) ?? "");
    if (!found) throw new PlatformError("missing", "no such file");
    const file = await files.open(found.path, "read");
    try {
      const part = partOf(request.headers.range, file.size);
      const headers = {
        ...personal,
        "accept-ranges": "bytes",
        "content-type": found.type,
        "content-security-policy": "default-src 'none'; sandbox",
      };
      if (part === "none") {
        response.writeHead(416, { ...headers, "content-range": `bytes */${file.size}` }).end();
        return;
      }
      const [from, to] = part ?? [0, file.size - 1];
      response.writeHead(part ? 206 : 200, {
        ...headers,
        "content-length": to - from + 1,
        ...(part && { "content-range": `bytes ${from}-${to}/${file.size}` }),
      });
      await pipeline(pieces(file, from, to + 1), response);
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
    await files.replace(
      path,
      async (file) => {
        for await (const piece of addAbortSignal(files.late, request)) await file.writeFile(piece);
      },
      { exclusive: asked.has("exclusive") },
    );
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

async function* pieces(file: OpenFile, from: number, end: number): AsyncGenerator<Uint8Array> {
  const size = 1 << 20;
  for (let at = from; at < end; at += size) yield await file.read(at, Math.min(size, end - at));
}

/** The part that a player asks for; "none" when the file doesn't have it. */
export function partOf(
  range: string | undefined,
  size: number,
): [from: number, to: number] | "none" | undefined {
  const asked = /^bytes=(\d*)-(\d*)$/.exec(range ?? "");
  if (!asked || asked[0] === "bytes=-") return undefined;
  const [, first, last] = asked;
  const from = first ? Number(first) : Math.max(0, size - Number(last));
  const to = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return from <= to ? [from, to] : "none";
}
