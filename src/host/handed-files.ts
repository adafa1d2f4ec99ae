import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";
import type { HostHandedFiles, LentFiles } from "#platform/bridge/surface.ts";
import { PlatformError } from "#platform/platform.ts";
import { personal } from "./byte-ranges.ts";
import { newSecret } from "./door.ts";

/** Files that the user has opened with Velmura. Only their paths wait here, until a window with an open account takes them. */
export class HandedFiles implements HostHandedFiles {
  #waiting: string[] = [];
  #tell: (() => void) | undefined;
  /** What the window has taken, by the names under which it may read it. */
  readonly #taken = new Map<string, string>();

  add(paths: readonly string[]): void {
    this.#waiting.push(...paths);
    if (paths.length > 0) this.#tell?.();
  }

  async follow(tell: () => void): Promise<void> {
    this.#tell = tell;
    if (this.#waiting.length > 0) tell();
  }

  take(): Promise<LentFiles> {
    return this.lend(this.#waiting.splice(0));
  }

  /** Gives the window an address for each of these files of the user's. */
  async lend(paths: readonly string[]): Promise<LentFiles> {
    const files: LentFiles["files"] = [];
    let folders = 0;
    for (const path of paths) {
      const facts = await stat(path).catch(() => undefined);
      if (facts?.isDirectory()) folders++;
      // Anything else, such as a pipe, may never end.
      if (!facts?.isFile()) continue;
      const name = newSecret();
      this.#taken.set(name, path);
      files.push({ name: basename(path), size: facts.size, address: `/handed/${name}` });
    }
    return { files, folders };
  }

  /** The window is gone. */
  leave(): void {
    this.#tell = undefined;
    this.#taken.clear();
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = this.#taken.get(request.url?.slice("/handed/".length) ?? "");
    if (!path) throw new PlatformError("missing", "no such file");
    const { size } = await stat(path);
    response.writeHead(200, { ...personal, "content-length": size });
    await pipeline(createReadStream(path, { end: Math.max(size - 1, 0) }), response);
  }
}
