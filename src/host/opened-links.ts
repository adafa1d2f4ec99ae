import type { DeepLinks } from "#platform/platform.ts";

/** Links that the user opened elsewhere. They wait here for a window. */
export class OpenedLinks implements DeepLinks {
  #waiting: string[] = [];
  #take: ((link: string) => void) | undefined;

  add(link: string): void {
    if (this.#take) this.#take(link);
    else this.#waiting.push(link);
  }

  async follow(take: (link: string) => void): Promise<void> {
    this.#take = take;
    for (const link of this.#waiting.splice(0)) take(link);
  }

  /** The window is gone. */
  leave(): void {
    this.#take = undefined;
  }
}
