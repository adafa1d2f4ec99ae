import { createReadStream, createWriteStream, mkdirSync, readdirSync, rmSync } from "node:fs";
import { open, rm } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import { addressOf } from "../server/http.ts";
import { lastingValue } from "../server/lasting-values.ts";
import { Refusal } from "../server/refusal.ts";
import type { Store } from "../server/store.ts";
import { day, hour } from "../server/times.ts";
import type { Cloud } from "./cloud.ts";

export const partSize = 8 << 20;
const pieceSize = 256 << 10;
/** The next pieces of a part come while the last ones are written, and are then written together. */
const mostUnwritten = 1 << 20;
const linkPath = /^\/cloud\/(?:eu|in)\/files\/([\w-]{20})\.(\d+)\.(\d+)\.([\w-]{43})$/;

interface FileRow {
  readonly id: string;
  readonly region: string;
  readonly owner: string;
  readonly name: string;
  readonly size: number;
  readonly whole: number;
}

/**
 * The parts of backups, each in a file, and the links by which they come and go. A link says what it is good for, and has
 * the cloud's own seal on that, so that it needs no table.
 */
export class CloudFiles {
  /** Still being deleted. */
  #leaving = new Set<Promise<void>>();
  /** On their way from the system's memory to the disk. */
  #landing = new Set<Promise<void>>();

  constructor(
    private readonly cloud: Cloud,
    readonly folder: string,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#clearUp();
  }

  find(id: string): FileRow | undefined {
    return this.#store.get("SELECT * FROM backups WHERE id = ?", id);
  }

  /**
   * Takes one part of an upload, or gives a whole backup. It is relative to the address of the region. Devices ask for the
   * links of many parts at once, and over a slow line the last of them has its turn hours later.
   */
  linkTo({ id }: { id: string }, part = 0): string {
    const until = this.cloud.relay.clock.now() + (part > 0 ? day : hour);
    return `files/${id}.${part}.${until}.${this.#sealOf(id, part, until)}`;
  }

  /** Deletes a backup's files once nothing names them any more. */
  removeOf(id: string): void {
    const files = this.#filesOf(id);
    if (files.length > 0) this.#removeLater(files);
  }

  serves({ method, url = "" }: IncomingMessage): boolean {
    return (method === "GET" || method === "PUT") && /^\/cloud\/\w+\/files\//.test(url);
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { limits, rates } = this.cloud.relay;
    rates.count(`cloud files ${addressOf(request)}`, limits.callsPerMinute);
    const { backup, part } = this.#opened(request.url ?? "");
    if (request.method === "PUT" && part > 0 && !backup.whole) {
      const tag = await this.#take(request, backup, part);
      response.writeHead(200, { etag: tag }).end();
    } else if (request.method === "GET" && part === 0 && backup.whole) await this.#give(backup, response);
    else throw new Refusal(403, "bad_link");
  }

  /** An upload is done only once no power cut can take a part of it. */
  async ready(path: string): Promise<void> {
    if (/^\/cloud\/\w+\/v1\/done$/.test(path)) await Promise.all(this.#landing);
  }

  async stop(): Promise<void> {
    await Promise.all([...this.#leaving, ...this.#landing]);
  }

  get #store(): Store {
    return this.cloud.store;
  }

  #opened(url: string): { backup: FileRow; part: number } {
    const [, id = "", part = "", until = "", seal = ""] = linkPath.exec(url) ?? [];
    const isOurs = sameBytes(utf8(seal), utf8(this.#sealOf(id, Number(part), Number(until))));
    const backup = isOurs && Number(until) > this.cloud.relay.clock.now() ? this.find(id) : undefined;
    if (!backup) throw new Refusal(403, "bad_link");
    return { backup, part: Number(part) };
  }

  #sealOf(id: string, part: number, until: number): string {
    const secret = lastingValue(this.#store, "links", () => b64u(randomBytes(32)));
    return b64u(hmacSha256(utf8(secret), utf8(`${id}.${part}.${until}`)));
  }

  /** Gives the tag of what has come, which is the file's name. A part that comes again takes the place of the first. */
  async #take(request: IncomingMessage, { id, size }: FileRow, part: number): Promise<string> {
    const length = Math.min(partSize, size - (part - 1) * partSize);
    if (Number(request.headers["content-length"]) !== length) throw new Refusal(400, "bad_length");
    const file = b64u(randomBytes(15));
    const path = join(this.folder, file);
    try {
      await pipeline(
        request,
        createWriteStream(path, { flags: "wx", mode: 0o600, highWaterMark: mostUnwritten }),
      );
      this.#store.whole(() => this.#keep(id, part, file));
      // Whoever was told that a part has come doesn't send it again. Its bytes may still be on their way to the disk: the backup
      // counts only once "done" has waited for them.
      await this.#store.onDisk();
      this.#land(file);
      return `"${file}"`;
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
  }

  /** The sender needn't wait: the next part comes meanwhile. */
  #land(file: string): void {
    const landing = synced(join(this.folder, file))
      // Without the part, its backup can't be called whole.
      .catch(() => void this.#store.run("DELETE FROM parts WHERE file = ?", file))
      .finally(() => this.#landing.delete(landing));
    this.#landing.add(landing);
  }

  #keep(id: string, part: number, file: string): void {
    // It may have been given up, or finished, while this came.
    if (this.find(id)?.whole !== 0) throw new Refusal(403, "bad_link");
    const [before] = this.#store.all<{ file: string }>(
      "SELECT file FROM parts WHERE backup = ? AND n = ?",
      ...[id, part],
    );
    this.#store.run("INSERT OR REPLACE INTO parts VALUES (?, ?, ?)", id, part, file);
    if (before) this.#removeLater([before.file]);
  }

  async #give({ id, size }: FileRow, response: ServerResponse): Promise<void> {
    response.writeHead(200, { "content-type": "application/octet-stream", "content-length": size });
    try {
      for (const file of this.#filesOf(id))
        await pipeline(createReadStream(join(this.folder, file), { highWaterMark: pieceSize }), response, {
          end: false,
        });
      response.end();
    } catch {
      // Whoever asked has gone, or has deleted it meanwhile. Either way, what came must not pass for the whole.
      response.destroy();
    }
  }

  #filesOf(id: string): string[] {
    const files = this.#store.all<{ file: string }>("SELECT file FROM parts WHERE backup = ? ORDER BY n", id);
    return files.map(({ file }) => file);
  }

  #removeLater(files: readonly string[]): void {
    const leaving = this.#store
      .onDisk()
      .then(async () => {
        // What a fault has undone is still needed.
        const isNamed = (file: string) => this.#store.get("SELECT 1 FROM parts WHERE file = ?", file);
        for (const file of files) if (!isNamed(file)) await rm(join(this.folder, file), { force: true });
      })
      // The next start finds them.
      .catch(() => {})
      .finally(() => this.#leaving.delete(leaving));
    this.#leaving.add(leaving);
  }

  /** Deletes what no backup has: parts that were on their way when the relay ended. */
  #clearUp(): void {
    const known = new Set(
      this.#store.all<{ file: string }>("SELECT file FROM parts").map(({ file }) => file),
    );
    for (const file of readdirSync(this.folder)) if (!known.has(file)) rmSync(join(this.folder, file));
  }
}

async function synced(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
