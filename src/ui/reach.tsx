import {
  createContext,
  type HTMLAttributes,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";

interface ReachProps extends HTMLAttributes<HTMLDivElement> {
  /** Something lies above, and this can't be used until it is gone. */
  covered: boolean;
  /** What lies above leaves it in sight, as a sheet does. */
  showsThrough?: boolean;
}

const InSight = createContext(true);
const InReach = createContext(true);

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
  const [inSight, inReach] = [useInSight(), useInReach()];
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

/**
 * One of several stacked views. The focus moves into the top one, can't leave it, and returns to where it was once
 * nothing covers this one any more.
 */
export function Reach({ covered, showsThrough = false, ...rest }: ReachProps) {
  const inSight = useInSight() && (!covered || showsThrough);
  const inReach = useInReach() && !covered;
  const ground = useRef<HTMLDivElement>(null);
  const last = useRef<Element>(null);
  // The browser takes the focus from an inert element only with the next frame.
  useLayoutEffect(() => {
    if (covered) last.current = document.activeElement;
  }, [covered]);
  useEffect(() => {
    if (covered || !ground.current || ground.current.contains(document.activeElement)) return;
    const before = last.current;
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
    if (document.activeElement === before) return;
    // A dialog is read out when the cursor comes into it.
    focusGround(ground.current.querySelector<HTMLElement>("[role=dialog]") ?? ground.current);
  }, [covered]);
  return (
    <InSight value={inSight}>
      <InReach value={inReach}>
        <div ref={ground} inert={covered} {...rest} />
      </InReach>
    </InSight>
  );
}

/**
 * Focuses a container, which stays focusable only until it loses the focus. Else a click between two fields would focus
 * it.
 */
function focusGround(ground: HTMLElement): void {
  const release = () => ground.removeAttribute("tabindex");
  ground.tabIndex = -1;
  ground.style.outline = "none";
  ground.focus({ preventScroll: true });
  ground.addEventListener("blur", release, { once: true });
  ground.addEventListener("pointerdown", release, { once: true });
}
