const buttons = "a, button, summary, [role=button], [role=link], input:is([type=checkbox], [type=radio])";

/** As mouse events name it. */
const wheel = 1;

/** The keys that only change what others do. */
const modifiers = ["Alt", "AltGraph", "Control", "Meta", "Shift"];

/**
 * Has a click leave the cursor where it was. Else the next Space or Enter, which is meant for what the user writes, would press the
 * clicked button again. Tab goes on from there all the same. Returns a function that ends it.
 */
export function leaveCursorByClicks(): () => void {
  /** The button that was clicked while this element had the cursor, until another key is pressed there. */
  const clicked = new WeakMap<Element, WeakRef<HTMLElement>>();
  const press = (event: MouseEvent) => {
    const cursor = (document.activeElement ?? document.body) as HTMLElement;
    const button = buttonAt(event.target as Element);
    clicked.delete(cursor);
    if (!button) return;
    clicked.set(cursor, new WeakRef(button));
    if (event.button !== wheel) return event.preventDefault();
    // On Windows, a press of the wheel lets the pointer scroll. That would be prevented too, so the cursor is taken back afterwards.
    requestAnimationFrame(() => {
      button.blur();
      cursor.focus({ preventScroll: true });
    });
  };
  const click = (event: MouseEvent) => {
    const { detail, target } = event;
    const button = buttonAt(target as Element);
    // The browser would give the cursor to the box of a label.
    if (detail === 0 || event.defaultPrevented || !button?.matches("input") || button === target) return;
    event.preventDefault();
    button.click();
  };
  const key = ({ defaultPrevented, key }: KeyboardEvent) => {
    const cursor = document.activeElement ?? document.body;
    if (defaultPrevented || modifiers.includes(key)) return;
    if (key === "Tab") clicked.get(cursor)?.deref()?.focus({ preventScroll: true });
    clicked.delete(cursor);
  };
  const over = new AbortController();
  window.addEventListener("mousedown", press, { signal: over.signal });
  window.addEventListener("click", click, { signal: over.signal });
  window.addEventListener("keydown", key, { signal: over.signal });
  return () => over.abort();
}

/** The button, link or box that a click there presses. */
export function buttonAt(target: Element): HTMLElement | undefined {
  const near = target.closest<HTMLElement>(`label, ${buttons}`);
  const button = near instanceof HTMLLabelElement ? near.control : near;
  if (!button?.matches(buttons)) return undefined;
  // A part of a link in a text can be marked.
  const isText = button.matches("a, [role=link]") && getComputedStyle(target).userSelect === "text";
  return isText ? undefined : button;
}
