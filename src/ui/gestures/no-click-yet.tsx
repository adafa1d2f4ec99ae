/** How long it takes to see that something else lies below the pointer now. */
const seenAfter = 500;

/** On a screen that can be touched, the answer to a call may lie where the keys of an on-screen keyboard were. That gives way first. */
const seenBehindKeyboardAfter = 1200;

/** How long after a click somebody who isn't sure of it may press again. */
const repeatedWithin = 900;

/** For the `ref` of what comes unasked: it takes no click at first. The click was meant for what lay there before. */
export function noClickYet(element: Element | null): void {
  takeNoClickFor(element, seenAfter);
}

/** The same for the answers to a call, which may come while somebody is typing on the screen, and for what then takes their place. */
export function noAnswerYet(answers: Element | null): void {
  const canBeTouched = matchMedia("(any-pointer: coarse)").matches;
  takeNoClickFor(answers, canBeTouched ? seenBehindKeyboardAfter : seenAfter);
}

/** For what comes into the place of a button that was clicked and goes with that: a further click is still meant for the button. */
export function noRepeatedClick(element: Element | null): void {
  takeNoClickFor(element, repeatedWithin);
}

/** The element, and whatever is in it, takes no click for so many milliseconds, or until the animation that this gives is cancelled. */
export function takeNoClickFor(element: Element | null, duration: number): Animation | undefined {
  const rest = element?.animate({ pointerEvents: ["none", "none"] }, duration);
  // The time counts from the second frame on. A busy computer shows the first one late, and dates it from before.
  rest?.pause();
  requestAnimationFrame(() => requestAnimationFrame(() => rest?.playState === "paused" && rest.play()));
  return rest;
}
