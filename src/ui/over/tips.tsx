import { useEffect, useLayoutEffect, useRef, useState } from "react";
import styles from "./tips.module.css";

/**
 * Says what an icon stands for while the pointer rests on it, or the keyboard has reached it. The icon names itself to
 * those who don't see it, and has the same words in `data-tip`.
 */
export function Tips() {
  const [icon, setIcon] = useState<HTMLElement>();
  const tip = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const listening = new AbortController();
    const listen = (name: string, show: (target: Element) => boolean) => {
      const follow = ({ target }: Event) => {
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

  useLayoutEffect(() => {
    if (icon && tip.current) putBeside(tip.current, icon);
  }, [icon]);

  if (!icon) return null;
  return (
    <div key={icon.dataset.tip} ref={tip} className={styles.tip} aria-hidden="true">
      {icon.dataset.tip}
    </div>
  );
}

const margin = 8;

/** Below it and in line with its middle, as far as the window has room there. */
function putBeside(tip: HTMLElement, icon: HTMLElement): void {
  const { left, width, top, bottom } = icon.getBoundingClientRect();
  const { offsetWidth, offsetHeight } = tip;
  const x = Math.min(left + (width - offsetWidth) / 2, innerWidth - offsetWidth - margin);
  const below = bottom + margin + offsetHeight <= innerHeight;
  tip.style.left = `${Math.max(margin, x)}px`;
  tip.style.top = `${below ? bottom + 4 : top - 4 - offsetHeight}px`;
}
