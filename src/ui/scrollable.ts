/** For `ref`: what doesn't fit is scrolled with the keyboard too, where nothing else in it takes the cursor. */
export function scrollable(element: HTMLElement | null): void {
  if (!element || element.scrollHeight <= element.clientHeight) return;
  if (!element.querySelector("a, button, input, textarea")) element.tabIndex = 0;
}
