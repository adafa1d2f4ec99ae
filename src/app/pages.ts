import type { ComponentType } from "react";
import { Family } from "./family.ts";

/** What a page is given: the way to close itself, with an answer for whoever opened it. */
export interface PageProps<Answer = void> {
  close: (answer?: Answer) => void;
}

export interface Page {
  readonly id: number;
  readonly view: ComponentType<PageProps<never>>;
  /** Stays when the user goes back: only its own choices close it. */
  readonly holds: boolean;
  readonly settle: (answer?: unknown) => void;
}

/**
 * The pages, sheets and questions that lie above the first screen, the newest on top. Whoever opens one gets a
 * promise that settles once: with the answer, or with nothing when it was left in any other way.
 */
export class Pages extends Family {
  stack: readonly Page[] = [];
  #lastId = 0;

  open<Answer = void>(
    view: ComponentType<PageProps<Answer>>,
    how: { holds?: boolean } = {},
  ): { id: number; answer: Promise<Answer | undefined> } {
    const id = ++this.#lastId;
    const answer = new Promise<Answer | undefined>((resolve) => {
      const settle = (given?: unknown) => resolve(given as Answer | undefined);
      this.#set([...this.stack, { id, view: view as Page["view"], holds: how.holds ?? false, settle }]);
    });
    return { id, answer };
  }

  /** Closes this page wherever it lies; the ones above it stay. */
  close(id: number, answer?: unknown): void {
    const page = this.stack.find((one) => one.id === id);
    if (!page) return;
    this.#set(this.stack.filter((one) => one !== page));
    page.settle(answer);
  }

  /** What the user's way back does. False when the page on top holds, or there is none. */
  back(): boolean {
    const top = this.stack.at(-1);
    if (!top || top.holds) return false;
    this.close(top.id);
    return true;
  }

  closeAll(): void {
    const left = this.stack;
    this.#set([]);
    for (const page of left) page.settle();
  }

  stop(): void {
    this.closeAll();
  }

  #set(stack: readonly Page[]): void {
    this.stack = stack;
    this.app.changed();
  }
}
