/*
 * Draws the screen of one layer and, over it, the pages opened there. The app's stack says what is
 * open, while `drawn` also keeps closed pages until their fade ends. Cover and visibility are
 * worked out from the open pages above each one.
 */
import { type AnimationEvent, type ComponentType, useEffect, useState } from "react";
import type { LayerName } from "#core/layer-order.ts";
import type { Page } from "#core/pages.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { showFailure } from "#ui/attempt.ts";
import { VelmuraButton } from "#ui/elements/buttons.tsx";
import { Place } from "#ui/over/place.ts";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { SnackPlace } from "#ui/over/snack-place.tsx";
import { Reach } from "#ui/reach.tsx";
import { FaultBoundary } from "./fault-boundary.tsx";
import styles from "./page-stack.module.css";

/** The screen of a layer and the pages above it. Covered ones stay as they were, out of reach. */
export function PageStack({ layer, Screen }: { layer: LayerName; Screen: ComponentType }) {
  const app = useAppState();
  const stack = useApp(({ pages }) => pages.stack).filter((page) => page.layer === layer);
  // Only the cleanup matters: when this unmounts or gets another layer, the old layer's pages are
  // closed.
  useEffect(() => () => app.pages.closeLayer(layer), [app, layer]);
  // A page that was closed is still seen while it fades.
  const [drawn, draw] = useState<readonly Page[]>(stack);
  const opened = stack.filter((page) => !drawn.includes(page));
  // Setting state while rendering makes React render again at once. By then `opened` is empty,
  // which ends the loop.
  if (opened.length > 0) draw([...drawn, ...opened]);

  // A page that is fading out doesn't count, so what lies beneath is within reach as soon as it
  // closes. One open page with `over` covers but hides nothing; one without it hides all below.
  const under = (above: readonly Page[]) => {
    const open = above.filter((page) => stack.includes(page));
    const hidden = open.some((page) => !page.over);
    return { className: styles.page, covered: open.length > 0, showsThrough: !hidden, "data-hidden": hidden };
  };
  const leaving = (page: Page) => ({
    covered: true,
    showsThrough: false,
    "data-leaving": true,
    onAnimationEnd: ({ target, currentTarget }: AnimationEvent) => {
      // Animation events bubble, so one that ends inside the page must not remove it early.
      if (target === currentTarget) draw((last) => last.filter((one) => one !== page));
    },
  });
  const onFault = (error: unknown) => showFailure(new Place(app, layer), "react", error);
  return (
    <PlaceScope layer={layer}>
      <Reach {...under(drawn)}>
        <FaultBoundary onFault={onFault} instead={tryAgain}>
          <Screen />
        </FaultBoundary>
      </Reach>
      {drawn.map((page, index) => {
        const { id, over, frame, View, props, close } = page;
        // `leaving` is spread last, since it has to override `covered` and `showsThrough`.
        const place = { ...under(drawn.slice(index + 1)), ...(!stack.includes(page) && leaving(page)) };
        const giveUp = (error: unknown) => {
          onFault(error);
          close();
        };
        return (
          <Reach key={id} data-over={over} {...place}>
            <FaultBoundary onFault={giveUp}>
              <PlaceScope leave={close}>{frame(<View {...props} close={close} />, close)}</PlaceScope>
            </FaultBoundary>
          </Reach>
        );
      })}
      <SnackPlace layer={layer} />
    </PlaceScope>
  );
}

const tryAgain = (again: () => void) => (
  <div className={styles.fault}>
    <VelmuraButton label="Try again" onPressed={again} />
  </div>
);
