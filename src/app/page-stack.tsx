import { type AnimationEvent, type ComponentType, useState } from "react";
import { useApp, useAppState } from "../ui/app-scope.tsx";
import { LayerScope } from "../ui/place-scope.tsx";
import { SnackPlace } from "../ui/snack-place.tsx";
import type { LayerName } from "./layer-order.ts";
import styles from "./page-stack.module.css";
import type { Page } from "./pages.ts";

/** The screen of a layer and the pages above it. Covered ones stay as they were, out of reach. */
export function PageStack({ layer, Screen }: { layer: LayerName; Screen: ComponentType }) {
  const { pages } = useAppState();
  const stack = useApp(() => pages.stack).filter((page) => page.layer === layer);
  // A page that was closed is still seen while it fades.
  const [drawn, draw] = useState<readonly Page[]>(stack);
  const opened = stack.filter((page) => !drawn.includes(page));
  if (opened.length > 0) draw([...drawn, ...opened]);

  const under = (above: readonly Page[]) => {
    const open = above.filter((page) => stack.includes(page));
    return {
      className: styles.page,
      inert: open.length > 0,
      "data-covered": open.some((page) => !page.over),
    };
  };
  const leaving = (page: Page) => ({
    inert: true,
    "data-leaving": true,
    onAnimationEnd: ({ target, currentTarget }: AnimationEvent) => {
      if (target === currentTarget) draw((last) => last.filter((one) => one !== page));
    },
  });
  return (
    <LayerScope layer={layer}>
      <div {...under(drawn)}>
        <Screen />
      </div>
      {drawn.map((page, index) => {
        const { id, over, View, props } = page;
        const place = { ...under(drawn.slice(index + 1)), ...(!stack.includes(page) && leaving(page)) };
        return (
          <div key={id} data-over={over} {...place}>
            <View {...props} close={(answer) => pages.close(id, answer)} />
          </div>
        );
      })}
      <SnackPlace layer={layer} />
    </LayerScope>
  );
}
