import {
  createContext,
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { isComposing } from "./text/composing.ts";
import { hasTouchKeyboard } from "./text/touch-keyboard.tsx";

interface ReachProps extends HTMLAttributes<HTMLDivElement> {
  /** Something lies above, and this can't be used until it is gone. */
  covered: boolean;
  /** What lies above leaves it in sight, as a sheet does. */
  showsThrough?: boolean;
  /** A page or a sheet. If it begins with a search, the user has come to find something, unlike on a screen with tabs. */
  isPage?: boolean;
}

const InSight = createContext(true);
const InReach = createContext(true);
const Arrival = createContext(() => {});

/** Whether this view can be seen: no page and no layer lies over it. */
export function useInSight(): boolean {
  return useContext(InSight);
}

/** Whether the user can see this element: nothing lies over its view, and it isn't scrolled out of the window. */
export function useOnScreen(element: RefObject<Element | null>): boolean {
  const [scrolledInto, setScrolledInto] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver((seen) =>
      setScrolledInto(seen.at(-1)?.isIntersecting ?? false),
    );
    if (element.current) observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return useInSight() && scrolledInto;
}

/** Around one of several views in the same place, of which only one is `shown`. */
export function SightScope({ shown, children }: { shown: boolean; children: ReactNode }) {
  const inSight = useInSight();
  const inReach = useInReach();
  return (
    <InSight value={inSight && shown}>
      <InReach value={inReach && shown}>{children}</InReach>
    </InSight>
  );
}

/** Whether this view can take the cursor: not even a sheet lies over it. */
export function useInReach(): boolean {
  return useContext(InReach);
}

/** For a view that comes later than its page, which then had no field yet. What it gives is called once the view is there. */
export function useArrival(): () => void {
  return useContext(Arrival);
}

/**
 * One of several stacked views. The focus moves into the top one, can't leave it, and returns to where it was once
 * nothing covers this one any more. It stays with whoever writes in another layer. Enter leads from field to field, and
 * on to the large button.
 */
export function Reach({ covered, showsThrough = false, isPage = false, children, ...rest }: ReachProps) {
  const inSight = useInSight() && (!covered || showsThrough);
  const inReach = useInReach() && !covered;
  const ground = useRef<HTMLDivElement>(null);
  const last = useRef<Element>(null);
  /** Where the focus waits for a field. */
  const waiting = useRef<Element>(undefined);
  /** What was typed there meanwhile, on a page that asks for words. */
  const early = useRef("");
  const begin = useCallback(
    (isTyping = false) => {
      const types = isTyping || !hasTouchKeyboard();
      waiting.current = ground.current ? focusFirst(ground.current, isPage, types) : undefined;
    },
    [isPage],
  );
  const arrive = useCallback(() => {
    if (waiting.current === document.activeElement) begin(early.current !== "");
    // The field may have taken the focus itself.
    const hasField = document.activeElement?.matches(":read-write");
    if (early.current && hasField) document.execCommand("insertText", false, early.current);
    early.current = "";
  }, [begin]);
  function hear(event: KeyboardEvent<HTMLElement>): void {
    const { altKey, ctrlKey, key, metaKey, target } = event;
    const isLetter = key.length === 1 && !altKey && !ctrlKey && !metaKey;
    const isPaste = (ctrlKey || metaKey) && key.toLowerCase() === "v";
    if (isPage && (isLetter || isPaste) && target === waiting.current) {
      // Whoever has opened the page with a finger may have a keyboard as well.
      if (hasTouchKeyboard()) begin(true);
      if (waiting.current && isLetter) early.current += key;
    } else enter(event);
  }
  // The browser takes the focus from an inert element only with the next frame.
  useLayoutEffect(() => {
    if (covered) last.current = document.activeElement;
  }, [covered]);
  useEffect(() => {
    if (covered || !ground.current || ground.current.contains(document.activeElement)) return;
    if (isWritingBeside(ground.current)) return;
    const before = last.current;
    if (before instanceof HTMLElement) giveCursor(before);
    // Whoever comes back to marked text keeps it: a field would take it along.
    const keepsMark = before !== null && getSelection()?.isCollapsed === false;
    if (document.activeElement !== before && !keepsMark) begin();
  }, [begin, covered]);
  return (
    <InSight value={inSight}>
      <InReach value={inReach}>
        <Arrival value={arrive}>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the fields in it */}
          <div ref={ground} data-reach onKeyDown={hear} {...rest}>
            {/* A screen reader whose place goes looks for another in what stood around that. Where it finds the new cursor there, it is silent. */}
            <div inert={covered} style={{ display: "contents" }}>
              {children}
            </div>
          </div>
        </Arrival>
      </InReach>
    </InSight>
  );
}

/**
 * Whether the cursor is in a field of another layer that can still be used. A call that ends beside a half-written caption shows its last
 * screen in a layer of its own, and leaves that one in reach.
 */
function isWritingBeside(ground: HTMLElement): boolean {
  const cursor = document.activeElement;
  const isBeside = cursor?.closest("[data-layer]") !== ground.closest("[data-layer]");
  return isBeside && cursor?.matches(":read-write") === true && !cursor.closest("[inert]");
}

/**
 * Focuses the first field in sight. Where there is none, or nobody `types`, since an on-screen keyboard would come with it, what scrolls
 * is focused, so that the keys turn it. Gives that.
 */
function focusFirst(ground: HTMLElement, isPage: boolean, types: boolean): HTMLElement | undefined {
  const scrollers = shownIn(ground, "[data-scrolls]");
  const moves = ({ clientHeight, scrollHeight }: Element) => scrollHeight > clientHeight;
  // A dialog that needs no scrolling is read out by its name when it has the focus itself.
  const scroller = scrollers.find(moves) ?? shownIn(ground, "[role=dialog]")[0] ?? scrollers[0] ?? ground;
  const [field] = types ? shownIn(ground, isPage ? ":read-write" : ownField) : [];
  // A field that stands below what is read, such as that for a reply, waits until it is wanted.
  if (field && field.getBoundingClientRect().bottom <= scroller.getBoundingClientRect().bottom) {
    field.focus({ preventScroll: true });
    return undefined;
  }
  focusGround(scroller);
  return scroller;
}

function shownIn(ground: HTMLElement, selector: string): HTMLElement[] {
  return [...ground.querySelectorAll<HTMLElement>(selector)].filter(
    (one) => one.checkVisibility({ visibilityProperty: true }) && !one.closest("[inert]"),
  );
}

/** Not that of a search. */
const ownField = ":read-write:not([type=search])";

/**
 * Enter in a field of one line leads to the next one, behind what stands there. From the last field before the large button, it
 * presses that. A search has its own use for the key.
 */
function enter(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget, key, target } = event;
  const isMeant = key === "Enter" && !isComposing(event) && !event.defaultPrevented;
  if (!isMeant || !(target instanceof HTMLInputElement)) return;
  const isOwn = target.closest("[data-reach]") === currentTarget;
  if (!isOwn || !target.matches(ownField)) return;
  // The browser would also press whatever has the cursor by then.
  event.preventDefault();
  const stops = shownIn(currentTarget, ":read-write, [data-large]");
  const next = stops[stops.indexOf(target) + 1];
  // An open chat stands in the view around it, with a field of its own.
  const isHere = next?.closest("[data-reach]") === currentTarget;
  if (next?.matches(":read-write") && isHere) {
    next.focus();
    (next as HTMLInputElement).setSelectionRange(-1, -1);
  } else pressLargeButton(target);
}

/** Presses the next large button after this field, or else the one above it. */
export function pressLargeButton(field: HTMLElement): void {
  const buttons = [...(field.closest("[data-reach]")?.querySelectorAll<HTMLElement>("[data-large]") ?? [])];
  const isAfter = (button: Node) => field.compareDocumentPosition(button) & Node.DOCUMENT_POSITION_FOLLOWING;
  (buttons.find(isAfter) ?? buttons[0])?.click();
}

/**
 * Focuses a container, which stays focusable only until it loses the focus. Else a click between two fields would focus
 * it.
 */
export function focusGround(ground: HTMLElement): void {
  const release = () => ground.removeAttribute("tabindex");
  if (ground.tabIndex < 0) {
    ground.tabIndex = -1;
    ground.style.outline = "none";
    ground.addEventListener("blur", release, { once: true });
  }
  ground.focus({ preventScroll: true });
}

/**
 * Gives the cursor to an element to which the user hasn't led it, as once what lay above has closed, or the row that had it is gone. What
 * shouldn't be pressed by a key that was meant for something else asks `wasGivenCursor`.
 */
export function giveCursor(to: HTMLElement, how: FocusOptions = { preventScroll: true }): void {
  to.focus(how);
  // The body has the cursor where nothing does.
  if (document.activeElement !== to || to === document.body) return;
  to.dataset.given = "true";
  const leave = () => {
    // Whoever looks into another window comes back to the same element.
    if (document.activeElement === to) return;
    delete to.dataset.given;
    to.removeEventListener("blur", leave);
  };
  to.addEventListener("blur", leave);
}

/** Whether an element has the cursor by `giveCursor`, and neither its user has moved it since, nor a screen reader for them. */
export function wasGivenCursor(element: Element): boolean {
  return element.hasAttribute("data-given");
}
