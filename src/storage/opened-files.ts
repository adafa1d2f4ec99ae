/** The plain bytes of the files that were opened last. They are only ever in memory. */
export class OpenedFiles {
  /** Counts invalidations. A read that began before this changed may have stale bytes, and must not be cached. */
  changes = 0;
  /** The one that was used last comes last. */
  #files = new Map<string, { key: string; bytes: Uint8Array }>();
  #size = 0;

  constructor(
    private readonly mostFiles = 24,
    private readonly mostBytes = 48 << 20,
  ) {}

  /** The key has to match too, since a file that was written anew has another one. */
  get(path: string, key: string): Uint8Array | undefined {
    const file = this.#files.get(path);
    if (file?.key !== key) return undefined;
    this.#files.delete(path);
    this.#files.set(path, file);
    return file.bytes;
  }

  put(path: string, key: string, bytes: Uint8Array): void {
    if (bytes.length > this.mostBytes) return;
    this.#drop(path);
    this.#files.set(path, { key, bytes });
    this.#size += bytes.length;
    for (const oldest of this.#files.keys()) {
      if (this.#files.size <= this.mostFiles && this.#size <= this.mostBytes) break;
      this.#drop(oldest);
    }
  }

  evict(path: string): void {
    this.changes++;
    this.#drop(path);
  }

  clear(): void {
    this.changes++;
    this.#files.clear();
    this.#size = 0;
  }

  #drop(path: string): void {
    this.#size -= this.#files.get(path)?.bytes.length ?? 0;
    this.#files.delete(path);
  }
}
