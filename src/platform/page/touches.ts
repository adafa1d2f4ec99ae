/** Whether somebody uses this window. */
export interface Touches {
  /** Since the last touch or key, in milliseconds. The opening of the window counts as one. */
  quietFor(): number;
  /** The next one. */
  next(): Promise<void>;
  /** Somebody does, though no touch or key has told of it: a screen reader presses buttons without either. */
  note(): void;
}

export function followTouches(until: AbortSignal): Touches {
  let lastAt = Date.now();
  const waiting = new Set<() => void>();
  const note = () => {
    lastAt = Date.now();
    for (const resolve of waiting) resolve();
    waiting.clear();
  };
  for (const kind of ["pointerdown", "keydown"])
    window.addEventListener(kind, note, { capture: true, passive: true, signal: until });
  // Only notices send it any, when they are tapped. A private window has none.
  navigator.serviceWorker?.addEventListener("message", note, { signal: until });
  return {
    quietFor: () => Date.now() - lastAt,
    next: () => new Promise((resolve) => void waiting.add(resolve)),
    note,
  };
}
