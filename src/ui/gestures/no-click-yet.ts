import { isOwnMove } from "../over/popups/last-press.tsx";

/** How long it takes to see that something else lies below the pointer now. */
const seenAfter = 500;

/** On a screen that can be touched, the answer to a call may lie where the keys of an on-screen keyboard were. That gives way first. */
const seenBehindKeyboardAfter = 1200;

/** For the `ref` of what comes unasked: it takes no click at first. The click was meant for what lay there before. */
export function noClickYet(element: Element | null): void {
  takeNoClickFor(element, seenAfter);
}

/** The same for rows that have just moved. Whoever has moved them, by a search or by sending, may click there at once, and write on. */
export function noClickOnMoved(rows: Element): void {
  if (!isOwnMove()) noClickYet(rows);
}

/** The same for the answers to a call, which may come while somebody is typing on the screen, and for what then takes their place. */
export function noAnswerYet(answers: Element | null): void {
  const canBeTouched = matchMedia("(any-pointer: coarse)").matches;
  takeNoClickFor(answers, canBeTouched ? seenBehindKeyboardAfter : seenAfter);
}

function takeNoClickFor(element: Element | null, duration: number): void {
  element?.animate({ pointerEvents: ["none", "none"] }, duration);
}
