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

/** The same as `useApp` for anything else that tells of its changes. */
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

/** Joins the changes of one frame into one drawing; a hidden page gets no frames and draws ten times a second. */
function inFrames(app: AppState): Scope["subscribe"] {
  const views = new Set<() => void>();
  const { clock } = app.program.platform;
  let ending: (() => void) | undefined;
  let drop: (() => void) | undefined;
  const draw = () => {
    drop?.();
    for (const view of views) view();
  };
  const schedule = () => {
    if (drop) return;
    const frame = requestAnimationFrame(draw);
    const late = clock.after(100, draw);
    drop = () => {
      cancelAnimationFrame(frame);
      late.stop();
      drop = undefined;
    };
  };
  return (view) => {
    // Listens from the first subscriber on, so that no change is missed between a view's drawing and its subscribing.
    ending ??= app.listen(schedule);
    views.add(view);
    return () => {
      views.delete(view);
      if (views.size > 0) return;
      ending?.();
      ending = undefined;
      drop?.();
    };
  };
}
