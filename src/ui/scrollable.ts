/** For `ref`: lets the keyboard scroll an element that has nothing focusable in it and is longer than what is seen of it. */
export function scrollable(element: HTMLElement | null): void {
  if (!element || element.scrollHeight <= Math.min(element.clientHeight, innerHeight)) return;
  if (!element.querySelector("a, button, input, textarea")) element.tabIndex = 0;
}
