/**
 * Has a click beside marked text clear it. Most of the window can't be marked, and there the browser leaves what is marked elsewhere.
 * Returns a function that ends it.
 */
export function unmarkByClicks(): () => void {
  const unmark = ({ button, defaultPrevented, shiftKey, target }: MouseEvent) => {
    if (button !== 0 || defaultPrevented || shiftKey) return;
    const selection = document.getSelection();
    // What lies below a menu gives no text, and stays marked.
    const marks = selection?.isCollapsed === false && selection.toString() !== "";
    if (marks && getComputedStyle(target as Element).userSelect !== "text") selection.empty();
  };
  window.addEventListener("mousedown", unmark);
  return () => window.removeEventListener("mousedown", unmark);
}
