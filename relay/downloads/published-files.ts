import { type FileHandle, lstat, open, realpath } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { programFolder } from "#platform/node/threads/thread.ts";
import { Refusal } from "../server/requests/refusal.ts";

const served = ["/downloads/", "/assets/media/beta/learn/"];
/** No escapes and no leading dot, so a path can't leave the folder or name a file that is still being written. */
const plainSegment = /^[A-Za-z0-9_-][A-Za-z0-9_.-]*$/;
const pieceSize = 256 << 10;
/** While a file was being sent, or just before. */
const brokenOff = new Set(["ERR_STREAM_PREMATURE_CLOSE", "ERR_STREAM_UNABLE_TO_PIPE"]);
const types: Record<string, string> = {
  ".json": "application/json",
  ".mp4": "video/mp4",
  ".webp": "image/webp",
};

/** The packs that come with every build, laid out like the folder of a relay's own. */
export const shippedFolder = join(programFolder, "dist/node/published");

/**
 * Serves releases, packs and videos from a folder that is laid out like the paths of the website, and what isn't there from a
 * second one. Anybody may ask, and nothing is kept about who did. Devices check the publisher's signature, so the relay needn't be
 * trusted.
 */
export class PublishedFiles {
  constructor(
    readonly folder: string,
    private readonly shipped?: string,
  ) {}

  serves({ method, url = "" }: IncomingMessage): boolean {
    return (method === "GET" || method === "HEAD") && served.some((start) => url.startsWith(start));
  }

  async send({ method, url = "", headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    const [path = ""] = url.split("?");
    const file = await this.#open(path.split("/").slice(1));
    if (!file) throw new Refusal(404, "not_found");
    try {
      const { size } = await file.stat();
      const range = /^bytes=(\d+)-$/.exec(headers.range ?? "");
      const start = Number(range?.[1] ?? 0);
      if (range && start >= size)
        throw new Refusal(416, "past_the_end", {}, { "content-range": `bytes */${size}` });
      response.writeHead(range ? 206 : 200, {
        "content-type": types[extname(path)] ?? "application/octet-stream",
        "content-length": size - start,
        "accept-ranges": "bytes",
        "x-content-type-options": "nosniff",
        ...(range && { "content-range": `bytes ${start}-${size - 1}/${size}` }),
      });
      if (method === "HEAD" || size === 0) return void response.end();
      // If the file grows meanwhile, what was announced still ends there: the next answer follows on the same connection.
      const end = size - 1;
      await pipeline(
        file.createReadStream({ start, end, autoClose: false, highWaterMark: pieceSize }),
        response,
      ).catch((error) => {
        // A download that the other side breaks off is no fault of the relay's.
        if (!brokenOff.has(error.code)) throw error;
      });
    } finally {
      await file.close();
    }
  }

  async #open(segments: string[]): Promise<FileHandle | undefined> {
    if (!segments.every((segment) => plainSegment.test(segment))) return undefined;
    const own = await openPlain(this.folder, segments).catch(() => undefined);
    return own ?? (this.shipped ? openPlain(this.shipped, segments).catch(() => undefined) : undefined);
  }
}

/** Only a plain file, with no symbolic link on the way to it. */
async function openPlain(folder: string, segments: string[]): Promise<FileHandle | undefined> {
  const place = join(await realpath(folder), ...segments);
  const isPlain = (await realpath(place)) === place && (await lstat(place)).isFile();
  return isPlain ? open(place) : undefined;
}
