const capacity = 5000;

/** The envelopes that were opened last, since the relay may bring one twice. */
export class WireSeen {
  #ids = new Set<string>();

  opened(id: string): void {
    this.#ids.add(id);
    if (this.#ids.size <= capacity) return;
    const [oldest] = this.#ids;
    this.#ids.delete(oldest as string);
  }

  wasOpened(id: string): boolean {
    return this.#ids.has(id);
  }

  get length(): number {
    return this.#ids.size;
  }
}
