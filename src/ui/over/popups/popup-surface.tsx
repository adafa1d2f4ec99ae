import { type HTMLAttributes, useId, useLayoutEffect, useRef } from "react";
import { MenuScope, PopupScope } from "../../theme/themed.tsx";
import styles from "./popup-surface.module.css";

interface PopupSurfaceProps extends HTMLAttributes<HTMLDivElement> {
  /** In the colours of the menus. */
  menu?: boolean;
}

/**
 * The surface of a dialog or a sheet. Screen readers announce its first heading, and then the element with `data-told`.
 */
export function PopupSurface({ menu = false, className = "", children, ...rest }: PopupSurfaceProps) {
  const surface = useRef<HTMLDivElement>(null);
  const id = useId();
  useLayoutEffect(() => {
    const refer = (attribute: string, selector: string) => {
      const text = surface.current?.querySelector(selector);
      if (!text) return false;
      text.id ||= id + attribute;
      surface.current?.setAttribute(attribute, text.id);
      return true;
    };
    // A view that is still being loaded brings its heading later.
    const later = new MutationObserver(name);
    function name(): void {
      refer("aria-describedby", "[data-told]");
      if (refer("aria-labelledby", "h1, h2, h3")) later.disconnect();
      else refer("aria-labelledby", "[role=progressbar]");
    }
    if (surface.current) later.observe(surface.current, { childList: true, subtree: true });
    name();
    return () => later.disconnect();
  }, [id]);
  const Scope = menu ? MenuScope : PopupScope;
  return (
    <div
      ref={surface}
      role="dialog"
      className={`${menu ? styles.menu : styles.popup} ${className}`}
      {...rest}
    >
      <Scope>{children}</Scope>
    </div>
  );
}

/** The backdrop behind a dialog or a sheet. A tap on it closes that, unless it has to be answered. */
export function Barrier({ close, clear = false }: { close?: (() => void) | undefined; clear?: boolean }) {
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-hidden="true"
      className={styles.barrier}
      data-clear={clear}
      data-testid="barrier"
      onClick={() => close?.()}
    />
  );
}
