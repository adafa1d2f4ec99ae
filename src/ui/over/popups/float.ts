import { autoUpdate, computePosition, flip, offset, type Placement, shift } from "@floating-ui/dom";

/** The least distance from the window's edge. */
const padding = 8;

/**
 * Keeps a menu or a tip, which has `position: fixed`, at the element that it belongs to: on the wanted side where there
 * is room, else on the opposite one, and within the window in any case. Gives what ends it, for an effect to return.
 */
export function floatAt(anchor: Element, floating: HTMLElement, placement: Placement): () => void {
  const middleware = [
    offset(4),
    flip({ padding, crossAxis: false, flipAlignment: false, fallbackStrategy: "initialPlacement" }),
    shift({ padding, crossAxis: true }),
  ];
  return autoUpdate(anchor, floating, async () => {
    // An anchor that is gone would pull it into the window's corner.
    if (anchor.getClientRects().length === 0) return;
    const { x, y } = await computePosition(anchor, floating, { strategy: "fixed", placement, middleware });
    Object.assign(floating.style, { left: `${x}px`, top: `${y}px` });
  });
}
