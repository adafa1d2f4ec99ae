import { createContext, type HTMLAttributes, useContext, useEffect, useLayoutEffect, useRef } from "react";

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

/** Whether this view can take the cursor: not even a sheet lies over it. */
export function useInReach(): boolean {
  return useContext(InReach);
}

/**
 * One of the things that lie above each other. The cursor goes into the one on top, can't leave it, and is back where
 * it was once nothing lies above any more.
 */
export function Reach({ covered, showsThrough = false, ...rest }: ReachProps) {
  const inSight = useInSight() && (!covered || showsThrough);
  const inReach = useInReach() && !covered;
  const ground = useRef<HTMLDivElement>(null);
  const last = useRef<Element>(null);
  // The browser takes the cursor away from what is covered, but only with the next frame.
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

/** Only until the user goes elsewhere: as long as it can be focused, a click between two fields leads back to it. */
function focusGround(ground: HTMLElement): void {
  const release = () => ground.removeAttribute("tabindex");
  ground.tabIndex = -1;
  ground.style.outline = "none";
  ground.focus({ preventScroll: true });
  ground.addEventListener("blur", release, { once: true });
  ground.addEventListener("pointerdown", release, { once: true });
}
