import type { AppState } from "#core/hall.ts";
import type { LayerName } from "#core/layer-order.ts";

/**
 * Where somebody stands who opens a dialog or a sheet, or tells how something went. Views get theirs from `usePlace`;
 * for what isn't a view, `new Place(app)` is above the pages.
 */
export class Place {
  /** The view itself isn't shown any more. */
  closed = false;

  constructor(
    readonly app: AppState,
    readonly layer: LayerName = "main",
    /** How a sheet opens: from below, as a popup in the middle, or as one that covers the popup it came from. */
    public sheets: "floating" | "popup" | "nested" = "floating",
    /** Closes the page that all this is on; there is no way out of the first one. */
    readonly leave?: () => void,
  ) {}

  /** Whoever waited for something goes no further then. */
  get gone(): boolean {
    return this.closed || this.app.ended.aborted;
  }
}
