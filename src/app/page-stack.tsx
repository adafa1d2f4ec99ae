import type { ComponentType } from "react";
import { useApp, useAppState } from "../ui/app-scope.tsx";
import type { LayerName } from "./layer-order.ts";
import styles from "./page-stack.module.css";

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
