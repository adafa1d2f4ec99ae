import { isComposing } from "#ui/text/composing.ts";

const pressable = "a, button, input, textarea, select, summary, label, [role=button], [role=link]";

/** The longest that somebody takes from the last digit of a PIN to the Enter key. */
const enterFollowsMs = 1500;

/** The longest between two presses of the Enter key that were both meant for what had the cursor at the first one. */
const secondEnterMs = 400;

interface Hit {
  /** The button, link or field around the click, if any. */
  readonly element: WeakRef<Element> | undefined;
  /** Not the name itself: that of a row is what somebody wrote, which nothing keeps in memory behind the lock. */
  readonly nameSum: number;
  /** How many pages were opened before it. */
  readonly opened: number;
}

/**
 * Many people double-click everything. A later click counts only where it hits what the first one hit, and not what has come into
 * that place meanwhile, nor what a page is about to cover that the first one has opened; nor does its press take the cursor there.
 * For what is meant to be pressed quickly, which says so by `data-quick`, the same element or the same name is enough. What brings
 * the next step or notice into its own place says `data-once`, and takes no second click at all. Nor does an Enter key that is held
 * down press anything again, also from a field of one line, or go on in a field that the cursor has come to meanwhile. A PIN is
 * taken with its last digit, and an Enter key that follows at once was meant for it too: after the lock, it would send a message
 * that is only half written. So would a second one after that which has closed a sheet or a search.
 */
export function ignoreStrayClicks(pagesOpened: () => number): () => void {
  let last: Hit | undefined;
  /** The field that was written in, until another key or a click follows. */
  let written: { into: WeakRef<Element>; at: number } | undefined;
  /** The last key that was pressed, until a click follows. */
  let begun: { key: string; into: WeakRef<Element>; at: number } | undefined;
  const judge = (click: MouseEvent) => {
    written = undefined;
    // Clicks that come of keys and of scripts have no count.
    if (click.detail === 0) return;
    begun = undefined;
    const hit = { ...hitBy(click), opened: pagesOpened() };
    if (click.detail === 1 || !last || isSame(last, hit)) last = hit;
    else drop(click);
  };
  const noteWriting = ({ target, timeStamp }: Event) => {
    // Files are chosen in a window of the system, which has had its own Enter.
    if (target instanceof Element && !target.matches("[type=file]"))
      written = { into: new WeakRef(target), at: timeStamp };
  };
  const judgeKey = (press: KeyboardEvent) => {
    const { key, keyCode, repeat, target, timeStamp } = press;
    if (!(target instanceof Element) || isComposing({ keyCode, nativeEvent: press })) return;
    const closed = written?.into.deref()?.isConnected ? undefined : written;
    const hasWritten = written !== undefined;
    written = undefined;
    if (key === "Enter" && closed && timeStamp - closed.at < enterFollowsMs) return drop(press);
    const isElsewhere = target !== begun?.into.deref();
    if (repeat) {
      if (key === "Enter" && (isElsewhere || target.closest("a, button, input, summary"))) drop(press);
      return;
    }
    const isSecond = key === "Enter" && begun?.key === key && timeStamp - begun.at < secondEnterMs;
    const isMessage = isElsewhere && target.matches("[enterkeyhint=send]");
    // Where somebody writes several lines, two presses make an empty one.
    const isForm = !hasWritten && target.matches(isElsewhere ? ":read-write" : "input");
    if (isSecond && (isMessage || isForm)) return drop(press);
    begun = { key, into: new WeakRef(target), at: timeStamp };
  };
  window.addEventListener("mousedown", judge, true);
  window.addEventListener("click", judge, true);
  // The browser's double click comes after the second click, to whatever lies there.
  window.addEventListener("dblclick", judge, true);
  window.addEventListener("input", noteWriting, true);
  window.addEventListener("keydown", judgeKey, true);
  return () => {
    window.removeEventListener("mousedown", judge, true);
    window.removeEventListener("click", judge, true);
    window.removeEventListener("dblclick", judge, true);
    window.removeEventListener("input", noteWriting, true);
    window.removeEventListener("keydown", judgeKey, true);
  };
}

function hitBy({ target }: MouseEvent): Omit<Hit, "opened"> {
  const near = target instanceof Element ? target.closest(pressable) : null;
  const element = (near instanceof HTMLLabelElement && near.control) || near || undefined;
  const name = element?.ariaLabel ?? element?.textContent ?? "";
  const nameSum = [...name].reduce((sum, sign) => (Math.imul(sum, 31) + (sign.codePointAt(0) ?? 0)) | 0, 0);
  return { element: element && new WeakRef(element), nameSum };
}

function isSame(before: Hit, now: Hit): boolean {
  const element = now.element?.deref();
  const isElement = before.element?.deref() === element;
  const isName = before.nameSum === now.nameSum;
  // Also for a way back in there, which is quick elsewhere.
  if (element?.closest("[data-once]")) return false;
  if (element?.closest("[data-quick]")) return isElement || isName;
  return isElement && isName && before.opened === now.opened;
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
