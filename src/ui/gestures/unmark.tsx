/**
 * Has a click beside marked text clear it. Most of the window can't be marked, and there the browser leaves what is marked elsewhere.
 * Returns a function that ends it.
 */
export function unmarkByClicks(): () => void {
  const unmark = (press: MouseEvent) => {
    if (press.button !== 0 || press.defaultPrevented || press.shiftKey || isOnScrollBar(press)) return;
    const selection = document.getSelection();
    // What lies below a menu gives no text, and stays marked.
    const marks = selection?.isCollapsed === false && selection.toString() !== "";
    if (marks && getComputedStyle(press.target as Element).userSelect !== "text") selection.empty();
  };
  window.addEventListener("mousedown", unmark);
  return () => window.removeEventListener("mousedown", unmark);
}

/**
 * Has a menu of our own find only what the user has marked. On a Mac, a right click also marks the word below it, and "Copy" would take
 * that in place of the message. Returns a function that ends it.
 */
export function unmarkAtMenus(): () => void {
  let before: string | undefined;
  const note = ({ button, ctrlKey }: MouseEvent) => {
    before = button === 2 || ctrlKey ? String(document.getSelection()) : undefined;
  };
  const unmark = ({ target }: MouseEvent) => {
    const selection = document.getSelection();
    const isOurs = (target as Element).closest("[data-menu-place]");
    if (before !== undefined && isOurs && String(selection) !== before) selection?.empty();
    before = undefined;
  };
  window.addEventListener("mousedown", note, true);
  window.addEventListener("contextmenu", unmark, true);
  return () => {
    window.removeEventListener("mousedown", note, true);
    window.removeEventListener("contextmenu", unmark, true);
  };
}

function isOnScrollBar({ offsetX, target }: MouseEvent): boolean {
  // `clientWidth` is 0 for what stands in a line of text.
  const { clientWidth } = target as Element;
  return clientWidth > 0 && (offsetX < 0 || offsetX >= clientWidth);
}
