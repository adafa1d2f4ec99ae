import type { AppState } from "#core/hall.ts";
import type { LayerName } from "#core/layer-order.ts";

/**
 * The context from which a dialog, a sheet or a notice is opened. Views get
 * theirs from `usePlace`; other code uses `new Place(app)`, which opens above the pages.
 */
export class Place {
  /** The view itself isn't shown any more. */
  closed = false;

  constructor(
    readonly app: AppState,
    readonly layer: LayerName = "main",
    /** A sheet that is opened from here covers the one on which this stands. */
    readonly inSheet = false,
    /** Closes the page that all this is on; there is no way out of the first one. */
    readonly leave?: () => void,
    /** The part of the layer's screen that pages of the same kind cover. What has to be answered covers the window. */
    readonly area?: string,
    /** Stands on the public side. */
    readonly isPublic = false,
  ) {}

  /** Check it after each `await`: when it is true, nobody sees the result any more. */
  get gone(): boolean {
    return this.closed || this.app.ended.aborted;
  }
}
