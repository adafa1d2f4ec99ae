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
  /** The part of that screen that it covers, in place of the whole: a tab of the public side. */
  area?: string | undefined;
  /** Belongs to the public side, and keeps the window in its colours. */
  isPublic?: boolean;
  /** A sheet or a question: what lies below stays in sight. */
  over?: boolean;
  /** Stays when the user goes back: only its own choices close it. */
  holds?: boolean;
  /** The user fills it in, and begins nothing else in its place meanwhile. */
  isForm?: boolean;
  /** The log mentions neither it nor what is opened above it. */
  isUnlogged?: boolean;
  /** What stands around it: the surface of a dialog or a sheet. */
  frame?: (page: ReactNode, close: () => void) => ReactNode;
}

export interface Page extends Required<Omit<PageOptions, "area">>, Pick<PageOptions, "area"> {
  readonly id: number;
  readonly View: ComponentType<PageProps<unknown>>;
  readonly props: object;
  readonly close: (answer?: unknown) => void;
  /** The user's own way out of it, which asks before a changed form is lost. */
  readonly leave: () => void;
  readonly settle: (answer?: unknown) => void;
}

/** A state within a screen, such as a selection, that the way back ends before it leaves anything. */
interface Step {
  readonly id: number;
  readonly layer: LayerName;
  readonly area: string | undefined;
  /** Closes the page that it is on. The state ends with that. */
  readonly leave: (() => void) | undefined;
  /** Without it, the way back does nothing for as long as the state lasts. */
  readonly undo: (() => void) | undefined;
}

/** Something on a page that can't be had again. */
interface Keeper {
  readonly layer?: LayerName;
  readonly area?: string | undefined;
  /** The way out of the page that it is on. */
  readonly leave?: (() => void) | undefined;
  /** Asks the user whether it may go with its page. Without it, the page has its own way to let it go. */
  readonly mayGo?: () => Promise<boolean>;
}

/**
 * The pages, sheets and questions that lie above the screens of the layers, the topmost last. Whoever opens one
 * gets a promise that settles once: with the answer, or with nothing when it was left in any other way.
 */
export class Pages extends Family {
  /** The open pages that cover the window, the topmost last. */
  stack: readonly Page[] = [];
  /** How many were opened so far. */
  opened = 0;
  /** The area that is in front. The way back leads through its pages, and leaves those of the others as they are. */
  area: string | undefined;
  #all: readonly Page[] = [];
  #steps: readonly Step[] = [];
  readonly #keepers = new Set<Keeper>();
  /** The ways out of pages that were closed. Their views are still there while they fade. */
  readonly #left = new WeakSet<() => void>();
  readonly #isOnOpenPage = ({ leave }: Keeper) => !leave || !this.#left.has(leave);
  #lastId = 0;

  /** How often the user can go back. */
  get depth(): number {
    return this.stack.length + this.inArea(this.area).length + this.#reachedSteps.length;
  }

  /** What the way back would end. */
  get top(): Page | Step | undefined {
    const page = this.stack.at(-1) ?? this.inArea(this.area).at(-1);
    const step = this.#reachedSteps.at(-1);
    if (!page || !step) return page ?? step;
    const above = layerOrder.indexOf(step.layer) - layerOrder.indexOf(page.layer);
    return (above === 0 ? step.id > page.id : above > 0) ? step : page;
  }

  /** The pages that cover this area, the topmost last. */
  inArea(area: string | undefined): readonly Page[] {
    return area === undefined ? [] : this.#all.filter((page) => page.area === area);
  }

  /** Nothing but the public side is on the screen of the main layer, whatever asks or tells something above it. */
  get isPublicOnly(): boolean {
    return this.stack.every(({ layer, over, isPublic }) => layer !== "main" || over || isPublic);
  }

  /** Says which area the user has in front of them, if any. */
  bringToFront(area: string | undefined): void {
    if (area === this.area) return;
    this.area = area;
    this.app.changed();
  }

  open<Props extends object, Answer = void>(
    View: ComponentType<Props & PageProps<Answer>>,
    props: Props,
    {
      layer = "main",
      area,
      isPublic = false,
      over = false,
      holds = false,
      isForm = false,
      isUnlogged = false,
      frame = (page) => page,
    }: PageOptions = {},
  ): { id: number; answer: Promise<Answer | undefined> } {
    const id = ++this.#lastId;
    this.opened++;
    const answer = new Promise<Answer | undefined>((resolve) => {
      // The account is closed: the page would never be shown, and its opener would wait for ever.
      if (this.app.ended.aborted) return resolve(undefined);
      const settle = (given?: unknown) => resolve(given as Answer | undefined);
      const close = (given?: unknown) => this.close(id, given);
      const leave = () => void this.#asked([page], close);
      const how = { layer, area, isPublic, over, holds, isForm, isUnlogged, frame };
      const page = { id, View: View as unknown as Page["View"], props, ...how, close, leave, settle };
      const height = layerOrder.indexOf(layer);
      this.#log("open", page, this.#all);
      const above = this.#all.findIndex((one) => layerOrder.indexOf(one.layer) > height);
      this.#set(this.#all.toSpliced(above < 0 ? this.#all.length : above, 0, page));
    });
    return { id, answer };
  }

  isOpen(View: unknown): boolean {
    return this.#all.some((page) => page.View === View);
  }

  /** Closes this page wherever it lies; the ones above it stay. */
  close(id: number, answer?: unknown): void {
    const page = this.#all.find((one) => one.id === id);
    if (!page) return;
    const left = this.#all.filter((one) => one !== page);
    if (page === topOf(page.layer, this.#all)) this.#log("close", page, left);
    this.#set(left);
    page.settle(answer);
  }

  /** Adds a state, such as a selection, that going back undoes. Returns a function that removes it again. */
  stepIn({ layer, area, leave }: Pick<Step, "layer" | "area" | "leave">, undo: Step["undo"]): () => void {
    const step = { id: ++this.#lastId, layer, area, leave, undo };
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
    } else if (top && !top.holds) {
      const isAsked = this.#questionOn([top]) !== undefined;
      top.leave();
      return !isAsked;
    } else return false;
    return true;
  }

  closeAll(): void {
    this.#leave(this.#all);
  }

  closeArea(area: string): void {
    this.#leave(this.inArea(area));
  }

  /** Whether something was written in this area that is kept nowhere else. */
  hasChanges(area: string): boolean {
    return this.#questionOn(this.inArea(area)) !== undefined;
  }

  /** For the user who wants to see what the area begins with. False when a page there can't be left, or they stay on it. */
  async backToStart(area: string): Promise<boolean> {
    const isHeld = this.#openSteps.some((step) => step.area === area && !step.undo);
    return !isHeld && this.#asked(this.inArea(area), () => this.closeArea(area));
  }

  /** For what can't be had again, such as a film that wasn't sent. It ends with its page, or with the function that this returns. */
  keep(keeper: Keeper = {}): () => void {
    this.#keepers.add(keeper);
    return () => void this.#keepers.delete(keeper);
  }

  /**
   * No notice or link may lead away from what is open. Those leave the other layers alone, and the areas, where pages wait. A form
   * that stands on no page, but on a tab of the home, waits there as well.
   */
  get isKept(): boolean {
    const wouldGo = ({ area, layer, leave, mayGo }: Keeper) =>
      !mayGo || (layer === "main" && area === undefined && leave !== undefined);
    return [...this.#keepers].some((keeper) => this.#isOnOpenPage(keeper) && wouldGo(keeper));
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
    if ([page, ...others].some(({ isUnlogged, layer }) => isUnlogged && layer === page.layer)) return;
    const other = topOf(page.layer, others);
    const place = { [event === "open" ? "from" : "to"]: other ? nameOf(other) : page.layer };
    this.app.program.platform.log("ui", event, { s: nameOf(page), ...place });
  }

  /** What asks the user before one of these pages is left. */
  #questionOn(pages: readonly Page[]): Keeper["mayGo"] {
    return [...this.#keepers].find(({ leave, mayGo }) => mayGo && pages.some((page) => page.leave === leave))
      ?.mayGo;
  }

  /** Closes what the user wants to leave, at once where nothing is lost with it. */
  async #asked(pages: readonly Page[], close: () => void): Promise<boolean> {
    const mayGo = this.#questionOn(pages);
    if (mayGo && !(await mayGo())) return false;
    close();
    return true;
  }

  #leave(pages: readonly Page[]): void {
    if (pages.length === 0) return;
    this.#set(this.#all.filter((page) => !pages.includes(page)));
    for (const page of pages) page.settle();
  }

  get #openSteps(): readonly Step[] {
    return this.#steps.filter(this.#isOnOpenPage);
  }

  get #reachedSteps(): readonly Step[] {
    return this.#openSteps.filter(({ area }) => area === undefined || area === this.area);
  }

  #set(pages: readonly Page[]): void {
    for (const page of this.#all) if (!pages.includes(page)) this.#left.add(page.leave);
    this.#all = pages;
    this.stack = pages.filter(({ area }) => area === undefined);
    this.app.changed();
  }
}

function topOf(layer: LayerName, stack: readonly Page[]): Page | undefined {
  return stack.findLast((page) => page.layer === layer);
}

function nameOf({ View }: Page): string {
  return View.displayName || View.name || "—";
}
