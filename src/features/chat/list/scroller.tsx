import { createRef } from "react";
import { flushSync } from "react-dom";
import { type DisplayRow, rowKey } from "#records/media/media-album.ts";
import type { ListView, Position } from "./list-place.ts";
import { RowLayout, type Span } from "./row-layout.ts";

/** How much is drawn above and below what is in sight. */
const reserve = 600;
/** Whoever is this near to the newest end stays at it. */
const atEnd = 2;
/** Where a jump puts its row: 0 is the lower edge, 1 the upper. */
const alignment = 0.35;
/** Whoever marks text in more rows than this loses the mark, as the browser takes long to scroll with it. */
const mostMarked = 500;

/** The rows of one drawing. */
export interface Drawing extends Span {
  rows: readonly DisplayRow[];
  keys: readonly string[];
  /** The lowest row in sight. */
  lowest: number;
}

/**
 * Decides which rows are drawn, measures them, and keeps the reader's place when they change. The box scrolls from
 * its lower end, so the browser itself stays at the newest message, and only changes below the reader need
 * correcting. Setting the scroll position or the content's height interrupts wheel scrolling, so the spacers above
 * and below the drawn rows absorb corrections where they can.
 */
export class Scroller implements ListView {
  readonly box = createRef<HTMLDivElement>();
  readonly content = createRef<HTMLDivElement>();
  readonly rows = createRef<HTMLUListElement>();
  readonly foot = createRef<HTMLDivElement>();
  readonly #layout = new RowLayout();
  #drawn: Drawing = { rows: [], keys: [], from: 0, to: 0, above: 0, below: 0, lowest: 0 };
  #places: ReadonlySet<number> = new Set();
  /** From the newest end, as it was last seen. */
  #offset = 0;
  #height = window.innerHeight;
  /** The fraction of a pixel left over by the last correction, since the browser scrolls by whole pixels. */
  #rest = 0;
  /** The corrections absorbed by the lower spacer: its height beyond that of the rows which it stands for. */
  #slack = 0;
  #contentHeight = 0;
  #glides = 0;
  /** What had the cursor among the rows before this drawing. */
  #focused: Element | null = null;

  constructor(
    private readonly redraw: () => void,
    private readonly onMoved: (position: Position) => void,
  ) {}

  plan(rows: readonly DisplayRow[]): Drawing {
    const keys = rows === this.#drawn.rows ? this.#drawn.keys : rows.map(rowKey);
    const offset = this.#offset + this.#shift(keys);
    this.#focused = this.rows.current?.contains(document.activeElement) ? document.activeElement : null;
    const lowest = this.#layout.between(keys, offset, offset).to - 1;
    const span = this.#layout.between(keys, offset - reserve, offset + this.#height + reserve);
    return { rows, keys, lowest, ...span };
  }

  /** The places of the rows to draw: those near sight, the one that is held, and those with marked text. */
  placesOf({ keys, from, to }: Drawing, held: string | undefined): number[] {
    const near = Array.from({ length: to - from }, (_, at) => from + at);
    const heldAt = held === undefined ? -1 : keys.lastIndexOf(held);
    const places = new Set([...near, ...this.#marked(keys), heldAt]);
    places.delete(-1);
    this.#places = places;
    return [...places].sort((a, b) => a - b);
  }

  /** Called after each drawing, before it is seen. */
  drew(drawing: Drawing): void {
    this.#drawn = drawing;
    // The cursor stays in the list when its row is scrolled away or goes.
    const isLost = this.#focused?.matches("ul > [data-away=false] *") === false && !this.#hasCursor;
    if (isLost) this.box.current?.focus({ preventScroll: true });
    this.#look();
  }

  /** Renders synchronously, or dragging the scroll bar would show an empty frame. */
  readonly scrolled = (): void => flushSync(() => this.#look());

  /** Follows changes of size, and of what is marked, that come without a render. Returns a function that stops watching. */
  watch(): () => void {
    const observer = new ResizeObserver(() => {
      this.#keepPlace();
      // In the next frame: rendering now would change sizes inside the observer's own callback.
      requestAnimationFrame(this.scrolled);
    });
    for (const { current } of [this.box, this.rows, this.foot]) if (current) observer.observe(current);
    const mark = () => {
      if (this.#marked(this.#drawn.keys).some((place) => !this.#places.has(place))) this.redraw();
    };
    document.addEventListener("selectionchange", mark);
    return () => {
      observer.disconnect();
      document.removeEventListener("selectionchange", mark);
    };
  }

  toNewest(): void {
    this.#glide(250, () => 0);
  }

  /** The last lines stay in sight. */
  turnPage(by: 1 | -1): void {
    const goal = this.#offset - by * 0.875 * this.#height;
    this.#glide(150, () => goal);
  }

  reveal(row: DisplayRow): Promise<boolean> {
    const key = rowKey(row);
    return this.#glide(260, () => {
      const top = this.#layout.topOf(this.#drawn.keys, key);
      // A row that is taller than the view is aligned by its top.
      const height = Math.min(this.#layout.heightOf(key), this.#height);
      return top === undefined ? undefined : top - height - alignment * (this.#height - height);
    });
  }

  /** Whether the cursor is in the list. Another row may have taken it from one that went. */
  get #hasCursor(): boolean {
    const { activeElement } = document;
    return activeElement !== this.#focused && this.rows.current?.contains(activeElement) === true;
  }

  /** The browser remembers what is marked only for as long as all of it is there. */
  #marked(keys: readonly string[]): number[] {
    const selection = document.getSelection();
    if (!selection || selection.isCollapsed) return [];
    const { keys: before } = this.#drawn;
    const placeOf = (row: Element) => {
      const place = Number(row.ariaPosInSet) - 1;
      return keys === before ? place : keys.lastIndexOf(before[place] ?? "");
    };
    const isThere = (row: Element) => placeOf(row) >= 0;
    const marked = [...(this.rows.current?.children ?? [])].filter((row) =>
      selection.containsNode(row, true),
    );
    const first = marked.find(isThere);
    const last = marked.findLast(isThere);
    if (!first || !last) return [];
    const from = placeOf(first);
    const count = placeOf(last) - from + 1;
    if (count <= mostMarked) return Array.from({ length: count }, (_, at) => from + at);
    selection.empty();
    return [];
  }

  #shift(keys: readonly string[]): number {
    return this.#offset > atEnd ? this.#layout.shift(keys) : 0;
  }

  #look(): void {
    const position = this.#keepPlace();
    if (!position) return;
    const { from, to } = this.plan(this.#drawn.rows);
    if (from !== this.#drawn.from || to !== this.#drawn.to) this.redraw();
    else this.onMoved(position);
  }

  #keepPlace(): Position | undefined {
    const box = this.box.current;
    const foot = this.foot.current;
    if (!box?.clientHeight || !foot) return undefined;
    const { from, keys, rows } = this.#drawn;
    this.#height = box.clientHeight;
    this.#layout.foot = heightOf(foot) + this.#slack;
    const shown = this.rows.current?.querySelectorAll(":scope > [data-away=false]") ?? [];
    for (const [index, row] of shown.entries())
      this.#layout.measured(keys[from + index] ?? "", heightOf(row));

    this.#offset = -box.scrollTop;
    this.#makeUp(this.#shift(keys), box, foot);
    const fromNewest = this.#offset;
    const topmost = rows[this.#layout.mark(keys, fromNewest, fromNewest + this.#height)];
    return { fromNewest, fromOldest: farthest(box) - fromNewest, topmost };
  }

  #makeUp(shift: number, box: HTMLElement, foot: HTMLElement): void {
    const { below } = this.#drawn;
    const away = this.#offset > atEnd;
    const slack = away && Math.min(below, below + this.#slack - shift) > reserve ? this.#slack - shift : 0;
    const wanted = this.#offset + (away ? shift + slack - this.#slack + this.#rest : 0);
    this.#layout.foot += slack - this.#slack;
    this.#slack = slack;
    foot.style.marginBottom = `${slack}px`;
    this.#fitContent();
    if (Math.abs(wanted + box.scrollTop) >= 1) box.scrollTop = -wanted;
    this.#offset = -box.scrollTop;
    this.#rest = Math.abs(wanted - this.#offset) < 1 ? wanted - this.#offset : 0;
  }

  /** Updates the content's height, but only when its error is large compared with the distance to the oldest row. */
  #fitContent(): void {
    const { above, keys } = this.#drawn;
    const height = Math.ceil(this.#layout.topOf(keys, keys[0] ?? "") ?? this.#layout.foot);
    this.content.current?.toggleAttribute("data-long", height > this.#height);
    if (!this.content.current || Math.abs(height - this.#contentHeight) <= above / 2) return;
    this.#contentHeight = height;
    this.content.current.style.height = `${height}px`;
  }

  /** The goal is asked for in each frame, since the rows on the way are measured only now. */
  async #glide(duration: number, goal: () => number | undefined): Promise<boolean> {
    const glide = ++this.#glides;
    const still = matchMedia("(prefers-reduced-motion: reduce)").matches;
    let start: { at: number; away: number } | undefined;
    let left = 1;
    for (let tries = 0; tries < 8; ) {
      // The final corrections don't wait for a frame, or they would undo what the user scrolls meanwhile.
      const now = left > 0 ? await new Promise(requestAnimationFrame) : Infinity;
      const box = this.box.current;
      if (!box || glide !== this.#glides) return false;
      // The page that holds the target row may have been loaded since the last render.
      if (!start) flushSync(this.redraw);
      const wanted = goal();
      if (wanted === undefined) return false;
      const end = within(wanted, 0, farthest(box));
      const away = -box.scrollTop - end;
      // Of a long way only the last screenful is shown.
      start ??= { at: now, away: within(away, -this.#height, this.#height) };
      left = still ? 0 : Math.max(0, 1 - (now - start.at) / duration);
      if (Math.abs(away) < 1 && (left === 0 || Math.abs(start.away) < 1)) break;
      if (left === 0) tries++;
      box.scrollTop = -(end + start.away * left ** 2);
      this.scrolled();
    }
    return true;
  }
}

function heightOf(element: Element): number {
  return element.getBoundingClientRect().height;
}

function farthest({ scrollHeight, clientHeight }: Element): number {
  return scrollHeight - clientHeight;
}

function within(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value));
}
