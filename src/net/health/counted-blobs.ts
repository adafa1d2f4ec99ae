/** The blobs whose last download the relay counted, since it wants to hear whether this device holds them. */
export class CountedBlobs {
  #ids = new Set<string>();

  note(id: string, headers: Record<string, string>): void {
    if (headers["x-vlm-count"] !== "1") {
      this.#ids.delete(id);
      return;
    }
    if (this.#ids.size > 4096) this.#ids.clear();
    this.#ids.add(id);
  }

  /** Whether the blob is one of them. It is removed from the list. */
  takeCounted(id: string): boolean {
    return this.#ids.delete(id);
  }
}
