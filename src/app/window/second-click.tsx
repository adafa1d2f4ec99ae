import { slop } from "#ui/gestures/long-press.ts";
import { isComposing } from "#ui/text/composing.ts";

const pressable = "a, button, input, textarea, select, summary, label, [role=button], [role=link]";

/** The longest that somebody takes from the last digit of a PIN to the Enter key. */
const enterFollowsMs = 1500;

/** The longest from the end of one press, of the Enter key or a mouse button, to another that was meant for the same. */
const secondHalfMs = 500;

interface Hit {
  /** The button, link or field around the click, if any. */
  readonly element: WeakRef<Element> | undefined;
  /** Not the name itself: that of a row is what somebody wrote, which nothing keeps in memory behind the lock. */
  readonly nameSum: number;
  /** How many pages were opened before it. */
  readonly opened: number;
}

type Release = Pick<MouseEvent, "button" | "clientX" | "clientY" | "timeStamp">;

/**
 * Many people double-click everything, some of them slowly or with a hand that trembles. A later click counts only where it hits what the
 * first one hit, and not what has come into that place meanwhile, nor what a page is about to cover that the first one has opened; nor does
 * its press take the cursor there. For what is meant to be pressed quickly, which says so by `data-quick`, the same element or the same name
 * is enough. What a second click would do again or undo says `data-once`, and takes none at all. What comes unasked, and took no click until
 * it could be seen, says `data-unasked`: whoever goes on clicking there means it. Nor does an Enter key that is held down
 * press anything again, also from a field of one line. Neither it nor a letter or digit goes on where the cursor has come to meanwhile: the
 * last digit of a PIN would write into the message that waits behind the lock. A PIN is taken with that digit, and an Enter key that follows
 * at once was meant for it too: it would send a message that is only half written. So would a second one after that, or after the one that
 * has closed a sheet or a search.
 */
export function ignoreStrayClicks(pagesOpened: () => number): () => void {
  let last: Hit | undefined;
  /** The field that was written in, and when that ended, until another key than Enter or a click follows. */
  let written: { into: WeakRef<Element>; at: number; isEntered: boolean } | undefined;
  /** The last key that was pressed and counted, until a click follows. */
  let begun: { key: string; into: WeakRef<Element>; endedAt?: number } | undefined;
  /** The end of the last press of a mouse button. */
  let released: Release | undefined;
  /** Whether the latest press followed another so closely that they count as one. */
  let isMore = false;
  const judge = (click: MouseEvent) => {
    written = undefined;
    // Clicks that come of keys and of scripts have no count.
    if (click.detail === 0) return;
    begun = undefined;
    const hit = { ...hitBy(click), opened: pagesOpened() };
    // The browser misses the second one of a hand that trembles or is slow.
    if (click.type === "mousedown")
      isMore = click.detail > 1 || (released !== undefined && follows(click, released));
    const isMeant = !isMore || !last || isSame(last, hit) || hit.element?.deref()?.closest("[data-unasked]");
    if (isMeant) last = hit;
    else drop(click);
  };
  const noteRelease = ({ button, clientX, clientY, timeStamp }: MouseEvent) => {
    released = { button, clientX, clientY, timeStamp };
  };
  const noteWriting = ({ target, timeStamp }: Event) => {
    // Files are chosen in a window of the system, which has had its own Enter.
    if (!(target instanceof Element) || target.matches("[type=file]")) return;
    const into = new WeakRef(target);
    // A letter that was pressed on a row or a button may have brought the cursor into this field, and be held there.
    if (begun && begun.key !== "Enter" && target.matches(":focus")) begun.into = into;
    // A message waits for its Enter, also where its field gives way to another, as it does once the code of the chat is there.
    const isMessage = target.matches("[enterkeyhint=send]");
    written = isMessage ? undefined : { into, at: timeStamp, isEntered: false };
  };
  const judgeKey = (press: KeyboardEvent) => {
    const { key, keyCode, repeat, target, timeStamp } = press;
    if (!(target instanceof Element) || isComposing({ keyCode, nativeEvent: press })) return;
    const isElsewhere = target !== begun?.into.deref();
    if (repeat) {
      const isEnter = key === "Enter";
      // Arrow keys go on from row to row.
      const isStray = isElsewhere && (isEnter || key.length === 1);
      if (isStray || (isEnter && target.closest("a, button, input, summary"))) drop(press);
      return;
    }
    const isSending = target.matches("[enterkeyhint=send]");
    const hasWritten = written?.isEntered === false;
    const closed = written?.into.deref()?.isConnected ? undefined : written;
    const isSoon = closed !== undefined && timeStamp - closed.at < enterFollowsMs;
    written = key === "Enter" && written ? { ...written, isEntered: true } : undefined;
    // Some press it twice, the first time while the PIN is still being checked.
    if (key === "Enter" && isSoon && (hasWritten || isSending)) {
      begun = { key, into: closed.into };
      return drop(press);
    }
    const since = timeStamp - (begun?.endedAt ?? -Infinity);
    const isSecond = key === "Enter" && begun?.key === key && since < secondHalfMs;
    const isMessage = isElsewhere && isSending;
    // Where somebody writes several lines, two presses make an empty one.
    const isForm = !hasWritten && target.matches(isElsewhere ? ":read-write" : "input");
    if (isSecond && (isMessage || isForm)) return drop(press);
    begun = { key, into: new WeakRef(target) };
  };
  const noteEnd = ({ key, timeStamp }: KeyboardEvent) => {
    if (begun?.key === key) begun.endedAt ??= timeStamp;
    if (written?.isEntered === false) written.at = timeStamp;
  };
  const over = new AbortController();
  const options = { capture: true, signal: over.signal };
  window.addEventListener("mousedown", judge, options);
  window.addEventListener("mouseup", noteRelease, options);
  window.addEventListener("click", judge, options);
  // The browser's double click comes after the second click, to whatever lies there.
  window.addEventListener("dblclick", judge, options);
  window.addEventListener("input", noteWriting, options);
  window.addEventListener("keydown", judgeKey, options);
  window.addEventListener("keyup", noteEnd, options);
  return () => over.abort();
}

/** Whether this press came so soon after the end of another, in the same place, that it is its second half. */
function follows({ button, clientX, clientY, timeStamp }: Release, end: Release): boolean {
  const moved = Math.hypot(clientX - end.clientX, clientY - end.clientY);
  return button === end.button && moved <= slop && timeStamp - end.timeStamp < secondHalfMs;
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
