import { existsSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { readJsonObject } from "#core/json.ts";
import { ed25519Sign } from "#crypto/primitives/ed25519.ts";
import type { KeyPair } from "#crypto/primitives/primitives.ts";

/** The folder that a relay or a web server serves, with the key that signs what goes into it. Paths are those of URLs. */
export class PublishedFolder {
  constructor(
    readonly folder: string,
    readonly key: KeyPair,
  ) {}

  sign(bytes: Uint8Array): Uint8Array {
    return ed25519Sign(bytes, this.key.secret);
  }

  /** Empty when nothing was published there yet. */
  async read(path: string): Promise<Record<string, unknown>> {
    const place = join(this.folder, path);
    return existsSync(place) ? readJsonFile(place) : {};
  }

  /** Renames the file into place, so that nobody downloads half of it. */
  async put(path: string, content: Uint8Array | string): Promise<void> {
    const place = join(this.folder, path);
    // The relay serves no name that begins with a dot.
    const fresh = join(dirname(place), `.${basename(place)}`);
    await mkdir(dirname(place), { recursive: true });
    await writeFile(fresh, content, { flush: true });
    await rename(fresh, place);
  }
}

export async function readJsonFile(file: string): Promise<Record<string, unknown>> {
  const content = readJsonObject(await readFile(file, "utf8"));
  if (!content) throw new Error(`${file} holds no JSON object.`);
  return content;
}
