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

function isOnScrollBar({ offsetX, target }: MouseEvent): boolean {
  // It is 0 for what stands in a line of text.
  const { clientWidth } = target as Element;
  return clientWidth > 0 && (offsetX < 0 || offsetX >= clientWidth);
}
