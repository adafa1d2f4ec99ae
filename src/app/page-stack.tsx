import type { ComponentType } from "react";
import { useApp, useAppState } from "../ui/app-scope.tsx";
import type { LayerName } from "./layer-order.ts";
import styles from "./page-stack.module.css";
import type { Program } from "./program.ts";

/** The screen of a layer and the pages above it. Covered ones stay as they were, out of reach. */
export function PageStack({ layer, Screen }: { layer: LayerName; Screen: ComponentType }) {
  const { pages } = useAppState();
  const stack = useApp(() => pages.stack).filter((page) => page.layer === layer);
  const placeOf = (index: number) => ({
    className: styles.page,
    inert: index < stack.length,
    "data-covered": stack.slice(index).some((page) => !page.over),
  });
  return (
    <>
      <div {...placeOf(0)}>
        <Screen />
      </div>
      {stack.map(({ id, View, props }, index) => (
        <div key={id} {...placeOf(index + 1)}>
          <View {...props} close={(answer) => pages.close(id, answer)} />
        </div>
      ))}
    </>
  );
}

/** Each page has an entry in the browser's history, so that its way back leads from page to page. */
export function followBrowser(program: Program): () => void {
  const depth = () => (history.state as { depth?: number } | null)?.depth ?? 0;
  // Moves through the history take a while, and until then it tells its old place.
  let moving = false;
  const match = () => {
    if (moving) return;
    const wanted = program.app.pages.stack.length;
    for (let at = depth(); at < wanted; at++) history.pushState({ depth: at + 1 }, "");
    moving = depth() > wanted;
    if (moving) history.go(wanted - depth());
  };
  const arrive = () => {
    const { pages } = program.app;
    while (!moving && pages.stack.length > depth() && pages.back());
    moving = false;
    match();
  };
  let endApp = program.app.listen(match);
  const endProgram = program.listen(() => {
    endApp();
    endApp = program.app.listen(match);
    match();
  });
  window.addEventListener("popstate", arrive);
  match();
  return () => {
    window.removeEventListener("popstate", arrive);
    endProgram();
    endApp();
  };
}
