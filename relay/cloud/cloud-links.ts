import type { IncomingMessage } from "node:http";
import { day, hour } from "#core/durations.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import { lastingValue } from "../server/disk/lasting-values.ts";
import type { Store } from "../server/disk/store.ts";
import { Answer } from "../server/requests/calls.ts";
import { addressOf } from "../server/requests/http.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { Cloud } from "./cloud.ts";

export const partSize = 8 << 20;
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
 * The links by which parts of backups come and whole ones go. A link says what it is good for, and has the cloud's own seal
 * on that, so that it needs no table.
 */
export class CloudLinks {
  constructor(private readonly cloud: Cloud) {}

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

  serves({ method, url = "" }: IncomingMessage): boolean {
    return (method === "GET" || method === "PUT") && /^\/cloud\/\w+\/files\//.test(url);
  }

  async answer(request: IncomingMessage): Promise<Answer> {
    const { limits, rates } = this.cloud.relay;
    rates.count(`cloud files ${addressOf(request)}`, limits.callsPerMinute);
    const { backup, part } = this.#opened(request.url ?? "");
    if (request.method === "PUT" && part > 0 && !backup.whole)
      return new Answer(200, [], { etag: await this.#take(request, backup, part), "content-length": "0" });
    if (request.method === "GET" && part === 0 && backup.whole)
      return new Answer(200, this.#bytes(backup), { "content-length": `${backup.size}` });
    throw new Refusal(403, "bad_link");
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
    const { files, relay } = this.cloud;
    relay.disk.expectRoom(length);
    const file = await files.keep(request.iterator({ destroyOnReturn: false }));
    try {
      this.#store.whole(() => this.#keep(id, part, file.name));
      // Whoever was told that a part has come doesn't send it again.
      await this.#store.onDisk();
      return `"${file.name}"`;
    } finally {
      await files.drop([file]);
    }
  }

  #keep(id: string, part: number, file: string): void {
    // The upload may have been given up, or finished, while this part came.
    if (this.find(id)?.whole !== 0) throw new Refusal(403, "bad_link");
    this.#store.run("DELETE FROM parts WHERE backup = ? AND n = ?", id, part);
    this.#store.run("INSERT INTO parts (backup, n, file) VALUES (?, ?, ?)", id, part, file);
    this.#store.run("UPDATE backups SET asked = ? WHERE id = ?", this.cloud.relay.clock.now(), id);
    this.cloud.files.clear();
  }

  async *#bytes({ id, size }: FileRow): AsyncGenerator<Uint8Array> {
    const files = this.#store.all<{ file: string }>("SELECT file FROM parts WHERE backup = ? ORDER BY n", id);
    for (const [index, { file }] of files.entries())
      yield* this.cloud.files.read(file, 0, Math.min(partSize, size - index * partSize));
  }
}
