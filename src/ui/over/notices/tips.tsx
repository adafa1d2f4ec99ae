/*
 * Draws one tip for the whole document. Listeners on the document put the element that is pointed
 * at or focused into state, and a layout effect then places the drawn tip beside it until another
 * event, or the loss of the element, clears it.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { floatAt } from "../popups/float.ts";
import styles from "./tips.module.css";

/**
 * Shows the `data-tip` of an element while the pointer rests on it or it has the keyboard's focus. Screen readers get
 * the element's own label.
 */
export function Tips() {
  const [icon, setIcon] = useState<HTMLElement>();
  const tip = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const listening = new AbortController();
    const listen = (name: string, show: (target: Element) => boolean) => {
      const follow = ({ target }: Event) => {
        // Anything without a tip around it clears the state, so moving off an element needs no
        // listener of its own.
        const pointed = target instanceof Element && show(target) && target.closest("[data-tip]");
        setIcon(pointed instanceof HTMLElement ? pointed : undefined);
      };
      document.addEventListener(name, follow, { capture: true, passive: true, signal: listening.signal });
    };
    listen("mouseover", () => true);
    listen("focusin", (target) => target.matches(":focus-visible"));
    for (const away of ["mousedown", "wheel", "keydown", "focusout"]) listen(away, () => false);
    return () => listening.abort();
  }, []);

  // Runs before the browser paints, and its returned cleanup stops the following when the element
  // changes.
  useLayoutEffect(() => {
    if (!icon || !tip.current) return;
    const side = getComputedStyle(icon).getPropertyValue("--tips") === "beside" ? "right" : "bottom";
    return floatAt(icon, tip.current, side, () => setIcon(undefined));
  }, [icon]);

  if (!icon) return null;
  return (
    <div key={icon.dataset.tip} ref={tip} className={styles.tip} aria-hidden="true">
      {icon.dataset.tip}
    </div>
  );
}
