import type { VirtualElement } from "@floating-ui/dom";

/** In something wider, such as a row, a menu lies at the pointer. */
const widestButton = 240;

/** Where a menu was asked for. */
export interface Press extends VirtualElement {
  /** Where the pointer was, from its upper left corner. */
  readonly inside?: { readonly x: number; readonly y: number };
}

/** The longest from a click to the question that it asks for. */
const questionFollowsMs = 1500;

/** The longest pause between two texts of somebody who goes on writing. */
const nextTextFollowsMs = 1500;

let last: Press | undefined;
/** When the user has clicked, until they press a key. */
let clickedAt: number | undefined;
/** When the user has last pressed a key. */
let typedAt = -Infinity;

/** Whether the pointer that was pressed last is a finger. */
let isFinger = false;

/** Remembers each press, so that a menu lies where it was asked for. Returns a function that ends it. */
export function followPresses(): () => void {
  const listening = new AbortController();
  const note = (event: Event) => {
    const { target, timeStamp, type } = event;
    // Keys and screen readers click as well.
    if (type === "pointerdown" || type === "keydown")
      clickedAt = type === "pointerdown" ? timeStamp : undefined;
    if (type === "keydown") typedAt = timeStamp;
    if (type === "pointerdown") isFinger = (event as PointerEvent).pointerType === "touch";
    // What is asked for in a menu lies where that one did.
    if (!(target instanceof Element) || target.closest("[data-at-press], [role=menu]")) return;
    if (event instanceof MouseEvent)
      last = wholeOf(event, target) ?? buttonOf(event, target) ?? spotOf(event);
    else if (event instanceof KeyboardEvent && event.key === "Enter")
      last = placeOf(target.querySelector("[data-menu-place]") ?? target);
  };
  for (const name of ["pointerdown", "contextmenu", "click", "keydown"])
    window.addEventListener(name, note, { capture: true, signal: listening.signal });
  return () => listening.abort();
}

/** The button that was pressed last, or where the pointer was. */
export function lastPress(): Press | undefined {
  return last;
}

/** Whether the user hasn't clicked since they pressed a key. What opens then shows where its cursor is. */
export function lastWasKey(): boolean {
  return clickedAt === undefined;
}

/** Whether the last press of a pointer was a finger's. */
export function lastWasFinger(): boolean {
  return isFinger;
}

/** Whether a click asks for what opens now. What opens later comes unasked, maybe just when the user begins to write. */
export function isAskedByClick(): boolean {
  return clickedAt !== undefined && performance.now() - clickedAt < questionFollowsMs;
}

/** Whether the user is in the middle of a text, or may just be about to begin the next one. */
export function isWriting(): boolean {
  const hasWords = document.activeElement?.matches(":read-write:not(:placeholder-shown)");
  return hasWords || performance.now() - typedAt < nextTextFollowsMs;
}

/** A menu lies beside its message, which can still be read, and there as near to the pointer as can be. */
function wholeOf({ clientX, clientY, detail, type }: MouseEvent, target: Element): Press | undefined {
  const whole = target.closest("[data-menu-place]");
  if (!whole) return undefined;
  if (type === "click" && detail === 0) return placeOf(whole);
  const { x, y } = whole.getBoundingClientRect();
  return { ...placeOf(whole), inside: { x: clientX - x, y: clientY - y } };
}

/** Only a click is meant for the button: a right click or a long press is for the place. */
function buttonOf({ detail, type }: MouseEvent, target: Element): VirtualElement | undefined {
  const button = type === "click" ? target.closest("button, a") : null;
  const byKey = detail === 0;
  return button && (byKey || button.clientWidth <= widestButton) ? placeOf(button) : undefined;
}

function spotOf({ clientX, clientY }: MouseEvent): VirtualElement {
  const spot = new DOMRect(clientX, clientY, 0, 0);
  return { getBoundingClientRect: () => spot };
}

/** Where an element is, or was before it has gone. The element itself isn't kept for that. */
function placeOf(element: Element): VirtualElement {
  const before = element.getBoundingClientRect();
  const pressed = new WeakRef(element);
  const now = () =>
    pressed.deref()?.getClientRects().length ? pressed.deref()?.getBoundingClientRect() : undefined;
  return { getBoundingClientRect: () => now() ?? before };
}
