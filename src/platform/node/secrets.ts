/*
 * Keeps a map of strings in memory and its sealed copy in one file. `open` reads and unseals the
 * file, reads are answered from the map, and changes go to the map first and then through `#keep`
 * to disk. Writes run one after another, each with the whole map as it is when that write starts.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { PlatformError, type Secrets } from "../platform.ts";
import type { NodeFiles } from "./files.ts";

/**
 * Begins the file and is authenticated with it as additional data.
 */
const magic = Buffer.from("VLMS1");

/**
 * Keys and settings in one sealed file, written whole. Calls that come while it is being written share the
 * next write, so that a burst costs two.
 */
export class NodeSecrets implements Secrets {
  #path: string;
  /**
   * The write that hasn't begun yet, which further changes can still join.
   */
  #next: Promise<void> | undefined;
  #last: Promise<void> = Promise.resolve();
  /** Something changed that isn't on disk yet. */
  #unsaved = false;

  private constructor(
    private readonly files: NodeFiles,
    private readonly key: Buffer,
    private readonly values: Map<string, string>,
  ) {
    this.#path = secretsPath(files);
  }

  static async open(files: NodeFiles, key: Buffer): Promise<NodeSecrets> {
    const exists = await files.stat(secretsPath(files));
    const values = exists ? unseal(key, await files.read(secretsPath(files))) : new Map<string, string>();
    return new NodeSecrets(files, key, values);
  }

  async readAll(): Promise<[string, string][]> {
    return [...this.values];
  }

  async read(key: string): Promise<string | undefined> {
    return this.values.get(key);
  }

  /**
   * The value can be read at once. The promise tells when it is on disk, and rejects if that write
   * fails.
   */
  write(key: string, value: string): Promise<void> {
    this.values.set(key, value);
    return this.#keep();
  }

  remove(key: string): Promise<void> {
    // Removing what isn't there writes nothing, unless an earlier change still isn't on disk, as
    // after a failed write.
    return this.values.delete(key) || this.#unsaved ? this.#keep() : Promise.resolve();
  }

  /** When all that was written so far is on disk. */
  async idle(): Promise<void> {
    // Failures are left to those who called `write` or `remove`.
    await this.#last.catch(() => {});
  }

  #keep(): Promise<void> {
    this.#unsaved = true;
    // If A is being written when B and C come, B makes the next write and C gets the same promise:
    // three calls, two writes. A failed write doesn't stop the one after it.
    this.#next ??= this.#last
      .catch(() => {})
      .then(async () => {
        // Cleared before sealing, as a change from here on is no longer part of this write and
        // needs another.
        this.#next = undefined;
        this.#unsaved = false;
        try {
          await this.files.write(this.#path, seal(this.key, this.values));
        } catch (error) {
          this.#unsaved = true;
          throw error;
        }
      });
    this.#last = this.#next;
    return this.#next;
  }
}

export function secretsPath(files: NodeFiles): string {
  return `${files.support}/secrets`;
}

function seal(key: Buffer, values: Map<string, string>): Uint8Array {
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(magic);
  const sealed = [cipher.update(JSON.stringify([...values])), cipher.final()];
  // The order that `unseal` relies on: 6 bytes of `magic`, 12 of nonce, the text, 16 of tag. An
  // empty map is "[]", which makes 36 bytes.
  return Buffer.concat([magic, nonce, ...sealed, cipher.getAuthTag()]);
}

function unseal(key: Buffer, file: Uint8Array): Map<string, string> {
  const nonce = file.subarray(magic.length, magic.length + 12);
  const cipher = createDecipheriv("aes-256-gcm", key, nonce).setAAD(magic).setAuthTag(file.subarray(-16));
  // A wrong key and a changed file both show only at `final`, so they end in the same error.
  try {
    const text = Buffer.concat([cipher.update(file.subarray(magic.length + 12, -16)), cipher.final()]);
    return new Map(JSON.parse(text.toString()));
  } catch {
    throw new PlatformError("failed", "the stored keys can't be opened with this computer's key");
  }
}
