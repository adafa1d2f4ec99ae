import type { ComponentType, ReactNode } from "react";
import { Family } from "./family.ts";
import { type LayerName, layerOrder } from "./layer-order.ts";

/** What every page is given: the way to close itself, with an answer for whoever opened it. */
export interface PageProps<Answer = void> {
  close: (answer?: Answer) => void;
}

export interface PageOptions {
  /** The layer whose screen it covers. */
  layer?: LayerName;
  /** A sheet or a question: what lies below stays in sight. */
  over?: boolean;
  /** Stays when the user goes back: only its own choices close it. */
  holds?: boolean;
  /** What stands around it: the surface of a dialog or a sheet. */
  frame?: (page: ReactNode, close: () => void) => ReactNode;
}

export interface Page extends Required<PageOptions> {
  readonly id: number;
  readonly View: ComponentType<PageProps<unknown>>;
  readonly props: object;
  readonly close: (answer?: unknown) => void;
  readonly settle: (answer?: unknown) => void;
}

/** A state within a screen, such as a selection, that the way back ends before it leaves anything. */
interface Step {
  readonly id: number;
  readonly layer: LayerName;
  /** Without it, the way back does nothing for as long as the state lasts. */
  readonly undo: (() => void) | undefined;
}

/**
 * The pages, sheets and questions that lie above the screens of the layers, the topmost last. Whoever opens one
 * gets a promise that settles once: with the answer, or with nothing when it was left in any other way.
 */
export class Pages extends Family {
  stack: readonly Page[] = [];
  #steps: readonly Step[] = [];
  #lastId = 0;

  /** How often the user can go back. */
  get depth(): number {
    return this.stack.length + this.#steps.length;
  }

  /** What the way back would end. */
  get top(): Page | Step | undefined {
    const [page, step] = [this.stack.at(-1), this.#steps.at(-1)];
    if (!page || !step) return page ?? step;
    const above = layerOrder.indexOf(step.layer) - layerOrder.indexOf(page.layer);
    return (above === 0 ? step.id > page.id : above > 0) ? step : page;
  }

  open<Props extends object, Answer = void>(
    View: ComponentType<Props & PageProps<Answer>>,
    props: Props,
    { layer = "main", over = false, holds = false, frame = (page) => page }: PageOptions = {},
  ): { id: number; answer: Promise<Answer | undefined> } {
    const id = ++this.#lastId;
    const answer = new Promise<Answer | undefined>((resolve) => {
      // The account is closed: the page would never be shown, and its opener would wait for ever.
      if (this.app.ended.aborted) return resolve(undefined);
      const settle = (given?: unknown) => resolve(given as Answer | undefined);
      const close = (given?: unknown) => this.close(id, given);
      const how = { layer, over, holds, frame };
      const page = { id, View: View as unknown as Page["View"], props, ...how, close, settle };
      const height = layerOrder.indexOf(layer);
      this.#log("open", page, this.stack);
      const above = this.stack.findIndex((one) => layerOrder.indexOf(one.layer) > height);
      this.#set(this.stack.toSpliced(above < 0 ? this.stack.length : above, 0, page));
    });
    return { id, answer };
  }

  isOpen(View: unknown): boolean {
    return this.stack.some((page) => page.View === View);
  }

  /** Closes this page wherever it lies; the ones above it stay. */
  close(id: number, answer?: unknown): void {
    const page = this.stack.find((one) => one.id === id);
    if (!page) return;
    const left = this.stack.filter((one) => one !== page);
    if (page === topOf(page.layer, this.stack)) this.#log("close", page, left);
    this.#set(left);
    page.settle(answer);
  }

  /** Adds a state, such as a selection, that going back undoes. Returns a function that removes it again. */
  stepIn(layer: LayerName, undo: Step["undo"]): () => void {
    const step = { id: ++this.#lastId, layer, undo };
    this.#steps = [...this.#steps, step];
    this.app.changed();
    return () => this.#stepOut(step);
  }

  #stepOut(step: Step): void {
    this.#steps = this.#steps.filter((one) => one !== step);
    this.app.changed();
  }

  /** What the user's way back does. False when the page on top holds, or there is none. */
  back(): boolean {
    const { top } = this;
    if (top && "undo" in top) {
      if (!top.undo) return false;
      this.#stepOut(top);
      top.undo();
    } else if (top && !top.holds) this.close(top.id);
    else return false;
    return true;
  }

  closeAll(): void {
    this.#leave(this.stack);
  }

  /** Closes all pages of a layer that is no longer shown. */
  closeLayer(layer: LayerName): void {
    this.#leave(this.stack.filter((page) => page.layer === layer));
  }

  override stop(): void {
    this.closeAll();
  }

  /** Logs each opening and closing, so that a fault can be followed from screen to screen. */
  #log(event: "open" | "close", page: Page, others: readonly Page[]): void {
    const other = topOf(page.layer, others);
    const place = { [event === "open" ? "from" : "to"]: other ? nameOf(other) : page.layer };
    this.app.program.platform.log("ui", event, { s: nameOf(page), ...place });
  }

  #leave(pages: readonly Page[]): void {
    if (pages.length === 0) return;
    this.#set(this.stack.filter((page) => !pages.includes(page)));
    for (const page of pages) page.settle();
  }

  #set(stack: readonly Page[]): void {
    this.stack = stack;
    this.app.changed();
  }
}

function topOf(layer: LayerName, stack: readonly Page[]): Page | undefined {
  return stack.findLast((page) => page.layer === layer);
}

function nameOf({ View }: Page): string {
  return View.displayName || View.name || "—";
}
