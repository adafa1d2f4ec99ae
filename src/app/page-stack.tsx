/*
 * Draws a layer's screen with its pages above it, and keeps a closed page mounted until it has
 * faded. Two lists carry this: `stack` has the pages open now, `drawn` also those still leaving. A
 * page enters `drawn` during render, and goes once its own animation ends.
 */
import { type AnimationEvent, type ComponentType, useState } from "react";
import { useApp, useAppState } from "../ui/app-scope.tsx";
import { PlaceScope } from "../ui/place-scope.tsx";
import { Reach } from "../ui/reach.tsx";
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
  // Setting state while rendering makes React render again at once. The condition ends that: the
  // next pass finds the new pages in `drawn`.
  if (opened.length > 0) draw([...drawn, ...opened]);

  const under = (above: readonly Page[]) => {
    // Leaving pages don't count, so what lies beneath is back in reach as soon as the page above
    // closes, not after its fade.
    const open = above.filter((page) => stack.includes(page));
    return {
      className: styles.page,
      covered: open.length > 0,
      "data-hidden": open.some((page) => !page.over),
    };
  };
  const leaving = (page: Page) => ({
    covered: true,
    "data-leaving": true,
    onAnimationEnd: ({ target, currentTarget }: AnimationEvent) => {
      // Animation events bubble: without this check, one that ends inside the page would remove it
      // too early.
      if (target === currentTarget) draw((last) => last.filter((one) => one !== page));
    },
  });
  return (
    <PlaceScope layer={layer}>
      <Reach {...under(drawn)}>
        <Screen />
      </Reach>
      {drawn.map((page, index) => {
        const { id, over, frame, View, props, close } = page;
        // The order matters: `leaving` has to override `covered`, since a closing page at the top
        // has nothing open above it.
        const place = { ...under(drawn.slice(index + 1)), ...(!stack.includes(page) && leaving(page)) };
        return (
          <Reach key={id} data-over={over} {...place}>
            <PlaceScope leave={close}>{frame(<View {...props} close={close} />, close)}</PlaceScope>
          </Reach>
        );
      })}
      <SnackPlace layer={layer} />
    </PlaceScope>
  );
}
