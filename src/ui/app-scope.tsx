import { createContext, type ReactNode, useContext, useMemo, useRef, useSyncExternalStore } from "react";
import type { AppState } from "#core/hall.ts";
import { sameData, sameValues } from "#core/same-data.ts";

interface Scope {
  app: AppState;
  subscribe(draw: () => void): () => void;
}

const ScopeContext = createContext<Scope | undefined>(undefined);

/** Gives every view below it the application of the open account. */
export function AppScope({ app, children }: { app: AppState; children: ReactNode }) {
  const scope = useMemo(() => ({ app, subscribe: inFrames(app) }), [app]);
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

/** The application, for event handlers. It doesn't subscribe the view to changes. */
export function useAppState(): AppState {
  return useScope().app;
}

/**
 * What a view shows of the application. It is drawn again only when that has changed, so `select` gives plain
 * values or a flat object of them; a record is changed in place and would always look the same.
 */
export function useApp<T>(select: (app: AppState) => T): T {
  const { app, subscribe } = useScope();
  return useSelected(subscribe, () => select(app));
}

/**
 * For lists of rows and the like, which `select` makes anew each time: they are compared all the way down. Plain values
 * only, no records.
 */
export function useAppData<T>(select: (app: AppState) => T): T {
  const { app, subscribe } = useScope();
  return useSelected(subscribe, () => select(app), sameData);
}

/** Selects from anything that tells of its changes, as `useApp` does from the application. */
export function useSelected<T>(subscribe: Scope["subscribe"], select: () => T, same = sameValues): T {
  const last = useRef<{ value: T }>(undefined);
  return useSyncExternalStore(subscribe, () => {
    const value = select();
    if (!last.current || !same(last.current.value, value)) last.current = { value };
    return last.current.value;
  });
}

function useScope(): Scope {
  const scope = useContext(ScopeContext);
  if (!scope) throw new Error("this view stands outside the application");
  return scope;
}

/** While changes keep coming, so many milliseconds lie between two drawings. The frames between them are for the user. */
const pause = 100;

/** After a rest, so many more may follow at once, as when a page opens and then gets what it shows. */
const steps = 3;

const touches = ["pointerdown", "pointermove", "pointerup", "click", "keydown", "keyup", "input"] as const;

/** Whether it only writes into a field. That draws its letters itself, and they shouldn't wait for all that has come meanwhile. */
function isWriting(event: Event): boolean {
  if (!(event instanceof KeyboardEvent)) return event instanceof InputEvent;
  const { key, ctrlKey, metaKey, target } = event;
  const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement;
  return isField && key.length === 1 && !ctrlKey && !metaKey;
}

/**
 * Joins changes into one drawing. The first one is drawn with the next frame, and so is what follows a key, a click or a drag. A hidden
 * page gets no frames.
 */
function inFrames(app: AppState): Scope["subscribe"] {
  const views = new Set<() => void>();
  const { clock } = app.program.platform;
  let ending: (() => void) | undefined;
  let restsUntil = Number.NEGATIVE_INFINITY;
  let isTouched = false;
  let planned: { atOnce: boolean; drop: () => void } | undefined;
  const touch = (event: Event) => {
    if (event.type === "pointermove" && (event as PointerEvent).buttons === 0) return;
    // A key is meant for what the last click or key has opened, which has the cursor only once it is drawn.
    if (event.type === "keydown" && isTouched && planned) draw();
    if (isWriting(event)) return;
    isTouched = true;
    // What is waiting may be what the user looks for.
    if (planned) schedule();
  };
  const draw = () => {
    planned?.drop();
    planned = undefined;
    const now = clock.steady();
    restsUntil = Math.min(Math.max(restsUntil, now - steps * pause), now) + pause;
    isTouched = false;
    for (const view of views) view();
  };
  const schedule = () => {
    if (planned?.atOnce) return;
    const rest = isTouched ? 0 : restsUntil - clock.steady();
    if (planned && rest > 0) return;
    planned?.drop();
    const atOnce = rest <= 0;
    const frame = atOnce ? requestAnimationFrame(draw) : 0;
    const late = clock.after(atOnce ? pause : rest, draw);
    const drop = () => {
      cancelAnimationFrame(frame);
      late.stop();
    };
    planned = { atOnce, drop };
  };
  const begin = () => {
    for (const name of touches) window.addEventListener(name, touch, { capture: true, passive: true });
    const endListening = app.listen(schedule);
    return () => {
      for (const name of touches) window.removeEventListener(name, touch, { capture: true });
      endListening();
    };
  };
  return (view) => {
    // Listens from the first subscriber on, so that no change is missed between a view's drawing and its subscribing.
    ending ??= begin();
    views.add(view);
    return () => {
      views.delete(view);
      if (views.size > 0) return;
      ending?.();
      ending = undefined;
      planned?.drop();
      planned = undefined;
    };
  };
}
