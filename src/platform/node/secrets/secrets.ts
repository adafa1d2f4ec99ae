import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { PlatformError, type Secrets } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";

const magic = Buffer.from("VLMS1");

type Change = [key: string, value: string | undefined];

/**
 * Keys and settings in one sealed file, written whole. Changes that come while it is being written share the next
 * write, so that a burst costs two. One that couldn't be written never counts, or a PIN that was refused might be
 * there after the next start.
 */
export class NodeSecrets implements Secrets {
  #path: string;
  /** The changes that wait for the next write, in order. */
  #changes: Change[] = [];
  #next: Promise<void> | undefined;
  #last: Promise<void> = Promise.resolve();

  private constructor(
    private readonly files: NodeFiles,
    private readonly key: Buffer,
    /** What is on disk. */
    private values: ReadonlyMap<string, string>,
  ) {
    this.#path = secretsPath(files);
  }

  static async open(files: NodeFiles, key: Buffer): Promise<NodeSecrets> {
    const exists = await files.stat(secretsPath(files));
    const values = exists ? unseal(key, await files.read(secretsPath(files))) : new Map<string, string>();
    return new NodeSecrets(files, key, values);
  }

  /** Reading waits for what was written before, or the next account could start with what the last one changed. */
  async readAll(): Promise<[string, string][]> {
    await this.idle();
    return [...this.values];
  }

  async read(key: string): Promise<string | undefined> {
    await this.idle();
    return this.values.get(key);
  }

  write(key: string, value: string): Promise<void> {
    return this.#change([key, value]);
  }

  remove(key: string): Promise<void> {
    return this.#change([key, undefined]);
  }

  /** When all that was written so far is on disk. */
  async idle(): Promise<void> {
    await this.#last.catch(() => {});
  }

  #change(change: Change): Promise<void> {
    this.#changes.push(change);
    this.#next ??= this.#last.catch(() => {}).then(() => this.#keep());
    this.#last = this.#next;
    return this.#next;
  }

  async #keep(): Promise<void> {
    const changes = this.#changes;
    this.#changes = [];
    this.#next = undefined;
    const values = new Map(this.values);
    let changed = false;
    for (const [key, value] of changes) {
      if (values.get(key) === value) continue;
      changed = true;
      if (value === undefined) values.delete(key);
      else values.set(key, value);
    }
    if (!changed) return;
    await this.files.write(this.#path, seal(this.key, values));
    this.values = values;
  }
}

export function secretsPath(files: NodeFiles): string {
  return `${files.support}/secrets`;
}

function seal(key: Buffer, values: Map<string, string>): Uint8Array {
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(magic);
  const sealed = [cipher.update(JSON.stringify([...values])), cipher.final()];
  return Buffer.concat([magic, nonce, ...sealed, cipher.getAuthTag()]);
}

function unseal(key: Buffer, file: Uint8Array): Map<string, string> {
  const nonce = file.subarray(magic.length, magic.length + 12);
  const cipher = createDecipheriv("aes-256-gcm", key, nonce).setAAD(magic).setAuthTag(file.subarray(-16));
  try {
    const text = Buffer.concat([cipher.update(file.subarray(magic.length + 12, -16)), cipher.final()]);
    return new Map(JSON.parse(text.toString()));
  } catch {
    throw new PlatformError("failed", "the stored keys can't be opened with this computer's key");
  }
}
