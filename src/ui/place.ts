import type { AppState } from "../app/app-state.ts";
import type { LayerName } from "../app/layer-order.ts";

/** How a sheet opens: from below, as a popup in the middle, or as one that covers the popup it was opened from. */
export type SheetForm = "floating" | "popup" | "nested";

/**
 * Where somebody stands who opens a dialog or a sheet, or tells how something went. Views get theirs from `usePlace`;
 * for what isn't a view, `new Place(app)` is above the pages.
 */
export class Place {
  /** The view is closed by now. */
  left = false;

  constructor(
    readonly app: AppState,
    readonly layer: LayerName = "main",
    readonly sheets: SheetForm = "floating",
  ) {}

  /** Whoever waited for something goes no further then. */
  get gone(): boolean {
    return this.left || this.app.ended.aborted;
  }
}
