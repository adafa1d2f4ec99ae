import { type ComponentType, useEffect } from "react";
import { useApp, useAppState } from "../ui/app-scope.tsx";
import type { AppState } from "./app-state.ts";
import styles from "./page-stack.module.css";

/** The first screen and the pages above it. Covered ones stay as they were, out of sight and out of reach. */
export function PageStack({ First }: { First: ComponentType }) {
  const app = useAppState();
  const { pages } = app;
  const stack = useApp(() => pages.stack);
  useEffect(() => followBrowser(app), [app]);
  return (
    <>
      <div className={styles.page} inert={stack.length > 0}>
        <First />
      </div>
      {stack.map(({ id, view: View }, index) => (
        <div key={id} className={styles.page} inert={index < stack.length - 1}>
          <View close={(answer?: never) => pages.close(id, answer)} />
        </div>
      ))}
    </>
  );
}

/** Each page has an entry in the browser's history, so that its way back leads from page to page. */
function followBrowser(app: AppState): () => void {
  const { pages } = app;
  const depth = () => (history.state as { depth?: number } | null)?.depth ?? 0;
  let moving = false;
  const match = () => {
    const wanted = pages.stack.length;
    if (moving) return;
    for (let at = depth(); at < wanted; at++) history.pushState({ depth: at + 1 }, "");
    moving = depth() > wanted;
    if (moving) history.go(wanted - depth());
  };
  const arrive = () => {
    while (!moving && pages.stack.length > depth() && pages.back());
    moving = false;
    match();
  };
  window.addEventListener("popstate", arrive);
  const end = app.listen(match);
  match();
  return () => {
    window.removeEventListener("popstate", arrive);
    end();
  };
}
