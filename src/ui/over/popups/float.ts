import { autoUpdate, computePosition, flip, offset, type Placement, shift } from "@floating-ui/dom";
import type { Press } from "./last-press.tsx";

/** The least distance from the window's edge. */
const padding = 8;

/**
 * Keeps a menu or a tip, which has `position: fixed`, at the element or the place that it belongs to: on the wanted side
 * where there is room, else on another one, and within the window in any case. Tells when the element has gone. Gives
 * what ends it, for an effect to return.
 */
export function floatAt(
  anchor: Element | Press,
  floating: HTMLElement,
  placement: Placement,
  onGone?: () => void,
): () => void {
  const pointer = ("inside" in anchor && anchor.inside) || { x: 0, y: 0 };
  const middleware = [
    offset(({ placement }) => ({
      mainAxis: 4,
      crossAxis: /^(top|bottom)/.test(placement) ? pointer.x : pointer.y,
    })),
    flip({
      padding,
      crossAxis: false,
      flipAlignment: false,
      fallbackStrategy: "initialPlacement",
      fallbackAxisSideDirection: "end",
    }),
    shift({ padding, crossAxis: true }),
  ];
  let ended = false;
  const end = autoUpdate(anchor, floating, async () => {
    // An anchor without a place would pull what floats into the window's corner.
    if (anchor instanceof Element && anchor.getClientRects().length === 0) return onGone?.();
    const { x, y } = await computePosition(anchor, floating, { strategy: "fixed", placement, middleware });
    if (!ended) Object.assign(floating.style, { left: `${x}px`, top: `${y}px` });
  });
  return () => {
    ended = true;
    end();
    Object.assign(floating.style, { left: "", top: "" });
  };
}
