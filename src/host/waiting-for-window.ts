/** What the user asked for elsewhere, such as a link that they opened. It waits here for a window. */
export class WaitingForWindow<Item> {
  #waiting: Item[] = [];
  #take: ((item: Item) => void) | undefined;

  add(item: Item): void {
    if (this.#take) this.#take(item);
    else this.#waiting.push(item);
  }

  async follow(take: (item: Item) => void): Promise<void> {
    this.#take = take;
    for (const item of this.#waiting.splice(0)) take(item);
  }

  /** The window is gone. */
  leave(): void {
    this.#take = undefined;
  }
}
