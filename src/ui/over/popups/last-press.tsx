import type { VirtualElement } from "@floating-ui/dom";

type PlaceOf = (event: Event, target: Element) => VirtualElement;

let last: VirtualElement | undefined;

/** Remembers each press, so that a menu lies where it was asked for. Returns a function that ends it. */
export function followPresses(): () => void {
  const listening = new AbortController();
  const listen = (name: "click" | "contextmenu" | "keydown" | "pointerdown", placeOf: PlaceOf) =>
    window.addEventListener(
      name,
      (event) => {
        const { target } = event;
        // What is asked for in a menu lies where that one did.
        const isInMenu = !(target instanceof Element) || target.closest("[data-at-press], [role=menu]");
        if (!isInMenu) last = placeOf(event, target);
      },
      { capture: true, signal: listening.signal },
    );
  listen("pointerdown", spot);
  listen("contextmenu", spot);
  listen("keydown", button);
  listen("click", button);
  return () => listening.abort();
}

/** The button that was pressed last, or where the pointer was at a long press or a right click. */
export function lastPress(): VirtualElement | undefined {
  return last;
}

function spot(event: Event): VirtualElement {
  const { clientX, clientY } = event as MouseEvent;
  const rect = new DOMRect(clientX, clientY, 0, 0);
  return { getBoundingClientRect: () => rect };
}

function button(event: Event, target: Element): VirtualElement {
  const element = target.closest("button, a") ?? (event.type === "keydown" ? target : undefined);
  if (!element) return spot(event);
  const before = element.getBoundingClientRect();
  // It may go while the menu is open.
  const isThere = () => element.getClientRects().length > 0;
  return { getBoundingClientRect: () => (isThere() ? element.getBoundingClientRect() : before) };
}
