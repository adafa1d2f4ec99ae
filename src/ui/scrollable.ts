/** For `ref`: lets the keyboard scroll an element that overflows and has nothing focusable in it. */
export function scrollable(element: HTMLElement | null): void {
  if (!element || element.scrollHeight <= element.clientHeight) return;
  if (!element.querySelector("a, button, input, textarea")) element.tabIndex = 0;
}
